/*
 * Keeps the conversations that run outside in a map and mirrors them to the database. A hook event
 * finds or makes its session, moves its state by `stateAfter`, and is published to storage and
 * pages when something that matters changed. The sweep ends sessions by a dead process or by
 * silence, leaving a resumable row or none. Folding, claiming and releasing hand a conversation to
 * another owner. Whatever changes a session must set its fields before publishing, since
 * publishing writes them as they stand.
 */
import { randomUUID } from 'node:crypto'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy, type SessionState } from '#common/session/state.ts'
import type { AgentAdapter, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import {
  conversationKey,
  type ObservedConversations,
  type SuppressedHooks,
} from '#backend/agents/sessions/manager/ports/observed-conversations.ts'
import { SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { isPidTaken } from '#backend/foundation/processes/is-pid-taken.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { TerminalHooks } from '../terminal-hooks.ts'
import { labelOf, stateAfter, toExternalSessionRecord, type ExternalSession } from './external-session.ts'

export interface ExternalSessionsOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  getAdapterMap: GetAdapterMap
  /** The repository and worktree of a folder; both are empty for a folder that belongs nowhere. */
  placeOf: (folder: string) => { repoId: string; worktreeId: string }
  conversationScope: (adapterId: string, accountId: string | null) => string | undefined
  /** Whether the manager runs the session, or is about to. */
  drives: (sessionId: string) => boolean
  announceSessions: () => void
  onCreated: (session: ExternalSession) => void
  onChanged: (session: ExternalSession) => void
  onGone: (sessionId: string) => void
}

/**
 * Applies to sessions that are not busy and whose process cannot be watched; a terminated one gets
 * the shorter limit below.
 */
const idleLimitMs = 12 * 60 * 60_000
const terminatedLimitMs = 5 * 60_000
/** After this time without a word, a session without a known process counts as killed in the middle of its turn. */
const silentTurnMs = 60 * 60_000
/** Within this time come the last hooks of an agent that was stopped. */
const suppressionMs = 60_000

/**
 * The conversations that run outside of Orvane. Their hooks tell of them; they are stored, and retired when they end.
 */
export class ExternalSessions implements ObservedConversations {
  readonly #options: ExternalSessionsOptions
  /** The sessions by `conversationKey`. */
  readonly #live = new Map<string, ExternalSession>()
  /**
   * A set of objects, not of keys, so that undoing one suppression leaves another that names the
   * same conversation in force.
   */
  readonly #suppressed = new Set<{ keys: string[]; until: number }>()

  constructor(options: ExternalSessionsOptions) {
    this.#options = options
  }

  /**
   * Also returns detached sessions, unlike the lookup by id below. That is how later hooks of a
   * claimed session are recognised instead of starting a new one.
   */
  getExternalSession(adapterId: string, conversationId: string): ExternalSession | undefined {
    return this.#live.get(conversationKey(adapterId, conversationId))
  }

  getSessionByOrvaneId(sessionId: string): ExternalSession | undefined {
    return this.#live.values().find(({ id, detached }) => id === sessionId && !detached)
  }

  listSessions({ isOwned }: Parameters<ObservedConversations['listSessions']>[0]): SessionRecord[] {
    return [...this.#live.values()].flatMap((session) =>
      session.detached || isOwned(session.adapterId, session.platformSessionId) ? [] : this.recordOf(session),
    )
  }

  recordOf(session: ExternalSession): SessionRecord {
    return toExternalSessionRecord(
      session,
      this.#worktreeIdOf(session),
      this.#options.db.getSessionMetadata(session.id),
    )
  }

  /** Takes up the conversations that were running when the last back end ended. */
  restore(): void {
    // Sessions come back as `idle` and without a pid, so until a hook reports one they are judged
    // by silence. The stored `lastActiveAt` replaces the fresh time that `#sessionOfRow` sets;
    // otherwise each restart would begin the idle limit anew. The empty folder makes it use the
    // row's own path.
    for (const row of this.#options.db.listOutsideSessions()) {
      const { adapterId, platformSessionId } = row
      const adapter = this.#options.getAdapterMap().get(adapterId)
      if (!adapter || !platformSessionId) continue
      const session = { ...this.#sessionOfRow(adapter, platformSessionId, row, ''), lastActiveAt: row.lastActiveAt }
      this.#live.set(conversationKey(adapterId, platformSessionId), session)
    }
  }

  takeHookEvent(adapter: AgentAdapter, event: TerminalHookSignal): void {
    const key = conversationKey(adapter.id, event.sessionId)
    const isNew = !this.#live.has(key)
    // An end for an unknown conversation would create a session only to close it. Suppression too
    // holds back only new sessions; one that is already in the map keeps following its hooks.
    if (isNew && (event.type === 'session_end' || this.#isSuppressed(key))) return
    const { session, created } = this.ensureExternalSession(adapter, event.sessionId, event.cwd ?? '')
    // The old values are taken before anything is assigned, as the decisions below on `unseen` and
    // on publishing compare against them.
    const { state: before, hasMessages: hadMessages } = session
    session.state = stateAfter(before, event)
    session.lastActiveAt = new Date().toISOString()
    session.pid = event.pid ?? session.pid
    // An event with an `agentId` may not replace the transcript path of the session itself.
    if (!event.agentId) session.transcriptPath = event.transcriptPath ?? session.transcriptPath
    const isResumed = event.type === 'session_start' && event.source === 'resume'
    // Once true it stays true, and `#retire` relies on it to choose between keeping and deleting
    // the row.
    session.hasMessages ||= isBusy(session.state) || event.type === 'idle' || isResumed
    if (session.state !== before) {
      // Going from `running` to `unread` sets the mark, and going from `unread` to `running`
      // clears it. Going from `unread` to `idle` keeps it, since an interruption does not mean
      // that the person has looked.
      session.unseen = session.state === 'unread' || (session.unseen && !isBusy(session.state))
    }
    // The time, pid and transcript path change in memory without a write of their own; a new time
    // is stored with the next publish.
    if (session.state !== before || session.hasMessages !== hadMessages) this.publish(session)
    if (created) this.#options.onCreated(session)
    this.#options.onChanged(session)
  }

  /**
   * The folder and state count only for a session made here; a known one is returned untouched,
   * even when detached. A matching stored row lends its id, task and history, and `fromOwnedRow`
   * tells the caller so. The session enters the map before it is published.
   */
  ensureExternalSession(
    adapter: AgentAdapter,
    conversationId: string,
    cwd: string,
    state: SessionState = 'idle',
  ): { session: ExternalSession; created: boolean; fromOwnedRow?: true } {
    const known = this.getExternalSession(adapter.id, conversationId)
    if (known) return { session: known, created: false }
    const row = this.#adoptOwnedConversation(adapter, conversationId)
    const session = { ...this.#sessionOfRow(adapter, conversationId, row, cwd), state }
    this.#live.set(conversationKey(adapter.id, conversationId), session)
    this.publish(session)
    this.#options.announceSessions()
    return { session, created: true, ...(row && { fromOwnedRow: true }) }
  }

  /** Stores the session as live, and shows it to the pages. */
  publish(session: ExternalSession): void {
    // A late hook can still change a detached session in memory, but must not write its row back
    // or show it again.
    if (session.detached) return
    this.#persistLiveExternalSession(session)
    this.#options.events.emit('state-changed', this.recordOf(session))
  }

  /** Places sessions again whose folder's repository was found only after they were made. */
  placeAgain(folder: string): void {
    // A folder that still has no repository leaves `repoId` empty, so the session is tried again
    // at the next call.
    for (const session of this.#live.values().filter(({ cwd, repoId }) => cwd === folder && repoId === '')) {
      session.repoId = this.#options.placeOf(folder).repoId
      if (session.repoId) this.publish(session)
    }
  }

  /**
   * Without conversation stores the proof is accepted as it is. With them, a pid or folder that
   * differs from the session's gives false, and a session that is no longer the one in the map
   * throws. The scope is set before publishing because it is stored along with the account.
   */
  proveAccount(session: ExternalSession, proof: { pid: number; cwd: string; accountId: string | null }): boolean {
    const { adapterId, platformSessionId } = session
    if (this.#hasStores(adapterId)) {
      if (proof.pid !== session.pid || proof.cwd !== session.cwd) return false
      // Compares the objects themselves: the conversation may have been forgotten and taken up
      // again under an equal key while the proof was gathered.
      if (this.getExternalSession(adapterId, platformSessionId) !== session) {
        throw new Error('The native conversation process changed. Retry discovery.')
      }
      session.retainedConversationScope = this.#options.conversationScope(adapterId, proof.accountId)
    }
    Object.assign(session, { accountId: proof.accountId, accountProven: true })
    this.publish(session)
    return true
  }

  /**
   * Retires or calms sessions that the manager does not drive. A watchable process decides alone,
   * however long the silence. Otherwise a busy session falls to `idle` after an hour, and a quiet
   * one is retired after 12 hours, or 5 minutes once terminated.
   */
  sweepExternalSessions(now: number): void {
    const { drives, getAdapterMap } = this.#options
    // Works on a copy, because `#retire` deletes from the map during the loop.
    for (const session of this.#live.values().toArray()) {
      const { id, adapterId, pid, state } = session
      if (drives(id)) continue
      const quietMs = now - Date.parse(session.lastActiveAt)
      // An adapter with `pidPerSession` set to false is judged by time even when a pid is known,
      // since that pid does not speak for one session. A terminated session also goes by time.
      if (state !== 'terminated' && pid && getAdapterMap().get(adapterId)?.hooks?.pidPerSession !== false) {
        if (!isPidTaken(pid)) this.#retire(session)
      } else if (isBusy(state)) {
        // `#move` leaves `lastActiveAt` alone, so the silence keeps counting: silent for 2 hours
        // means idle now, and retired by a later sweep once 12 hours are passed.
        if (quietMs > silentTurnMs) this.#move(session, 'idle')
      } else if (quietMs > (state === 'terminated' ? terminatedLimitMs : idleLimitMs)) {
        this.#retire(session)
      }
    }
  }

  /**
   * Merges other sessions of the same conversation into the owner. The result tells of a twin in
   * memory only; undefined can still mean that stored twins were removed.
   */
  foldContinuedConversation: TerminalHooks['foldContinuedConversation'] = (adapterId, conversationId, owner) => {
    const { db, logger, announceSessions } = this.#options
    const { orvaneSessionId, taskId: ownerTaskId = null } = owner
    const live = this.getExternalSession(adapterId, conversationId)
    // The owner may itself be the live session, and must then be neither forgotten nor deleted.
    const liveTwin = live?.id === orvaneSessionId ? undefined : live
    const stored = db.getOutsideSessions(adapterId, conversationId).filter(({ id }) => id !== orvaneSessionId)
    // A live twin usually has a stored row as well. Keyed by id it is handled once, and the task
    // from memory wins because it comes last.
    const twins = new Map([...stored, ...(liveTwin ? [liveTwin] : [])].map(({ id, taskId }) => [id, taskId]))
    if (liveTwin) this.#forget(liveTwin)
    for (const [sessionId, lostTaskId] of twins) {
      // A lost task binding is logged but does not stop the fold.
      if (lostTaskId !== null && lostTaskId !== ownerTaskId) {
        const facts = { sessionId, lostTaskId, orvaneSessionId, ownerTaskId }
        logger.warn('folded a conversation twin away from the task it was bound to', facts)
      }
      // The twin's relationships pass to the owner before its row is deleted.
      db.sessionRelationships.repointEndpoint(sessionId, orvaneSessionId)
      db.deleteSessionMetadata(sessionId)
    }
    if (twins.size > 0) announceSessions()
    return liveTwin && { waiting: false, openPrompts: [] }
  }

  claimSession(sessionId: string): void {
    const session = this.getSessionByOrvaneId(sessionId)
    if (!session) return
    // The session stays in the map on purpose. If it were removed, the next hook of the still
    // running process would create a new session in its place.
    session.detached = true
    this.#options.onGone(sessionId)
  }

  /**
   * Ends the outside tracking but keeps the row, so the agent can go on under the same id. Gives
   * false for an unknown or detached session.
   */
  releaseToAgent(sessionId: string): boolean {
    const session = this.getSessionByOrvaneId(sessionId)
    if (!session) return false
    const { db } = this.#options
    this.#forget(session)
    // When there is no owned shape to restore, clearing `platformSessionId` ends the row's live
    // form.
    if (!db.restoreOwnedSessionShape(sessionId)) db.updateSessionMetadata(sessionId, { platformSessionId: null })
    return true
  }

  /**
   * The returned function lifts the suppression early, for example when the stop did not happen.
   * Entries past their time are ignored by `#isSuppressed` and removed at the next call here.
   */
  suppress(entries: SuppressedHooks[]): () => void {
    const now = Date.now()
    for (const old of this.#suppressed) if (old.until < now) this.#suppressed.delete(old)
    const keys = entries.map(({ adapterId, conversationId }) => conversationKey(adapterId, conversationId))
    const suppression = { keys, until: now + suppressionMs }
    this.#suppressed.add(suppression)
    return () => void this.#suppressed.delete(suppression)
  }

  markRead(sessionId: string): void {
    const session = this.#require(sessionId)
    // Set ahead of `#move`, which publishes. A state other than `unread` is kept, yet still
    // published so that the cleared mark is stored.
    session.unseen = false
    this.#move(session, session.state === 'unread' ? 'idle' : session.state)
  }

  markUnread(sessionId: string): void {
    const session = this.#require(sessionId)
    session.unseen = true
    // Only an idle session becomes `unread`; a running one keeps its state and just carries the
    // mark.
    this.#move(session, session.state === 'idle' ? 'unread' : session.state)
  }

  async adopt(sessionId: string, taskId: string): Promise<SessionRecord> {
    const session = this.#require(sessionId)
    session.taskId = taskId
    this.publish(session)
    this.#options.announceSessions()
    return this.recordOf(session)
  }

  /** Takes the conversations out of a task that is being deleted. They go on without it. */
  unbindTask(taskId: string): void {
    const sessions = this.#live
      .values()
      .filter((session) => session.taskId === taskId)
      .toArray()
    for (const session of sessions) {
      session.taskId = null
      // Written directly because `publish` skips detached sessions, whose rows would otherwise
      // keep pointing to the deleted task.
      this.#options.db.updateSessionMetadata(session.id, { taskId: null })
      this.publish(session)
    }
    if (sessions.length > 0) this.#options.announceSessions()
  }

  #require(sessionId: string): ExternalSession {
    const session = this.getSessionByOrvaneId(sessionId)
    if (!session) throw new SessionNotFoundError(sessionId)
    return session
  }

  #hasStores = (adapterId: string) => this.#options.getAdapterMap().get(adapterId)?.conversationStore !== undefined
  /**
   * The session's own worktree wins; the folder is looked up only when there is none.
   */
  #worktreeIdOf = ({ worktreeId, cwd }: ExternalSession) => worktreeId ?? this.#options.placeOf(cwd).worktreeId

  #isSuppressed(key: string): boolean {
    return this.#suppressed.values().some(({ keys, until }) => until >= Date.now() && keys.includes(key))
  }

  /**
   * Publishes even when the state is unchanged, which callers use to store other fields they have
   * just set.
   */
  #move(session: ExternalSession, state: SessionState): void {
    session.state = state
    this.publish(session)
    this.#options.onChanged(session)
  }

  /**
   * The stored session that the conversation belongs to. A session without a task counts only if it was made of this
   * conversation when that ran outside before.
   */
  #adoptOwnedConversation(adapter: AgentAdapter, conversationId: string): SessionMetadata | undefined {
    const { db, drives } = this.#options
    // For an adapter that resolves the identity of its processes, no row is adopted on the
    // strength of the id alone.
    if (adapter.hooks?.resolveProcessIdentity) return undefined
    const rows = db
      .getSessionsByResumeHandle(adapter.id, conversationId)
      .filter(({ id, archived, forkPending }) => !archived && !forkPending && !drives(id))
      .filter(({ taskId, origin }) => (taskId === null ? origin === 'external' : db.getTask(taskId)))
      .toSorted((a, b) => b.lastActiveAt.localeCompare(a.lastActiveAt))
    const scope = rows[0]?.conversationScope
    // With a conversation store, every candidate must have a known account and the same non-empty
    // scope. Scopes `a` and `b` give no match, and neither does a single row without a scope.
    // Adapters without a store skip this test.
    const isOneStore = rows.every((row) => !row.accountUnknown && scope && row.conversationScope === scope)
    return !adapter.conversationStore || isOneStore ? rows[0] : undefined
  }

  #sessionOfRow(
    adapter: AgentAdapter,
    conversationId: string,
    row: SessionMetadata | undefined,
    folder: string,
  ): ExternalSession {
    const now = new Date().toISOString()
    const cwd = folder || (row?.worktreePath ?? '')
    // Empty strings in the row become undefined or null here, so that the `??` fallbacks for label
    // and worktree take effect. Without a row the id is new and the account unproven.
    return {
      id: row?.id ?? randomUUID(),
      adapterId: adapter.id,
      adapterName: adapter.name,
      platformSessionId: conversationId,
      cwd,
      repoId: this.#options.placeOf(cwd).repoId || (row?.repoId ?? ''),
      state: 'idle',
      createdAt: row?.createdAt ?? now,
      lastActiveAt: now,
      label: row?.label || undefined,
      accountId: row?.accountId ?? null,
      accountProven: row !== undefined && !row.accountUnknown,
      retainedConversationScope: row?.conversationScope,
      taskId: row?.taskId ?? null,
      worktreeId: row?.worktreeId || null,
      unseen: row?.unseen ?? false,
      // A session that Orvane ran has a history and a place in its task, whatever is said in it from here on.
      hasMessages: row !== undefined && (row.hasMessages || row.origin !== 'external'),
    }
  }

  /**
   * The form of a running conversation: an empty resume handle, with the id in
   * `platformSessionId`.
   */
  #persistLiveExternalSession(session: ExternalSession): void {
    this.#persist(session, { resumeHandle: '', platformSessionId: session.platformSessionId })
  }

  /**
   * The reverse form, for a conversation that has ended and can be resumed by its handle.
   */
  #persistResumableExternalSession(session: ExternalSession): void {
    this.#persist(session, { resumeHandle: session.platformSessionId, platformSessionId: null })
  }

  #persist(session: ExternalSession, shape: { resumeHandle: string; platformSessionId: string | null }): void {
    const { db } = this.#options
    const { id, adapterId, accountId, repoId, createdAt, lastActiveAt, taskId, unseen, hasMessages } = session
    // Origin and strategy are given only to a row that does not exist yet, so an adopted session
    // is not relabelled as external. The shape comes last and decides both conversation fields.
    db.saveSessionMetadata({
      id,
      adapterId,
      accountId,
      accountUnknown: this.#hasStores(adapterId) && !session.accountProven,
      conversationScope: session.retainedConversationScope,
      worktreePath: session.cwd,
      worktreeId: this.#worktreeIdOf(session),
      repoId,
      label: labelOf(session),
      createdAt,
      lastActiveAt,
      taskId,
      archived: false,
      unseen,
      hasMessages,
      ...(!db.getSessionMetadata(id) && { origin: 'external', strategy: 'terminal' }),
      ...shape,
    })
  }

  #retire(session: ExternalSession): void {
    const { db, announceSessions } = this.#options
    const { id } = session
    // Must come before the final write: publishing stores the live form and would overwrite the
    // resumable one. It also shows the end to the pages while the session still exists.
    if (session.state !== 'terminated') this.#move(session, 'terminated')
    this.#forget(session)
    // A detached session's row is no longer this class's to change, so it is neither stored nor
    // deleted.
    if (session.detached) return
    if (session.hasMessages) this.#persistResumableExternalSession(session)
    else db.deleteSessionMetadata(id)
    announceSessions()
  }

  #forget({ id, adapterId, platformSessionId }: ExternalSession): void {
    this.#live.delete(conversationKey(adapterId, platformSessionId))
    this.#options.onGone(id)
  }
}
