import { isRecent } from '#common/schedules/recent.ts'
import type { SessionState } from '#common/session/state.ts'
import type { JsonRecord } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { InboxWakePort, InboxWakeStatus } from '#backend/agents/sessions/manager/ports/session-inbox.ts'
import type { UnattendedTurns } from '#backend/agents/unattended/unattended-turns.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InboxItem, InboxWakeClass } from '#backend/storage/tables/inbox-items.ts'
import type { InboxLimits } from './inbox-limits.ts'
import type { Sender, WakeAllowance } from './wake-allowance.ts'

/** What the sender of an item is told of the wake that it asked for. */
export type ArrivalOutcome = 'woken' | 'pointer-queued' | 'suppressed' | 'paused' | 'dormant' | 'not-woken'

export type WakeAttempt = 'sent' | 'sending' | 'busy' | 'paused' | 'not-owed' | 'dormant' | 'unreachable'

type WakeTrigger = 'arrival' | 'rest' | 'retry' | 'settled' | 'start' | 'resumed' | 'turn'

/**
 * Wakes sessions for their inbox: it owes a wake for every unread item that asked for one, until the agent has been told
 * of it. No two wakes of one session run at once; what comes up meanwhile is seen to after the first.
 */
export interface InboxWakeDelivery {
  wakeClass(item: { sessionId: string; fromSessionId: string | null; wake: boolean }): InboxWakeClass
  arrived(item: InboxItem): ArrivalOutcome
  /** Follows the session's state. True when the session came to rest and was woken at once. */
  statusChanged(sessionId: string, status: SessionState, unread: number): boolean
  /**
   * Notes that the agent knows of everything up to this item. `how` goes into the log, for whoever looks into a missed
   * wake.
   */
  told(sessionId: string, throughId: number, how: string): void
  /** Notes that nothing is left that the agent would have to be told. */
  allRead(sessionId: string): void
  /** Makes all unread items news again, because the agent remembers nothing of what it was told. */
  rearm(sessionId: string): void
  attempt(sessionId: string, trigger: WakeTrigger): WakeAttempt
  /** Notes that the user has stopped the session's turn. Nobody else makes it go on before the user writes to it. */
  stopped(sessionId: string): void
  /** Notes that the user has written to the session. */
  written(sessionId: string): void
  /** Lets others wake the session again, because the user wants it. */
  resume(sessionId: string): void
  forget(sessionId: string): void
  dispose(): void
}

/**
 * A pointer to the inbox that the agent has yet to read. A session has one at a time:
 *
 * ```
 * sending ──► awaiting-turn ──► its turn has begun, which `told` follows from here on
 *    │              └─────────► no turn came of it: tried again
 *    └──► its turn has begun already, it was not taken, or the agent was told in another way
 * ```
 */
type WakePointer = { throughId: number; sender: Sender } & (
  | {
      phase: 'sending'
      startedAt: number
      /** The agent was told before the sending had ended, or has nothing left to be told. */
      isSettled: boolean
      /** A turn has begun meanwhile. */
      sawTurn: boolean
      /** Another wake came up meanwhile, and is seen to afterwards. */
      reconcileSkipped: boolean
    }
  /** The agent's queue has the pointer. */
  | { phase: 'awaiting-turn'; deadline: number }
)

type SendingPointer = Extract<WakePointer, { phase: 'sending' }>

interface WakeState {
  pointer?: WakePointer
  /** What the agent was told last, and whether it may be at work on that. */
  told?: { throughId: number; running: boolean; toldAgain: boolean }
  /** The last item of which the agent was told a second time. */
  retoldThrough: number
  isTurnRunning: boolean
  retries: number
  timer?: NodeJS.Timeout
}

export interface WakeDeliveryOptions {
  db: Pick<
    AppDatabase,
    | 'advanceSessionInboxTold'
    | 'getSessionMetadata'
    | 'isClosed'
    | 'listInboxItems'
    | 'maxUnreadInboxItemId'
    | 'recordInboxWakeEvent'
    | 'updateSessionMetadata'
  >
  logger: ScopedLogger
  port: InboxWakePort
  allowance: WakeAllowance
  turns: UnattendedTurns
  limits: InboxLimits
}

/** Whether the item is a decision of the user's: that reaches the agent also while nobody else may wake it. */
const isWordOfUser = ({ kind }: Pick<InboxItem, 'kind'>) => kind === 'approval'

