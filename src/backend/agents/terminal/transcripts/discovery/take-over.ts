/*
 * Turns conversations begun in an agent program elsewhere into stored session rows, and brings up
 * agents for them where that is asked. Resuming first looks the conversation up, works out its
 * place and then either reuses the row that holds it or saves a new one. Adopting forks or moves a
 * session that was observed outside. Both end in `start`, whereas keeping in a task stops at the
 * row. Resumes and the reconciling of copies share one keyed queue, so that they don't interleave
 * on one conversation.
 */
import { randomUUID } from 'node:crypto'
import type {
  ConversationIdentity,
  DiscoveredResume,
  ExternalSessionMove,
} from '#common/agents/discovered-conversation.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy } from '#common/session/state.ts'
import { requireAdapter, type GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import { SessionAccountUnknownError } from '#backend/agents/launch/launch-errors.ts'
import { ExternalSessionError, SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ExternalSessions } from '#backend/agents/terminal/hooks/external/external-sessions.ts'
import type { ConversationDiscovery } from './conversation-discovery.ts'
import { folderOfTaskPlace } from './task-place.ts'

/** Makes sessions of Orvane out of conversations that were begun elsewhere. */
export interface ConversationTakeOver {
  /**
   * Resumes a conversation as a session. A session whose agent failed to start is answered too: its record tells why,
   * and it can be discarded.
   */
  resumeDiscoveredSession(input: DiscoveredResume): Promise<SessionRecord>
  /**
   * Takes over a session that was observed outside: a fork gets a new row, any other mode moves
   * the existing row and keeps its id. Rejects for an unknown session, for an unproven account
   * where the adapter has a conversation store, and for a move while the agent is busy unless
   * `whileActive` is set.
   */
  adoptExternalSession(move: ExternalSessionMove): Promise<SessionRecord>
  /**
   * Stores a conversation as a session of a task, and starts no agent. False when another session has the conversation,
   * or when it is open outside of Orvane.
   */
  keepInTask(conversation: StoredChat, place: Place): boolean
  /** Points stored sessions at the newest copy that their program made of their conversation. Never fails. */
  reconcileResumeCopies(signal: AbortSignal): Promise<void>
}

export interface TakeOverOptions {
  db: AppDatabase
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  discovery: ConversationDiscovery
  external: ExternalSessions
  placeOf: (folder: string) => { repoId: string; worktreeId: string }
  sessions: {
    reconnectSession(sessionId: string): Promise<unknown>
    findSessionRecord(sessionId: string): SessionRecord | undefined
    drives(sessionId: string): boolean
    announceSessions(): void
  }
}

/**
 * Where a session is filed. A null `taskId` means no task, and the two ids are empty strings when
 * the folder belongs nowhere that is known.
 */
export type Place = Pick<SessionMetadata, 'taskId' | 'repoId' | 'worktreeId' | 'worktreePath'>

export interface StoredChat extends ConversationIdentity {
  title?: string | null
  /** When the conversation was last active, in milliseconds. */
  lastActiveAt?: number
}

export function createConversationTakeOver(options: TakeOverOptions): ConversationTakeOver {
  const { db, logger, getAdapterMap, discovery, external, placeOf, sessions } = options
  // Of two resumes of one conversation, the second runs after the first and so finds the row that
  // the first one saved.
  const queue = createKeyedQueue()
  /**
   * The key of a resume under way. Two pages may ask for one conversation at once, and only one session may come of it.
   */
  const resumeKey = (adapterId: string, conversationId: string) => `${adapterId}/${conversationId}`

  // A complete task place is checked against the task, and its registered folder wins over `cwd`.
  // Otherwise the ids are derived from `cwd`: task `t1` with an empty `repoId` keeps `t1`, but
  // takes repository and worktree from `placeOf`.
  function placeFor({
    taskId = null,
    repoId,
    worktreeId,
    cwd,
  }: Pick<DiscoveredResume, 'taskId' | 'repoId' | 'worktreeId' | 'cwd'>): Place {
    if (taskId !== null && repoId && worktreeId) {
      return { taskId, repoId, worktreeId, worktreePath: folderOfTaskPlace(db, taskId, repoId, worktreeId) }
    }
    // `placeOf` knows nothing of tasks, so the task has to be checked here.
    if (taskId !== null && !db.getTask(taskId)) throw invalidRequest(`No task: ${taskId}`)
    return { taskId, ...placeOf(cwd), worktreePath: cwd }
  }

  // Writes a new row and returns its id. `forkPending` marks a row whose handle still names the
  // conversation to fork from, which is why `findHolder` passes over such rows.
  function saveImport(conversation: StoredChat, place: Place, forkPending = false): string {
    const {
      adapterId,
      sessionId: resumeHandle,
      accountId = null,
      conversationScope,
      resumeSource,
      title,
      lastActiveAt,
    } = conversation
    const adapter = requireAdapter(getAdapterMap(), adapterId)
    const [id, now] = [randomUUID(), new Date().toISOString()]
    // An empty title falls back to the adapter's name. A missing `lastActiveAt` becomes the
    // present time, but 0 is kept and gives 1970-01-01T00:00:00.000Z.
    db.saveSessionMetadata({
      id,
      adapterId,
      accountId,
      strategy: effectiveStrategy(adapter, undefined),
      ...place,
      label: title || adapter.name,
      createdAt: now,
      lastActiveAt: lastActiveAt === undefined ? now : new Date(lastActiveAt).toISOString(),
      resumeHandle,
      conversationScope,
      resumeSource,
      forkPending,
      origin: 'import',
    })
    return id
  }

  // Announces the row before the agent is up, then connects unless the session is driven already.
  // A failed connection is logged and not thrown, so the caller still gets a record.
  async function start(sessionId: string): Promise<SessionRecord> {
    sessions.announceSessions()
    if (!sessions.drives(sessionId)) {
      await sessions.reconnectSession(sessionId).catch((err: unknown) => {
        logger.info('a conversation that was taken over did not start', { sessionId, err })
      })
    }
    // Looked up after the attempt to connect, since the session may have changed or gone during
    // the wait.
    const record = sessions.findSessionRecord(sessionId)
    if (!record) throw new SessionNotFoundError(sessionId)
    return record
  }

  /** Whether the conversation runs outside of Orvane. If it has ended there, its outside session is released. */
  function isOpenOutside(adapterId: string, conversationId: string): boolean {
    const outside = external.getExternalSession(adapterId, conversationId)
    if (outside && outside.state !== 'terminated') return true
    if (outside) external.releaseToAgent(outside.id)
    return false
  }

  // Rows with a pending fork don't count as holders. The scope is compared for adapters with a
  // conversation store; for the others the adapter and conversation id are enough.
  const findHolder = ({ adapterId, sessionId, conversationScope }: ConversationIdentity) =>
    db
      .getSessionsByResumeHandle(adapterId, sessionId)
      .find(
        (row) =>
          !row.forkPending &&
          (!getAdapterMap().get(adapterId)?.conversationStore || row.conversationScope === conversationScope),
      )

  async function resume(input: DiscoveredResume): Promise<string> {
    const { adapterId, sessionId: conversationId, accountId = null, conversationScope, resumeSource, cwd } = input
    const { name, conversationStore } = requireAdapter(getAdapterMap(), adapterId)
    const found = await discovery.findStoredConversation(adapterId, conversationId, { folder: cwd, accountId })
    if (!found) {
      const message = `${name} no longer has this conversation. Refresh the session list.`
      throw new CodedError('resume_not_found', message, { kind: 'not-found' })
    }
    if (conversationStore && found.conversationScope !== conversationScope) throw new SessionAccountUnknownError()
    // The folder found with the stored conversation comes before the one in the request, which may
    // be out of date.
    const place = placeFor({ ...input, cwd: found.cwd || cwd })
    if (isOpenOutside(adapterId, conversationId)) {
      throw new ExternalSessionError(`This conversation is open in ${name} outside of Orvane. End it there first.`)
    }
    // There is no await from the search above down to the save, so nothing can add a holder
    // between this lookup and the write.
    const holder = findHolder(input)
    if (!holder) return saveImport({ ...found, resumeSource: resumeSource ?? found.resumeSource }, place)
    if (holder.archived) {
      throw new CodedError('session_archived', 'An archived session holds this conversation. Restore that session.', {
        kind: 'conflict',
      })
    }
    // A session that is in a task already, or that is being driven, keeps its place whatever the
    // request says.
    if (holder.taskId === null && !sessions.drives(holder.id)) db.updateSessionMetadata(holder.id, place)
    return holder.id
  }

  // Runs without a wait, so its checks and writes can't be interleaved. All checks come before the
  // first write.
  function adopt({ sessionId, mode, whileActive, accountId: chosen, ...where }: ExternalSessionMove): string {
    const session = external.getSessionByOrvaneId(sessionId)
    if (!session) throw new SessionNotFoundError(sessionId)
    const { adapterId, adapterName, platformSessionId, cwd, retainedConversationScope: conversationScope } = session
    const adapter = requireAdapter(getAdapterMap(), adapterId)
    if (adapter.conversationStore && !session.accountProven) throw new SessionAccountUnknownError()
    const place = placeFor({ ...where, cwd })
    // Undefined keeps the account that was observed, while null counts as a choice and replaces
    // it.
    const accountId = chosen === undefined ? session.accountId : chosen
    // A fork leaves the outside session as it is: it is neither released nor suppressed, and may
    // be busy.
    if (mode === 'fork') {
      const conversation = {
        adapterId,
        sessionId: platformSessionId,
        cwd,
        accountId,
        conversationScope,
        title: session.label,
      }
      return saveImport(conversation, place, true)
    }
    if (isBusy(session.state) && !whileActive) {
      throw new ExternalSessionError(`${adapterName} has begun to work in this conversation meanwhile. Try again.`)
    }
    external.releaseToAgent(sessionId)
    external.suppress([{ adapterId, conversationId: platformSessionId }])
    db.updateSessionMetadata(sessionId, { ...place, accountId, strategy: effectiveStrategy(adapter, undefined) })
    return sessionId
  }

  // True for an open row with a handle that has no copy chosen yet, no agent driving it and no
  // stored updates, and whose adapter makes copies other than explicit ones.
  function wantsResumeCopy(row: SessionMetadata | undefined): row is SessionMetadata {
    const copies = row && getAdapterMap().get(row.adapterId)?.resumeSourceCopies
    if (!row?.resumeHandle || !copies || copies === 'explicit' || row.archived || row.resumeSource) return false
    return !sessions.drives(row.id) && !db.hasSessionUpdates(row.id)
  }

  async function reconcile(signal: AbortSignal): Promise<void> {
    if (
      !getAdapterMap()
        .values()
        .some(({ resumeSourceCopies: copies }) => copies && copies !== 'explicit')
    )
      return
    const rows = db.listOpenSessionMetadata().filter(wantsResumeCopy)
    let changed = false
    // One scan serves all rows of an adapter and folder: three rows in one folder cost one scan.
    // The null character can't occur in a path, so two different pairs don't share a key.
    for (const group of Map.groupBy(rows, (row) => `${row.adapterId}\0${row.worktreePath}`).values()) {
      const { adapterId, worktreePath } = group[0]!
      // A failed scan counts as an empty list, so the remaining groups are still handled.
      const listed = await discovery
        .scanFolder(requireAdapter(getAdapterMap(), adapterId), worktreePath)
        .catch((err: unknown) => {
          logger.warn('resume copy scan failed', { adapterId, err })
          return []
        })
      for (const { id, resumeHandle, accountId } of group) {
        const [newest, second] = listed
          .filter((entry) => entry.sessionId === resumeHandle && entry.accountId === accountId && entry.resumeSource)
          .toSorted((a, b) => b.lastActiveAt - a.lastActiveAt)
        // A tie leaves the row alone, because neither copy is the newest. Times 500 and 400 select
        // the first, 500 and 500 select none, and a single copy is taken.
        if (!newest?.resumeSource || newest.lastActiveAt === second?.lastActiveAt) continue
        await queue.run(resumeKey(adapterId, resumeHandle), () => {
          // The row is read again, because a resume may have changed it during the scan or while
          // this waited in the queue.
          if (signal.aborted || !wantsResumeCopy(db.getSessionMetadata(id))) return
          db.setSessionResumeSource(id, newest.resumeSource!)
          changed = true
        })
      }
      if (signal.aborted) return
    }
    if (changed) sessions.announceSessions()
  }

  return {
    // The agent starts outside the queue, so a slow start doesn't hold up the next request for
    // this conversation.
    resumeDiscoveredSession: async (input) =>
      start(await queue.run(resumeKey(input.adapterId, input.sessionId), () => resume(input))),
    // The async wrapper turns what `adopt` throws into a rejection.
    adoptExternalSession: async (move) => start(adopt(move)),
    keepInTask(conversation, place) {
      if (isOpenOutside(conversation.adapterId, conversation.sessionId)) return false
      const holder = findHolder(conversation)
      // The new id is never empty, so a saved import answers true.
      if (!holder) return saveImport(conversation, place) !== ''
      if (holder.taskId !== null || holder.archived || sessions.drives(holder.id)) return false
      return db.updateSessionMetadata(holder.id, place)
    },
    reconcileResumeCopies: (signal) =>
      reconcile(signal).catch((err: unknown) => logger.warn('resume copy reconcile failed', { err })),
  }
}
