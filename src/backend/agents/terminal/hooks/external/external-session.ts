/*
 * Defines what is kept in memory about a session known by its hooks, and the conversions on it.
 * `stateAfter` folds one hook signal into the current state, and `toExternalSessionRecord` joins
 * the session with its stored row into the record that is listed. Both return a new value and
 * leave their arguments alone, so the caller must assign the state itself.
 */
import { basename } from 'node:path'
import { projectObservation, type ObservedSettings } from '#common/session/observed-settings.ts'
import type { PromptCacheReading } from '#common/session/prompt-cache.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import { folderIdOfWorktreeId } from '#common/terminal/calls.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { ObservedConversation } from '#backend/agents/sessions/manager/ports/observed-conversations.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'

/** A conversation that the person runs outside of Orvane, known only by its hooks. */
export interface ExternalSession extends ObservedConversation {
  adapterName: string
  /** The repository of the folder; empty when there is none. */
  repoId: string
  createdAt: string
  lastActiveAt: string
  label?: string
  taskId: string | null
  worktreeId: string | null
  /** The person has deleted or archived the session: it is neither stored nor listed again. */
  detached?: boolean
  /** Something was said in the conversation, so it is worth resuming. */
  hasMessages: boolean
  observed?: ObservedSettings
  promptCache?: PromptCacheReading
}

/**
 * An `Agent` in `/work/app` without a label becomes `Agent · app`; with an empty folder it is just
 * `Agent`.
 */
export const labelOf = ({ label, adapterName, cwd }: ExternalSession) =>
  label ?? (cwd ? `${adapterName} · ${basename(cwd)}` : adapterName)

/**
 * The caller passes the worktree because the session's own `worktreeId` may be null. An empty
 * custom label counts as none, and a missing `row` only costs the custom label and the touched
 * worktrees.
 */
export function toExternalSessionRecord(
  session: ExternalSession,
  worktreeId: string,
  row: Pick<SessionMetadata, 'customLabel' | 'touchedWorktreeIds'> | undefined,
): SessionRecord {
  const { id, adapterId, adapterName, repoId, taskId, accountId, state, pid, promptCache } = session
  const observed = projectObservation(session.observed)
  // Optional facts are left out as keys rather than set to undefined. `process` has three forms:
  // null once terminated, an object when the pid is known, and no key at all when a session goes
  // on without a known pid.
  return {
    id,
    adapterId,
    adapterName,
    strategy: 'terminal',
    worktreeId,
    worktreePath: session.cwd,
    repoId,
    ...(folderIdOfWorktreeId(worktreeId) !== undefined && { homeKind: 'folder' }),
    ...(taskId !== null && { taskId }),
    accountId,
    state,
    label: row?.customLabel || labelOf(session),
    createdAt: session.createdAt,
    lastActiveAt: session.lastActiveAt,
    external: true,
    externalSessionId: session.platformSessionId,
    ...(state === 'terminated' ? { process: null } : pid !== undefined && { process: { pid } }),
    ...(session.unseen && { unseen: true }),
    ...(observed && { observed }),
    ...(promptCache && { promptCache }),
    ...(row?.touchedWorktreeIds.length && { touchedWorktreeIds: row.touchedWorktreeIds }),
    archived: false,
    resumeSourceSelectionAvailable: false,
    otherResumeCopyAvailable: false,
  }
}

export function stateAfter(state: SessionState, event: TerminalHookSignal): SessionState {
  switch (event.type) {
    case 'session_start':
      // A compaction starts the session again in the middle of a turn.
      return state === 'terminated' ? 'idle' : state
    case 'prompt_submitted':
      return 'running'
    // Activity that carries an `agentId` leaves the state as it was, so it cannot turn a `waiting`
    // session back to `running`.
    case 'activity':
      return event.agentId ? state : 'running'
    case 'permission_request':
    case 'agent_question':
      return 'waiting'
    // Counts only while waiting: an answer that is reported after the turn has ended must not make
    // an idle session look busy.
    case 'prompt_resolved':
    case 'permission_denied':
      return state === 'waiting' ? 'running' : state
    // A turn that ended by itself leaves something to read; a cancelled one does not.
    case 'idle':
      return event.cancelled ? 'idle' : 'unread'
    case 'turn_interrupted':
      return 'idle'
    case 'session_end':
      return 'terminated'
    default:
      return state
  }
}