const runningStates = new Set<SessionState>(['running', 'waiting'])
const restStates = new Set<SessionState>(['idle', 'unread', 'errored'])

const isOverdue = (pointer: WakePointer | undefined) =>
  pointer?.phase === 'awaiting-turn' && pointer.deadline <= Date.now()

export function createInboxWakeDelivery(options: WakeDeliveryOptions): InboxWakeDelivery {
  const { db, logger, port, allowance, turns, limits } = options
  const states = new Map<string, WakeState>()
  let disposed = false

  function stateOf(sessionId: string): WakeState {
    const state = states.get(sessionId) ?? { isTurnRunning: false, retoldThrough: 0, retries: 0 }
    states.set(sessionId, state)
    return state
  }

  const record = (sessionId: string, event: string, detail: JsonRecord = {}) =>
    void db.recordInboxWakeEvent(sessionId, event, detail)

  function cancelRetry(state: WakeState): void {
    clearTimeout(state.timer)
    state.timer = undefined
  }

  function runLater(sessionId: string, state: WakeState, ms: number, step: () => void): void {
    cancelRetry(state)
    if (disposed) return
    state.timer = setTimeout(() => {
      state.timer = undefined
      if (db.isClosed() || states.get(sessionId) !== state) return
      try {
        step()
      } catch (err) {
        logger.warn('inbox wake could not be tried again', { sessionId, err })
      }
    }, ms).unref()
  }

  /** Tries again later. After the last pause there is no further try, because the next arrival or rest tries anyway. */
  function arrangeRetry(sessionId: string, state: WakeState): void {
    const delay = limits.retryDelaysMs[state.retries++]
    if (delay !== undefined) runLater(sessionId, state, delay, () => void attempt(sessionId, 'retry'))
  }

  /**
   * The item for which the session is owed a wake: of those that asked for one and were not told, what the user has
   * decided, or else the newest.
   */
  function findOwed(sessionId: string): InboxItem | undefined {
    const toldThrough = db.getSessionMetadata(sessionId)?.inboxToldThrough ?? 0
    const owed = db.listInboxItems(sessionId, { read: false }).filter(({ id, wake }) => wake === 1 && id > toldThrough)
    return owed.findLast(isWordOfUser) ?? owed.at(-1)
  }

  /**
   * How long the session's wakes still pause, in milliseconds. They pause by themselves when it was woken too often,
   * until that is long enough ago.
   */
  function pauseLeftMs(sessionId: string): number {
    const pausedAt = db.getSessionMetadata(sessionId)?.inboxWakesPausedAt
    if (pausedAt === undefined) return 0
    const since = Date.parse(pausedAt)
    if (isRecent(since, limits.wakeWindowMs))
      return Math.min(since + limits.wakeWindowMs - Date.now(), limits.wakeWindowMs)
    setPaused(sessionId, null)
    return 0
  }

  function setPaused(sessionId: string, inboxWakesPausedAt: string | null): void {
    db.updateSessionMetadata(sessionId, { inboxWakesPausedAt })
    port.announce(sessionId)
  }

  const isStopped = (sessionId: string) => db.getSessionMetadata(sessionId)?.stoppedByUser === true

  function endPause(sessionId: string): void {
    allowance.reset(sessionId)
    if (isStopped(sessionId)) db.updateSessionMetadata(sessionId, { stoppedByUser: false })
    if (pauseLeftMs(sessionId) > 0) setPaused(sessionId, null)
  }

  function pause(sessionId: string, state: WakeState, why: 'paused' | 'backstop', trigger: WakeTrigger, ms: number) {
    record(sessionId, 'paused', { why, trigger })
    runLater(sessionId, state, ms, () => void attempt(sessionId, 'retry'))
    return 'paused' as const
  }

  function attempt(sessionId: string, trigger: WakeTrigger): WakeAttempt {
    const state = stateOf(sessionId)
    const { pointer } = state
    if (isOverdue(pointer)) {
      expire(sessionId, state)
      return 'busy'
    }
    if (pointer?.phase === 'sending') pointer.reconcileSkipped = true
    if (pointer) return 'sending'
    if (trigger !== 'retry') state.retries = 0

    const owed = findOwed(sessionId)
    const leftMs = owed && isWordOfUser(owed) ? 0 : pauseLeftMs(sessionId)
    if (leftMs > 0) return pause(sessionId, state, 'paused', trigger, leftMs)
    if (!owed) {
      cancelRetry(state)
      return 'not-owed'
    }
    const status = port.status(sessionId)
    if (status !== 'idle') return skip(sessionId, state, status, trigger)
    const { fromSessionId: sender } = owed
    const isHeldBack = !isWordOfUser(owed) && isStopped(sessionId)
    if (isHeldBack || !allowance.charge(sessionId, sender)) {
      setPaused(sessionId, new Date().toISOString())
      return pause(sessionId, state, 'backstop', trigger, limits.wakeWindowMs)
    }
    const throughId = db.maxUnreadInboxItemId(sessionId)
    if (throughId === undefined) {
      allowance.giveBack(sessionId, sender)
      return 'not-owed'
    }
    const onTurn = () => attemptSafely(sessionId, 'turn', 'inbox wake could not be sent in its turn')
    if (!turns.begin(sessionId, isWordOfUser(owed) ? 'action' : 'wake', onTurn)) {
      allowance.giveBack(sessionId, sender)
      record(sessionId, 'skipped', { status: 'in-line', trigger })
      return 'sending'
    }
    cancelRetry(state)
    logger.info('inbox wake sent', { sessionId, throughId, trigger, retell: throughId <= state.retoldThrough })
    record(sessionId, 'sent', { throughId, trigger })
    void send(sessionId, state, { throughId, sender })
    return 'sent'
  }

  function skip(sessionId: string, state: WakeState, status: InboxWakeStatus, trigger: WakeTrigger): WakeAttempt {
    record(sessionId, 'skipped', { status, trigger })
    if (status === 'busy') {
      logger.debug('inbox wake skipped', { sessionId, status, trigger })
      // The end of the turn tries again.
      if (state.isTurnRunning) cancelRetry(state)
      else arrangeRetry(sessionId, state)
      return 'busy'
    }
    cancelRetry(state)
    logger.info('inbox wake skipped', { sessionId, status, trigger })
    return status === 'dormant' ? 'dormant' : 'unreachable'
  }

  async function send(
    sessionId: string,
    state: WakeState,
    { throughId, sender }: Pick<WakePointer, 'throughId' | 'sender'>,
  ): Promise<void> {
    const startedAt = Date.now()
    const news = { isSettled: false, sawTurn: false, reconcileSkipped: false }
    const sending: SendingPointer = { phase: 'sending', throughId, sender, startedAt, ...news }
    state.pointer = sending
    let outcome: string
    try {
      outcome = await port.sendPointer(sessionId)
    } catch (err) {
      logger.warn('inbox wake failed', { sessionId, err })
      outcome = 'failed'
    }
    if (disposed || db.isClosed() || state.pointer !== sending) return
    state.pointer = undefined
    if (sending.isSettled) return

    if (outcome === 'released' && sending.sawTurn) noteTurnOf(sessionId, state, throughId)
    else if (outcome === 'released') {
      record(sessionId, 'released-awaiting-turn', { throughId })
      const deadline = startedAt + limits.turnGraceMs
      state.pointer = { phase: 'awaiting-turn', throughId, sender, deadline }
      runLater(sessionId, state, Math.max(0, deadline - Date.now()), () => expire(sessionId, state))
    } else if (outcome === 'dispatched') {
      record(sessionId, 'dispatched-no-receipt', { throughId })
      if (sending.reconcileSkipped)
        attemptSafely(sessionId, 'settled', 'inbox wake could not be reconciled after its send')
    } else {
      record(sessionId, 'not-taken', { outcome, throughId })
      turns.giveUp(sessionId)
      allowance.giveBack(sessionId, sender)
      arrangeRetry(sessionId, state)
    }
  }

  function attemptSafely(sessionId: string, trigger: WakeTrigger, message: string): void {
    try {
      attempt(sessionId, trigger)
    } catch (err) {
      logger.warn(message, { sessionId, err })
    }
  }

  /** Gives up a pointer that the agent's queue took, but from which no turn came. */
  function expire(sessionId: string, state: WakeState): void {
    if (state.pointer?.phase !== 'awaiting-turn') return
    const { throughId, sender } = state.pointer
    state.pointer = undefined
    record(sessionId, 'expired', { throughId })
    turns.giveUp(sessionId)
    allowance.giveBack(sessionId, sender)
    arrangeRetry(sessionId, state)
  }

  function noteTurnOf(sessionId: string, state: WakeState, throughId: number): void {
    told(sessionId, throughId, 'woken turn running')
    state.told = { throughId, running: true, toldAgain: false }
  }

  function told(sessionId: string, throughId: number, how: string): void {
    const state = stateOf(sessionId)
    db.advanceSessionInboxTold(sessionId, throughId)
    logger.info('inbox told', { sessionId, throughId, how })
    record(sessionId, 'told', { throughId, how })
    cancelRetry(state)
    state.retries = 0
    if (state.told && state.told.throughId <= throughId) state.told.toldAgain = true
    const { pointer } = state
    if (pointer?.phase === 'sending' && !pointer.isSettled) {
      pointer.isSettled = true
      state.told = { throughId, running: pointer.sawTurn, toldAgain: false }
    }
  }

  /** Ends the turn that a wake has begun. An agent that didn't look at its inbox in it is told once more. */
  function endToldTurn(sessionId: string, state: WakeState): void {
    if (!state.told?.running) return
    const { throughId, toldAgain } = state.told
    state.told = undefined
    const isUnread = db.listInboxItems(sessionId, { read: false }).some(({ id, wake }) => wake === 1 && id <= throughId)
    if (!isUnread || toldAgain || state.retoldThrough >= throughId) return
    record(sessionId, 'left-unread', { throughId })
    state.retoldThrough = throughId
    db.updateSessionMetadata(sessionId, { inboxToldThrough: null })
  }

  return {
    attempt,
    told,
    // Nobody has to be woken by what it said itself.
    wakeClass({ sessionId, fromSessionId, wake }) {
      if (!wake) return 0
      return fromSessionId === sessionId ? 2 : 1
    },
    arrived(item) {
      const { id: itemId, sessionId, wake } = item
      if (wake === 0) return 'not-woken'
      record(sessionId, 'arrived', { itemId, wake })
      const leftMs = isWordOfUser(item) ? 0 : pauseLeftMs(sessionId)
      if (leftMs > 0) return pause(sessionId, stateOf(sessionId), 'paused', 'arrival', leftMs)
      const status = port.status(sessionId)
      if (status !== 'idle' && status !== 'busy') {
        logger.debug('inbox wake skipped', { sessionId, status, trigger: 'arrival' })
        return status === 'dormant' ? 'dormant' : 'not-woken'
      }
      if (wake === 2) return 'suppressed'
      return arrivalOutcomes[attempt(sessionId, 'arrival')]
    },
    statusChanged(sessionId, status, unread) {
      const state = stateOf(sessionId)
      const { pointer } = state
      state.isTurnRunning = runningStates.has(status)
      if (pointer?.phase === 'sending') pointer.sawTurn = state.isTurnRunning
      if (state.isTurnRunning) {
        if (state.told) state.told.running = true
        if (pointer?.phase === 'awaiting-turn') {
          state.pointer = undefined
          noteTurnOf(sessionId, state, pointer.throughId)
        }
        return false
      }
      const isAtRest = restStates.has(status)
      const hasExpired = isOverdue(pointer) || (!isAtRest && pointer?.phase === 'awaiting-turn')
      if (hasExpired) expire(sessionId, state)
      endToldTurn(sessionId, state)
      if (!isAtRest) cancelRetry(state)
      const mayWake = isAtRest && unread > 0 && !hasExpired && pointer?.phase !== 'awaiting-turn'
      return mayWake && attempt(sessionId, 'rest') === 'sent'
    },
    allRead(sessionId) {
      const state = stateOf(sessionId)
      if (state.pointer?.phase === 'sending') state.pointer.isSettled = true
      else state.pointer = undefined
      cancelRetry(state)
    },
    rearm(sessionId) {
      stateOf(sessionId).retoldThrough = 0
      db.updateSessionMetadata(sessionId, { inboxToldThrough: null })
    },
    stopped(sessionId) {
      db.updateSessionMetadata(sessionId, { stoppedByUser: true })
    },
    written: endPause,
    resume(sessionId) {
      endPause(sessionId)
      attempt(sessionId, 'resumed')
    },
    forget(sessionId) {
      const state = states.get(sessionId)
      if (state) cancelRetry(state)
      states.delete(sessionId)
      allowance.reset(sessionId)
    },
    dispose() {
      disposed = true
      for (const state of states.values()) cancelRetry(state)
      states.clear()
    },
  }
}

const arrivalOutcomes: Record<WakeAttempt, ArrivalOutcome> = {
  sent: 'woken',
  sending: 'pointer-queued',
  busy: 'pointer-queued',
  paused: 'paused',
  dormant: 'dormant',
  'not-owed': 'not-woken',
  unreachable: 'not-woken',
}
