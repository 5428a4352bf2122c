import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { SessionState } from '#common/session/state.ts'
import { isPlaceholderId } from '#ui/work/git/comment-home.ts'

/** A session that can get quotes and comments. */
export interface QuoteTargetOption {
  id: string
  /** Empty for a session without a task. */
  taskId: string
  label: string
  adapterId: string
  adapterName: string
  mode: 'chat' | 'terminal'
  worktreeId: string
  worktreePath: string
  /** The session takes prompts now. */
  live: boolean
  /** A turn is running, and no request waits for the person. */
  working: boolean
  lastActiveMinute: number
  createdAt: string
}

/**
 * Why the session was chosen: the person picked it, the quote comes from it, it is on screen, or it is the best one of
 * the worktree or task.
 */
export type QuoteTargetVia = 'chosen' | 'origin' | 'shown' | 'worktree' | 'task'

export type QuoteTarget =
  | { kind: 'no-conversation' }
  /** The task's sessions are still being read. */
  | { kind: 'finding' }
  | { kind: 'session'; option: QuoteTargetOption; via: QuoteTargetVia }
  /** No session takes prompts, but one can be started. */
  | { kind: 'start'; taskId: string }

const liveStates: ReadonlySet<SessionState> = new Set([
  'spawning',
  'initialized',
  'idle',
  'running',
  'unread',
  'waiting',
])

/** Undefined for conversations that Orvane only watches. */
export function quoteTargetOption(
  session: SessionRecord,
  adapters: readonly AgentListEntry[],
): QuoteTargetOption | undefined {
  if (session.external) return undefined
  const { id, taskId = '', label, adapterId, worktreeId, worktreePath, state, createdAt } = session
  const adapter = adapters.find((each) => each.id === adapterId)
  const isBlocked = adapter !== undefined && (!adapter.enabled || !(adapter.installed || adapter.isSought))
  const mode = session.strategy === 'terminal' ? 'terminal' : 'chat'
  const isRunning = liveStates.has(state)
  // A prompt wakes a chat whose agent has ended.
  const takesPrompts = mode === 'chat' ? isRunning || !session.archived : isRunning
  return {
    id,
    taskId,
    label,
    adapterId,
    adapterName: adapter?.name ?? adapterId,
    mode,
    worktreeId,
    worktreePath,
    live: !isBlocked && takesPrompts,
    working: state === 'running',
    lastActiveMinute: Math.floor(Date.parse(session.lastActiveAt) / 60_000),
    createdAt,
  }
}

export interface QuoteTargetQuestion {
  taskId: string
  worktreeId: string
  /** The task's sessions; missing while they are being read. */
  options: readonly QuoteTargetOption[] | undefined
  originSessionId?: string | undefined
  /** The session that is on screen. */
  shown?: QuoteTargetOption | undefined
  chosenSessionId?: string | undefined
}

/** The session that gets a quote when nobody says which. */
export function chooseQuoteTarget(question: QuoteTargetQuestion): QuoteTarget {
  const { taskId, worktreeId, options, originSessionId, shown, chosenSessionId } = question
  if (taskId === '' || isPlaceholderId(worktreeId)) return { kind: 'no-conversation' }
  if (!options) {
    const wantedId = chosenSessionId ?? originSessionId
    if (!shown || (wantedId !== undefined && wantedId !== shown.id)) return { kind: 'finding' }
    const via = chosenSessionId ? 'chosen' : originSessionId ? 'origin' : 'shown'
    return { kind: 'session', option: { ...shown, taskId, worktreeId }, via }
  }

  const named = { chosen: chosenSessionId, origin: originSessionId, shown: shown?.id }
  for (const via of ['chosen', 'origin', 'shown'] as const) {
    const option = options.find(({ id }) => id === named[via])
    if (option) return { kind: 'session', option, via }
  }
  const live = options.filter((option) => option.live).toSorted(byActivity)
  const here = live.find((option) => option.worktreeId === worktreeId)
  const best = here ?? live[0]
  if (!best) return { kind: 'start', taskId }
  return { kind: 'session', option: best, via: here ? 'worktree' : 'task' }
}

/**
 * Sorts the last active session first. Times are compared by the minute, so that two active sessions don't keep
 * changing places.
 */
const byActivity = (one: QuoteTargetOption, other: QuoteTargetOption) =>
  other.lastActiveMinute - one.lastActiveMinute || other.createdAt.localeCompare(one.createdAt)
