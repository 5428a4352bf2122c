import { z } from 'zod'
import {
  normalizePresetOptions,
  parseLaunchOverrides,
  toSelectionOverrides,
} from '#common/agents/selection/launch-options.ts'
import type { LaunchOverrides, SessionPreset } from '#common/session/start-request.ts'
import type { AccountMove, LimitOutcome, ResumeSource } from '#common/session/record.ts'
import { sessionStates, type SessionState, type SessionStrategy } from '#common/session/state.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { TableContext } from '../table-context.ts'
import {
  createRecordTable,
  flag,
  json,
  jsonRecord,
  nullable,
  number,
  oneOf,
  orElse,
  text,
  textList,
  type Changes,
  type Columns,
} from './record-table.ts'
import {
  readAccountMove,
  readAllowances,
  readInboxRelay,
  readLimitCutoff,
  readLimitOutcome,
  readResumeSource,
  readSessionError,
  readTurnRetry,
  type InboxRelay,
  type LimitCutoff,
  type SessionAllowance,
  type StoredSessionError,
  type StoredTurnRetry,
} from './session-facts.ts'

/** A stored agent session. A member without a value is absent, unless its type says null. Times are ISO texts. */
export interface SessionMetadata {
  id: string
  adapterId: string
  /** Null for the agent's default account. */
  accountId: string | null
  /** Whether it is unproven under which account the conversation runs. */
  accountUnknown: boolean
  strategy?: SessionStrategy
  taskId: string | null
  repoId: string
  worktreeId: string
  worktreePath: string
  /** The folder that was made for this session alone. */
  homePath?: string
  /** Where the session is shown. `panel`: it is a chat of the docked assistant. */
  scope?: 'panel'

  label: string
  customLabel?: string
  createdAt: string
  lastActiveAt: string
  lastSentAt?: string
  lastReceivedAt?: string
  sleptAt?: string
  stoppedAt?: string
  archived: boolean
  archivedAt?: string

  /** The agent's id of the conversation that the session resumes; empty when unknown. */
  resumeHandle: string
  /** Set while the conversation is managed outside the system. */
  platformSessionId?: string
  /** Conversations that the session held before. */
  priorPlatformIds: string[]
  /** A hash that identifies the store in which the agent keeps the conversation. */
  conversationScope?: string
  /** The stored copy from which the conversation resumes. */
  resumeSource?: ResumeSource
  /** Whether the session is a fork that has no conversation id of its own yet. */
  forkPending: boolean
  hasMessages: boolean
  /** The strategy before a switch that is not confirmed yet. */
  strategySwitchFrom?: SessionStrategy
  terminalId?: string
  /** Whether the agent's program has ever started in its host. */
  hostStarted?: boolean

  lastState?: SessionState
  unseen: boolean
  lastTerminalError?: StoredSessionError
  /** A former process that may still run the conversation. */
  unconfirmedProcess?: ProcessIdentity

  overrides?: LaunchOverrides
  preset?: SessionPreset
  /** What the user has allowed for the whole session, whichever program runs it. */
  allowances?: Record<string, SessionAllowance>
  /** Who or what created the session. */
  origin?: string
  /** The session whose conversation this one continues. */
  sourceSessionId?: string
  /** False when the session gets no context of its task. */
  taskContext?: boolean
  /** The version of each context item of which the session knows, by the item's id. */
  contextNotifiedItems: Record<string, number>
  resourcesNotifiedFingerprint?: string
  /** What the session knows of each section of its task's resources. */
  resourcesNotifiedSections?: Record<string, unknown>
  touchedWorktreeIds: string[]

  /** The last item of its inbox of which the agent was told. */
  inboxToldThrough?: number
  inboxWakesPausedAt?: string
  /**
   * Whether the person has stopped the last turn and not written since. Nobody else may make the agent continue then.
   */
  stoppedByUser: boolean
  inboxRelay?: InboxRelay
  limitCutoff?: LimitCutoff
  limitOutcome?: LimitOutcome
  lastAccountMove?: AccountMove
  turnRetry?: StoredTurnRetry
}

type SessionStart = 'id' | 'adapterId' | 'createdAt' | 'lastActiveAt'

