/*
 * Stores what sessions are sent, keeps running counts of what is unread, and passes each new item
 * on to those who must hear of it. An item is stored first and announced afterwards: the counts
 * rise, the child reports take note, waiters are offered it, and the wake delivery gets it last.
 * State changes of sessions also come through here and can lead to new items, since the child
 * reports append through the same path. The counts are loaded once and then kept in memory, so
 * inserts and reads that went around this service would leave them wrong.
 */
import { injectedContextTag } from '#common/prompts/injected-context.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { SessionStreamFrame } from '#common/session/stream.ts'
import { settings } from '#contract/settings/values.ts'
import type { InboxPointer } from '#backend/agents/sessions/chat/queue/prompt-sources.ts'
import { contextBlock } from '#backend/agents/sessions/context/context-block.ts'
import type { InboxWakePort, SessionInbox } from '#backend/agents/sessions/manager/ports/session-inbox.ts'
import type { UnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import { createUnattendedTurns } from '#backend/agents/unattended/unattended-turns.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InboxItem } from '#backend/storage/tables/inbox-items.ts'
import { createChildReports } from './child-reports.ts'
import { defaultInboxLimits, type InboxLimits } from './inbox-limits.ts'
import { createInboxWaiters, type InboxWait, type InboxWaitOutcome } from './inbox-waiters.ts'
import type { InboxPayload } from './payloads.ts'
import { createWakeAllowance } from './wake-allowance.ts'
import { createInboxWakeDelivery, type ArrivalOutcome } from './wake-delivery.ts'

export interface NewInboxMessage {
  recipientSessionId: string
  /** The session that writes; null for the system. */
  fromSessionId: string | null
  fromTaskId: string | null
  /**
   * Its `kind` is stored with the item as well and decides which counts go up.
   */
  payload: InboxPayload
  /** Whether the recipient is to look at it soon. */
  wake: boolean
}

/**
 * Thrown before anything is stored, so a failed append leaves the counts as they were.
 */
export class InboxRecipientMissingError extends CodedError {
  override name = 'InboxRecipientMissingError'
  readonly recipientSessionId: string

  constructor(recipientSessionId: string) {
    super('inbox_recipient_missing', `No session: ${recipientSessionId}`, { kind: 'not-found' })
    this.recipientSessionId = recipientSessionId
  }
}

/** What sessions, their children and the system write to each other, and what agents are told of it. */
export interface Inbox extends Omit<SessionInbox, 'bindAgent'> {
  /** Writes an item into an inbox. Fails with `InboxRecipientMissingError` when the session is gone. */
  append(message: NewInboxMessage): { item: InboxItem; wake: ArrivalOutcome }
  /** Writes an item as a part of the caller's transaction. Nobody hears of it before that has committed. */
  appendInTransaction(message: NewInboxMessage): void
  markRead(sessionId: string, itemIds: readonly number[]): void
  /** Waits for items. Resolves at once when something that fits is unread already. */
  waitForItems(sessionId: string, wait: InboxWait): Promise<InboxWaitOutcome>
  /**
   * The child's last report to this starter no longer counts as its newest, so its next rest can
   * wake the starter again.
   */
  starterSent(starterId: string, childId: string): void
  /** Has the child's next rest not wake its starter. Its reports and its failure still do. */
  muteRest(starterId: string, childId: string): void
  /** Counts a prompt as a wake. False when the sender has woken the session too often. */
  chargePrompt(senderId: string, recipientId: string): boolean
  /** Notes that the user has typed a prompt into an agent's terminal. Prompts of chats are noticed without it. */
  notePersonTurn(sessionId: string): void
  resumeWakes(sessionId: string): void
  /** @uncalled */
  sweepRetired(): void
  /** Wakes all sessions that have been owed it since the last run. @uncalled */
  reconcileOwed(): void
}

export interface InboxService {
  inbox: Inbox
  /** Gives the inbox its way to the sessions, and sends the wakes that are owed. */
  bindAgent(port: InboxWakePort): void
  dispose(): void
}

export interface InboxServiceOptions {
  database: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  /** Resolves when the back end is up. Owed wakes start agents, which can wait until then. */
  started: Promise<void>
  unattended: UnattendedQueue
  /**
   * Laid over the defaults one by one: `{ wakesPerSender: 5 }` leaves the other limits as they
   * are.
   */
  limits?: Partial<InboxLimits>
}

/**
 * In use until `bindAgent`: sessions count as dormant, pointers are skipped and announcements are
 * dropped, so items can be appended before there is a way to the sessions.
 */
const nobody: InboxWakePort = { status: () => 'dormant', sendPointer: async () => 'skipped', announce: () => {} }
const typedWake = settings['general.terminal-typed-wake']

export function createInboxService(options: InboxServiceOptions): InboxService {
  const { database: db, events, logger, started, unattended } = options
  const limits = { ...defaultInboxLimits, ...options.limits }
  let agent = nobody
  // Looks up `agent` at each call. The delivery is given this object before `bindAgent` runs; with
  // `agent` itself it would keep `nobody` for good.
  const port: InboxWakePort = {
    status: (id) => agent.status(id),
    sendPointer: (id) => agent.sendPointer(id),
    announce: (id) => agent.announce(id),
  }
  const allowance = createWakeAllowance(limits)
  const waiters = createInboxWaiters()
  const { turnGraceMs } = limits
  const waitsForItems = (sessionId: string) => waiters.isWaiting(sessionId)
  const turns = createUnattendedTurns({ db, queue: unattended, waitsForItems, turnGraceMs })
  const delivery = createInboxWakeDelivery({ db, logger, port, allowance, turns, limits })
  // An entry whose numbers fall to zero stays in the map. `sweepRetired` removes it once the
  // session has no row.
  const counts = db.countUnreadInboxItems()
  const children = createChildReports({ db, logger, limits, append: (item) => void append(item) })

  const countsOf = (sessionId: string) => counts.get(sessionId) ?? { unread: 0, approvals: 0, news: 0 }

  function append(message: NewInboxMessage): { item: InboxItem; wake: ArrivalOutcome } {
    return announce(insert(message), message)
  }

  // The row belongs to the caller's transaction, but counting and waking wait for the commit.
  // Otherwise a rollback would leave an item in the counts that was never stored.
  function appendInTransaction(message: NewInboxMessage): void {
    const item = insert(message)
    db.afterCommit(() => announce(item, message))
  }

  function insert(message: NewInboxMessage): InboxItem {
    const { recipientSessionId: sessionId, fromSessionId, fromTaskId, payload, wake } = message
    if (!db.getSessionMetadata(sessionId)) throw new InboxRecipientMissingError(sessionId)
    return db.insertInboxItem({
      sessionId,
      kind: payload.kind,
      fromSessionId,
      fromTaskId,
      payload,
      createdAt: new Date().toISOString(),
      wake: delivery.wakeClass({ sessionId, fromSessionId, wake }),
    })
  }

  // With 2 unread, 1 approval and 0 news, a message leads to 3, 1 and 1, and a state item to 3, 1
  // and 0, because neither states nor approvals are news. The counts are set before the calls
  // below, so that whatever reads them from there on includes this item.
  function announce(item: InboxItem, { recipientSessionId: sessionId, payload }: NewInboxMessage) {
    const { unread, approvals, news } = countsOf(sessionId)
    const isApproval = payload.kind === 'approval'
    const isNews = !isApproval && payload.kind !== 'state'
    counts.set(sessionId, {
      unread: unread + 1,
      approvals: approvals + Number(isApproval),
      news: news + Number(isNews),
    })
    children.noteItem(item, payload)
    // This only settles promises. A waiter leaves its set in a later microtask, so a session whose
    // wait was just met still counts as waiting while `delivery.arrived` runs.
    waiters.arrived(item)
    if (isNews) port.announce(sessionId)
    return { item, wake: delivery.arrived(item) }
  }

  function reconcileOwed(): void {
    for (const sessionId of counts.keys()) {
      if (countsOf(sessionId).unread > 0) delivery.attempt(sessionId, 'start')
    }
  }

  // The database may have been closed while this waited for `started`, hence the check after it.
  // Errors of the run are logged here because the callers do not await the promise.
  async function reconcileSafely(message: string): Promise<void> {
    await started
    if (db.isClosed()) return
    try {
      reconcileOwed()
    } catch (err) {
      logger.warn(message, { err })
    }
  }

  function sweepRetired(): void {
    if (db.isClosed()) return
    for (const sessionId of counts.keys()) {
      const row = db.getSessionMetadata(sessionId)
      // An archived session still has its row, so its counts stay; one without a row loses both.
      // Deleting the current key while walking a Map makes the loop skip no other entry.
      if (!row || row.archived) delivery.forget(sessionId)
      if (!row) counts.delete(sessionId)
    }
    // A missing row gives undefined, which also differs from false, so sessions that are gone are
    // swept like archived ones.
    turns.sweep((sessionId) => db.getSessionMetadata(sessionId)?.archived !== false)
  }

  function pointerFor(sessionId: string): InboxPointer | undefined {
    const { unread } = countsOf(sessionId)
    const throughId = unread > 0 ? db.maxUnreadInboxItemId(sessionId) : undefined
    // With 12 as the highest unread id and `inboxToldThrough` at 12, there is no pointer; item 13
    // brings one. Its number then covers everything unread, including what the agent was told of
    // before.
    const toldThrough = db.getSessionMetadata(sessionId)?.inboxToldThrough ?? 0
    // Without the workspace tools the agent has no inbox to look into.
    if (throughId === undefined || throughId <= toldThrough || port.status(sessionId) === 'external') return undefined
    return { block: pointerBlock(unread), throughId, unread }
  }

  const inbox: Inbox = {
    append,
    appendInTransaction,
    markRead(sessionId, itemIds) {
      if (itemIds.length === 0) return
      const { flipped, approvals, news } = db.markInboxItemsRead(sessionId, [...itemIds], new Date().toISOString())
      // The counts go down by what the database reports as changed and not by the number of ids.
      // With 3 unread and two ids, one of them read before, `flipped` is 1 and 2 stay unread.
      if (flipped === 0) return
      db.pruneReadInboxItems(sessionId, limits.keptReadItems)
      const before = countsOf(sessionId)
      const unread = Math.max(0, before.unread - flipped)
      counts.set(sessionId, {
        unread,
        approvals: Math.max(0, before.approvals - approvals),
        news: Math.max(0, before.news - news),
      })
      if (unread === 0) delivery.allRead(sessionId)
      if (news > 0) port.announce(sessionId)
    },
    async waitForItems(sessionId, wait) {
      const { signal, drain, fromSessionId, kinds, timeoutMs } = wait
      // A signal that is already aborted fires no further event, and `waiters.wait` only listens,
      // so both signals have to be looked at here.
      if (signal?.aborted) return 'cancelled'
      if (drain?.aborted) return 'interrupted'
      // Nothing is awaited between this look and the registration below, so no item can slip in
      // between the two.
      if (db.listInboxItems(sessionId, { read: false, fromSessionId, kinds, limit: 1 }).length > 0) return 'available'
      // A timeout of zero makes the call a mere look at the inbox.
      if (timeoutMs <= 0) return 'timed-out'
      // Comes before `unattended.look()`, because `waitsForItems` is true for this session only
      // once the waiter is registered.
      const waited = waiters.wait(sessionId, wait)
      // The agent that it waits for may be in line itself.
      unattended.look()
      return waited
    },
    turns,
    stateChanged(sessionId, { state, turnFailure, landedQuietly }) {
      turns.stateChanged(sessionId, state)
      // The delivery comes before the children, as its answer decides whether a starter is told. A
      // child that turns idle and is woken for its own inbox is only refreshed; when its turn has
      // failed, the wake does not hold the news back.
      const isWoken = delivery.statusChanged(sessionId, state, countsOf(sessionId).unread)
      const hasFailed = turnFailure !== undefined
      // One that goes on with its inbox has not come to rest yet.
      const refreshOnly = landedQuietly || (isWoken && !hasFailed && state !== 'errored')
      children.stateChanged(sessionId, state, { hasFailed, refreshOnly })
    },
    starterToTell: (childId) => children.starterToTell(childId),
    starterSent: (starterId, childId) => children.starterSent(starterId, childId),
    muteRest: (starterId, childId) => children.muteRest(starterId, childId),
    // The allowance takes the recipient first, the reverse of the order here.
    chargePrompt: (senderId, recipientId) => allowance.charge(recipientId, senderId),
    notePersonTurn(sessionId) {
      turns.letGo(sessionId)
      children.notePersonTurn(sessionId)
      delivery.written(sessionId)
    },
    // Being async, this turns the error for a missing sender session into a rejected promise.
    async tellSender(senderId, targetId, text) {
      append({
        recipientSessionId: senderId,
        fromSessionId: targetId,
        fromTaskId: db.getSessionMetadata(targetId)?.taskId ?? null,
        payload: { kind: 'message', text },
        wake: true,
      })
    },
    pointerFor,
    told: (sessionId, throughId) => delivery.told(sessionId, throughId, 'prompt'),
    noteStopped: (sessionId) => delivery.stopped(sessionId),
    rearm: (sessionId) => delivery.rearm(sessionId),
    recheckOwedWake: (sessionId) => void delivery.attempt(sessionId, 'settled'),
    resumeWakes: (sessionId) => delivery.resume(sessionId),
    newsCount: (sessionId) => countsOf(sessionId).news,
    unreadCount: (sessionId) => countsOf(sessionId).unread,
    readsInbox: (adapter, strategy) => strategy === 'acp' || adapter.terminalWorkspaceMcp !== undefined,
    sweepRetired,
    reconcileOwed,
  }

  // Anything but false counts as on, also a setting without a value.
  const isTypedWakeOn = () => db.getSettingParsed(typedWake.key) !== false
  let mayType = isTypedWakeOn()
  // The handler does not learn which setting has changed. It therefore keeps the last value and
  // sends owed wakes only on the step from off to on.
  const onSettings = () => {
    const mayTypeNow = isTypedWakeOn()
    const isNew = mayTypeNow && !mayType
    mayType = mayTypeNow
    if (isNew) void reconcileSafely('owed inbox wakes could not be sent after typed wakes were turned on')
  }
  const onUpdate = ({ sessionId, update }: SessionStreamFrame) => {
    // A prompt with an `origin` does not count as typed by the user. Noting it would keep the
    // child's starter from being told while that turn lasts.
    if (update.type === 'user_prompt' && !update.origin) inbox.notePersonTurn(sessionId)
  }
  events.on('archived-sessions-changed', sweepRetired)
  events.on('settings-changed', onSettings)
  events.on('session-update', onUpdate)
  // Clears sessions that were archived or removed before the listener was there, ahead of the owed
  // wakes that `bindAgent` sends.
  sweepRetired()

  return {
    inbox,
    bindAgent(bound) {
      // Set before the owed wakes are tried, since `nobody` would skip them.
      agent = bound
      void reconcileSafely('owed inbox wakes could not be sent at start')
    },
    dispose() {
      // The listeners go first, so that no event reaches the delivery or the turns after they are
      // disposed of.
      events.off('archived-sessions-changed', sweepRetired)
      events.off('settings-changed', onSettings)
      events.off('session-update', onUpdate)
      delivery.dispose()
      turns.dispose()
    },
  }
}

/**
 * Gives `1 item waits unread` or `3 items wait unread`. Senders and contents are left out, so the
 * agent has to read the inbox to learn them.
 */
function pointerBlock(unread: number): string {
  const items = unread === 1 ? '1 item waits' : `${unread} items wait`
  const body = `${items} unread in your Orvane inbox. Read your inbox with Orvane's tools.`
  return contextBlock(injectedContextTag.inbox, { unread }, body)
}