/**
 * Members to write. Those that are left out keep their stored value; a new session needs at least those of its start.
 */
export type SessionMetadataWrite = Pick<SessionMetadata, SessionStart> & Changes<Omit<SessionMetadata, SessionStart>>

export interface SessionResumeIdentity {
  id: string
  adapterId: string
  resumeHandle: string
  conversationScope: string | null
  accountUnknown: boolean
}

/** What the transcript search needs to know about a session. It reads all sessions at once. */
export interface SearchedSession {
  id: string
  adapterId: string
  accountId: string | null
  taskId: string | null
  repoId: string
  lastActiveAt: string
  resumeHandle: string
  platformSessionId: string | null
}

export interface HeldConversation {
  adapterId: string
  /** The conversation's ids, the present one first. */
  conversationIds: string[]
  conversationScope: string | null
  accountUnknown: boolean
}

/** The conversation for which a change of the scope was decided. */
export interface ExpectedConversation {
  resumeHandle: string
  accountId: string | null
  conversationScope: string | null
}

/**
 * The stored sessions. Deleting one also deletes its log, held prompts, inbox and other rows of its own, wherever the
 * deletion comes from.
 */
export interface SessionMetadataStore {
  getSessionMetadata(id: string): SessionMetadata | undefined
  /**
   * All sessions with those of the archive, which may be a hundred times as many. Only for something that a person asks
   * for once.
   */
  getAllSessionMetadata(): SessionMetadata[]
  /** The sessions that aren't archived and don't belong to an archived task. */
  listOpenSessionMetadata(): SessionMetadata[]
  /** The sessions that were archived themselves, and not with their task. `loose`: only those without a task. */
  listArchivedSessionMetadata(options?: { loose?: boolean }): SessionMetadata[]
  /** Writes a session. Members that are left out keep their stored value. */
  saveSessionMetadata(session: SessionMetadataWrite): void
  /** Changes members of a stored session. False when it doesn't exist. */
  updateSessionMetadata(id: string, changes: Changes<Omit<SessionMetadata, 'id'>>): boolean
  deleteSessionMetadata(id: string): void
  /** Both deletions answer how many sessions went. @uncalled */
  deleteSessionsForRepo(repoId: string): number
  deleteSessionsForTask(taskId: string): number

  getSessionsForTask(taskId: string): SessionMetadata[]
  /** The agents of the tasks' sessions, without sessions that were archived themselves. */
  listSessionAgents(taskIds: readonly string[]): { id: string; taskId: string; adapterId: string }[]
  getSessionsForRepo(repoId: string): SessionMetadata[]
  getSessionsAtWorktree(worktreeId: string): SessionMetadata[]
  /** The latest session of an agent for which `isWanted` answers true. Earlier ones aren't read. */
  findLatestSession(adapterId: string, isWanted: (session: SessionMetadata) => boolean): SessionMetadata | undefined
  /** Sessions that continue a conversation of which Orvane has stored nothing. */
  listSessionsWithoutLog(): SessionMetadata[]
  /** Sessions for conversations that run outside of Orvane: those of one conversation, or all that aren't archived. */
  listOutsideSessions(): SessionMetadata[]
  getOutsideSessions(adapterId: string, conversationId: string): SessionMetadata[]
  getSessionsWithTerminalError(): SessionMetadata[]
  getSessionsByResumeHandle(adapterId: string, conversationId: string): SessionMetadata[]
  /** Whether one of Orvane's own sessions continues the conversation. */
  isConversationHeld(adapterId: string, conversationId: string): boolean
  /** Every conversation that a session continues, or has continued before. */
  listHeldConversations(): HeldConversation[]
  /** The session that has an agent's conversation, whichever of its ids is given. */
  findStoredAgentSession(adapterId: string, conversationId: string): SessionMetadata | undefined
  /** The conversations of all sessions that have one. */
  getSessionResumeIdentities(): SessionResumeIdentity[]
  getSearchSessionMeta(ids: string[]): SearchedSession[]
  /** The sessions whose agent runs in a terminal and has a conversation: all, the open ones, or the one with the id. */
  listSearchTerminalSessions(which?: { id: string } | 'open'): SearchedSession[]

  setSessionArchived(id: string, archived: boolean): void
  setSessionUnseen(id: string, unseen: boolean): void
  setSessionCustomLabel(id: string, label: string): void
  setSessionSleptAt(id: string, at: string | null): void
  setSessionStoppedAt(id: string, at: string): void
  clearSessionLastSentReceived(id: string): void
  setSessionTerminalError(id: string, error: StoredSessionError | null): void
  setSessionUnconfirmedProcess(id: string, process: ProcessIdentity | null): void

  setSessionAccountId(id: string, accountId: string | null): void
  /** Sets the account of a session that has none. True when it was set. @uncalled */
  fillSessionAccountId(id: string, accountId: string): boolean
  setSessionForkPending(id: string, pending: boolean): void
  markSessionHasMessages(id: string): void
  markSessionHostStarted(id: string, started: boolean): void
  setSessionStrategySwitchFrom(id: string, strategy: SessionStrategy | null): void
  setSessionPriorPlatformIds(id: string, conversationIds: string[]): void
  setSessionResumeSource(id: string, source: ResumeSource | null): void
  /** Sets the scope if the session still has the expected conversation. True when it was set. */
  setSessionConversationScope(id: string, scope: string, expected: ExpectedConversation): boolean
  /**
   * Takes back a conversation that was run outside of Orvane: its id becomes the one to resume. Does nothing for
   * archived sessions, forks that aren't complete, and sessions with a conversation of their own.
   */
  restoreOwnedSessionShape(id: string): boolean

  setSessionResourcesNotifiedFingerprint(id: string, fingerprint: string | null): void
  setSessionResourcesNotifiedSections(id: string, sections: Record<string, unknown> | null): void
  advanceSessionInboxTold(id: string, through: number): void

  setSessionLimitCutoff(id: string, cutoff: LimitCutoff | null): void
  /** The interrupted turns that continue when their account's usage resets. */
  getSessionResetWaits(): { sessionId: string; cutoff: LimitCutoff }[]
  setSessionTurnRetry(id: string, retry: StoredTurnRetry): void
  listSessionTurnRetries(): { sessionId: string; retry: StoredTurnRetry }[]
  /** Deletes the retry of a session; with `phase`, only one that is in that phase. True when there was one. */
  clearSessionTurnRetry(id: string, phase?: StoredTurnRetry['phase']): boolean
}

const lookedAtOnce = 50

const strategy = oneOf<SessionStrategy>('acp', 'terminal')

const presetSchema = z.object({
  id: z.string(),
  applied: z.unknown().transform((applied) => toSelectionOverrides(normalizePresetOptions(applied)) ?? {}),
  edited: z.boolean().optional(),
})
const notifiedItemsSchema = z.record(z.string(), z.number())
const processSchema = z.object({ pid: z.int(), startIdentity: z.string() })

const columns: Columns<SessionMetadata> = {
  id: text,
  adapterId: text,
  accountId: nullable(text),
  accountUnknown: flag,
  strategy,
  taskId: nullable(text),
  repoId: text,
  worktreeId: text,
  worktreePath: text,
  homePath: text,
  scope: oneOf('panel'),
  label: text,
  customLabel: text,
  createdAt: text,
  lastActiveAt: text,
  lastSentAt: text,
  lastReceivedAt: text,
  sleptAt: text,
  stoppedAt: text,
  archived: flag,
  archivedAt: text,
  resumeHandle: text,
  platformSessionId: text,
  priorPlatformIds: textList,
  conversationScope: text,
  resumeSource: json(readResumeSource),
  forkPending: flag,
  hasMessages: flag,
  strategySwitchFrom: strategy,
  terminalId: text,
  hostStarted: flag,
  lastState: oneOf(...sessionStates),
  unseen: flag,
  lastTerminalError: json(readSessionError),
  unconfirmedProcess: json((value) => processSchema.safeParse(value).data),
  overrides: {
    read: (stored) => (typeof stored === 'string' ? parseLaunchOverrides(stored) : undefined),
    write: (overrides) => JSON.stringify(overrides),
  },
  preset: json((value) => presetSchema.safeParse(value).data),
  allowances: json(readAllowances),
  origin: text,
  sourceSessionId: text,
  taskContext: flag,
  contextNotifiedItems: orElse(
    json((value) => notifiedItemsSchema.safeParse(value).data),
    () => ({}),
  ),
  resourcesNotifiedFingerprint: text,
  resourcesNotifiedSections: jsonRecord,
  touchedWorktreeIds: textList,
  inboxToldThrough: number,
  inboxWakesPausedAt: text,
  stoppedByUser: flag,
  inboxRelay: json(readInboxRelay),
  limitCutoff: json(readLimitCutoff),
  limitOutcome: json(readLimitOutcome),
  lastAccountMove: json(readAccountMove),
  turnRetry: json(readTurnRetry),
}

export function createSessionMetadataStore(context: TableContext): SessionMetadataStore {
  const { db } = context
  const sessions = createRecordTable<SessionMetadata>(context, 'session_metadata', columns, ['id'])
  const selectOne = sessions.select('WHERE id = ?')
  const selectAll = sessions.select('ORDER BY created_at, id')
  const selectOpen = sessions.select('WHERE put_away = 0 ORDER BY created_at, id')
  const selectArchived = sessions.select('WHERE archived = 1 ORDER BY created_at, id')
  const selectLooseArchived = sessions.select('WHERE archived = 1 AND task_id IS NULL ORDER BY created_at, id')
  const selectForTask = sessions.select('WHERE task_id = ? ORDER BY created_at, id')
  const selectForRepo = sessions.select('WHERE repo_id = ? ORDER BY created_at, id')
  const selectAtWorktree = sessions.select('WHERE worktree_id = ? ORDER BY created_at, id')
  const selectLatest = sessions.select('WHERE adapter_id = ? ORDER BY created_at DESC, id DESC LIMIT ? OFFSET ?')
  const selectWithoutLog = sessions.select(`
    WHERE resume_handle <> '' AND NOT EXISTS (SELECT 1 FROM session_updates WHERE session_id = session_metadata.id)
    ORDER BY created_at, id`)
  const selectOutside = sessions.select(`
    WHERE platform_session_id IS NOT NULL AND platform_session_id <> '' AND resume_handle = '' AND archived = 0
    ORDER BY created_at, id`)
  const selectOfOutside = sessions.select('WHERE adapter_id = ? AND platform_session_id = ? ORDER BY created_at, id')
  const selectWithError = sessions.select('WHERE last_terminal_error IS NOT NULL')
  const selectByHandle = sessions.select(`WHERE adapter_id = ? AND resume_handle = ? AND resume_handle <> ''`)
  const selectHolder = db.prepare(
    `SELECT 1 FROM session_metadata WHERE adapter_id = ? AND resume_handle = ? AND resume_handle <> '' LIMIT 1`,
  )
  const selectHeld = db.prepare<{
    adapterId: string
    resumeHandle: string
    priorPlatformIds: string | null
    conversationScope: string | null
    accountUnknown: number
  }>(`
    SELECT adapter_id AS adapterId, resume_handle AS resumeHandle, prior_platform_ids AS priorPlatformIds,
      conversation_scope AS conversationScope, account_unknown AS accountUnknown
    FROM session_metadata WHERE resume_handle <> '' OR prior_platform_ids IS NOT NULL`)
  const selectByConversation = sessions.select(
    `WHERE adapter_id = ?1 AND ?2 <> '' AND (resume_handle = ?2 OR platform_session_id = ?2)
     ORDER BY archived, last_active_at DESC LIMIT 1`,
  )
  const selectResumeIdentities = db.prepare<
    Omit<SessionResumeIdentity, 'accountUnknown'> & { accountUnknown: number }
  >(`
    SELECT id, adapter_id AS adapterId, resume_handle AS resumeHandle, conversation_scope AS conversationScope,
      account_unknown AS accountUnknown
    FROM session_metadata WHERE resume_handle <> ''`)
  const searched = `SELECT id, adapter_id AS adapterId, account_id AS accountId, task_id AS taskId, repo_id AS repoId,
    last_active_at AS lastActiveAt, resume_handle AS resumeHandle, platform_session_id AS platformSessionId
    FROM session_metadata`
  const selectListed = db.prepare<SearchedSession>(`${searched} WHERE id IN (SELECT value FROM json_each(?))`)
  const inTerminals = `${searched} WHERE strategy = 'terminal' AND (resume_handle <> '' OR platform_session_id <> '')`
  const selectInTerminals = db.prepare<SearchedSession>(inTerminals)
  const selectOpenInTerminals = db.prepare<SearchedSession>(`${inTerminals} AND put_away = 0`)
  const selectInTerminal = db.prepare<SearchedSession>(`${inTerminals} AND id = ?`)
  const selectWithCutoff = sessions.select(
    `WHERE limit_cutoff IS NOT NULL AND instr(limit_cutoff, '"continueAtReset"')`,
  )
  const selectWithRetry = sessions.select('WHERE turn_retry IS NOT NULL')

  const selectAgents = db.prepare<{ id: string; taskId: string; adapterId: string }>(`
    SELECT id, task_id AS taskId, adapter_id AS adapterId FROM session_metadata
    WHERE task_id IN (SELECT value FROM json_each(?)) AND archived = 0`)

  const deleteOne = db.prepare('DELETE FROM session_metadata WHERE id = ?')
  const deleteForRepo = db.prepare('DELETE FROM session_metadata WHERE repo_id = ?')
  const deleteForTask = db.prepare('DELETE FROM session_metadata WHERE task_id = ?')
  const archive = db.prepare(
    'UPDATE session_metadata SET archived = 1, archived_at = coalesce(archived_at, ?) WHERE id = ?',
  )
  const restoreOwnedShape = db.prepare(`
    UPDATE session_metadata SET resume_handle = platform_session_id, platform_session_id = NULL
    WHERE id = ? AND archived = 0 AND fork_pending = 0 AND resume_handle = '' AND platform_session_id <> ''`)
  const advanceInboxTold = db.prepare(`
    UPDATE session_metadata SET inbox_told_through = max(coalesce(inbox_told_through, 0), ?) WHERE id = ?`)
  const clearRetry = db.prepare(`
    UPDATE session_metadata SET turn_retry = NULL WHERE id = ?1 AND turn_retry IS NOT NULL
    AND (?2 IS NULL OR CASE WHEN json_valid(turn_retry) THEN json_extract(turn_retry, '$.phase') = ?2 END)`)

  const update = (id: string, changes: Changes<SessionMetadata>) => sessions.update({ id }, changes)

  return {
    getSessionMetadata: (id) => selectOne.get(id),
    getAllSessionMetadata: () => selectAll.all(),
    listOpenSessionMetadata: () => selectOpen.all(),
    listArchivedSessionMetadata: ({ loose = false } = {}) => (loose ? selectLooseArchived : selectArchived).all(),
    saveSessionMetadata: (session) => sessions.save(session),
    updateSessionMetadata: update,
    deleteSessionMetadata: (id) => void deleteOne.run(id),
    deleteSessionsForRepo: (repoId) => deleteForRepo.run(repoId).changes,
    deleteSessionsForTask: (taskId) => deleteForTask.run(taskId).changes,

    listSessionAgents: (taskIds) => selectAgents.all(JSON.stringify(taskIds)),
    getSessionsForTask: (taskId) => selectForTask.all(taskId),
    getSessionsForRepo: (repoId) => selectForRepo.all(repoId),
    getSessionsAtWorktree: (worktreeId) => selectAtWorktree.all(worktreeId),
    findLatestSession(adapterId, isWanted) {
      for (let from = 0; ; from += lookedAtOnce) {
        const page = selectLatest.all(adapterId, lookedAtOnce, from)
        const found = page.find(isWanted)
        if (found || page.length < lookedAtOnce) return found
      }
    },
    listSessionsWithoutLog: () => selectWithoutLog.all(),
    listOutsideSessions: () => selectOutside.all(),
    getOutsideSessions: (adapterId, conversationId) => selectOfOutside.all(adapterId, conversationId),
    getSessionsWithTerminalError: () => selectWithError.all().filter((session) => session.lastTerminalError),
    getSessionsByResumeHandle: (adapterId, conversationId) => selectByHandle.all(adapterId, conversationId),
    isConversationHeld: (adapterId, conversationId) => selectHolder.get(adapterId, conversationId) !== undefined,
    listHeldConversations: () =>
      selectHeld.all().map(({ resumeHandle, priorPlatformIds, accountUnknown, ...held }) => ({
        ...held,
        conversationIds: [resumeHandle, ...(textList.read(priorPlatformIds ?? '[]') ?? [])].filter(Boolean),
        accountUnknown: accountUnknown === 1,
      })),
    findStoredAgentSession: (adapterId, conversationId) => selectByConversation.get(adapterId, conversationId),
    getSessionResumeIdentities: () =>
      selectResumeIdentities.all().map((row) => ({ ...row, accountUnknown: row.accountUnknown === 1 })),
    getSearchSessionMeta: (ids) => selectListed.all(JSON.stringify(ids)),
    listSearchTerminalSessions(which) {
      if (which === 'open') return selectOpenInTerminals.all()
      return which ? selectInTerminal.all(which.id) : selectInTerminals.all()
    },

    setSessionArchived(id, archived) {
      if (archived) archive.run(new Date().toISOString(), id)
      else update(id, { archived, archivedAt: null })
    },
    setSessionUnseen: (id, unseen) => void update(id, { unseen }),
    setSessionCustomLabel: (id, customLabel) => void update(id, { customLabel }),
    setSessionSleptAt: (id, sleptAt) => void update(id, { sleptAt }),
    setSessionStoppedAt: (id, stoppedAt) => void update(id, { stoppedAt }),
    clearSessionLastSentReceived: (id) => void update(id, { lastSentAt: null, lastReceivedAt: null }),
    setSessionTerminalError: (id, lastTerminalError) => void update(id, { lastTerminalError }),
    setSessionUnconfirmedProcess: (id, unconfirmedProcess) => void update(id, { unconfirmedProcess }),

    setSessionAccountId: (id, accountId) => void update(id, { accountId }),
    fillSessionAccountId: (id, accountId) =>
      sessions.update({ id, accountId: null }, { accountId, accountUnknown: false }),
    setSessionForkPending: (id, forkPending) => void update(id, { forkPending }),
    markSessionHasMessages: (id) => void update(id, { hasMessages: true }),
    markSessionHostStarted: (id, hostStarted) => void update(id, { hostStarted }),
    setSessionStrategySwitchFrom: (id, strategySwitchFrom) => void update(id, { strategySwitchFrom }),
    setSessionPriorPlatformIds: (id, priorPlatformIds) => void update(id, { priorPlatformIds }),
    setSessionResumeSource: (id, resumeSource) => void update(id, { resumeSource }),
    setSessionConversationScope: (id, conversationScope, expected) =>
      sessions.update({ id, ...expected }, { conversationScope }),
    restoreOwnedSessionShape: (id) => restoreOwnedShape.run(id).changes > 0,

    setSessionResourcesNotifiedFingerprint: (id, resourcesNotifiedFingerprint) =>
      void update(id, { resourcesNotifiedFingerprint }),
    setSessionResourcesNotifiedSections: (id, resourcesNotifiedSections) =>
      void update(id, { resourcesNotifiedSections }),
    advanceSessionInboxTold: (id, through) => void advanceInboxTold.run(through, id),

    setSessionLimitCutoff: (id, limitCutoff) => void update(id, { limitCutoff }),
    getSessionResetWaits: () =>
      selectWithCutoff
        .all()
        .flatMap(({ id, limitCutoff: cutoff }) => (cutoff?.continueAtReset ? [{ sessionId: id, cutoff }] : [])),
    setSessionTurnRetry: (id, turnRetry) => void update(id, { turnRetry }),
    listSessionTurnRetries: () =>
      selectWithRetry.all().flatMap(({ id, turnRetry: retry }) => (retry ? [{ sessionId: id, retry }] : [])),
    clearSessionTurnRetry: (id, phase) => clearRetry.run(id, phase ?? null).changes > 0,
  }
}
