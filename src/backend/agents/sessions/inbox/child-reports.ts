import type { SessionState } from '#common/session/state.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { InboxRelay } from '#backend/storage/tables/session-facts.ts'
import type { InboxItem } from '#backend/storage/tables/inbox-items.ts'
import type { InboxLimits } from './inbox-limits.ts'
import type { InboxPayload } from './payloads.ts'

/**
 * Reports the state of child sessions to their starters. A child that has reported by itself, or that the user works
 * with, wakes nobody by coming to rest.
 */
export interface ChildReports {
  stateChanged(childId: string, state: SessionState, options: { hasFailed: boolean; refreshOnly: boolean }): void
  /** Notes that a session has written to another one. */
  noteItem(item: InboxItem, payload: InboxPayload): void
  /** Notes that the starter gave the child something new to do, so that the child's last report is not about that. */
  starterSent(starterId: string, childId: string): void
  /** Has the child's next rest listed in the starter's inbox without waking the starter. */
  muteRest(starterId: string, childId: string): void
  /** The session that is told of the child; undefined while the child works on a prompt of the user. */
  starterToTell(childId: string): string | undefined
  /** Notes that the user has typed a prompt into the session. */
  notePersonTurn(sessionId: string): void
}

interface StateItem {
  recipientSessionId: string
  fromSessionId: string
  fromTaskId: string | null
  payload: InboxPayload
  wake: boolean
}

export interface ChildReportsOptions {
  db: Pick<
    AppDatabase,
    'getSessionMetadata' | 'getSessionStarter' | 'listApprovals' | 'sessionRelationships' | 'updateSessionMetadata'
  >
  logger: ScopedLogger
  limits: Pick<InboxLimits, 'personTurnMs'>
  append: (item: StateItem) => void
}

type ChildState = 'starting' | 'running' | 'waiting' | 'idle' | 'failed' | 'stopped'

const childStates: Record<SessionState, ChildState> = {
  spawning: 'starting',
  initialized: 'starting',
  running: 'running',
  waiting: 'waiting',
  idle: 'idle',
  unread: 'idle',
  errored: 'failed',
  disconnected: 'stopped',
  terminated: 'stopped',
}

/** The states that a starter is told. When a child waits, the user is asked, and not the starter. */
const reportedStates = new Set<ChildState>(['idle', 'failed', 'stopped'])

export function createChildReports({ db, logger, limits, append }: ChildReportsOptions): ChildReports {
  /**
   * The starters that were woken because a child still waits for helpers of its own, by the child: once is enough until
   * its end.
   */
  const wokenForWait = new Map<string, string>()

  const relayOf = (id: string): InboxRelay => db.getSessionMetadata(id)?.inboxRelay ?? {}
  const updateRelay = (id: string, changes: Partial<InboxRelay>) =>
    void db.updateSessionMetadata(id, { inboxRelay: { ...relayOf(id), ...changes } })

  const awaitsApproval = (requesterSessionId: string) =>
    (['pending', 'running'] as const).some((status) => db.listApprovals({ status, requesterSessionId }).length > 0)

  /** Whether a session is at work, or yet to start. */
  function isAtWork(id: string): boolean {
    const state = relayOf(id).seen?.state as ChildState | undefined
    return state === undefined || !reportedStates.has(state) || (state === 'idle' && goesOn(id))
  }

  /**
   * Whether the session will go on by itself: once the user has answered, or once a session that it started is done.
   */
  const goesOn = (id: string): boolean =>
    awaitsApproval(id) ||
    db.sessionRelationships.listFor(id).some(({ record, otherId }) => record.creatorId === id && isAtWork(otherId))

  /** Whether a turn has just ended that the user began. */
  function endsPersonTurn(id: string, state: ChildState): boolean {
    const { personTurn } = relayOf(id)
    if (!personTurn) return false
    const { at, running } = personTurn
    const isExpired = !running && Date.now() - at > limits.personTurnMs
    const isUnderWay = state === 'starting' || state === 'running' || state === 'waiting'
    if (isExpired || (running && !isUnderWay)) updateRelay(id, { personTurn: undefined })
    else if (isUnderWay && !running) updateRelay(id, { personTurn: { at, running: true } })
    return running && !isUnderWay
  }

  function report(childId: string, seen: { state: ChildState; unread: boolean }, before: string, wakes: boolean): void {
    const starterId = db.getSessionStarter(childId)?.sessionId
    if (!starterId) return
    const { report: last, bareIdleTo } = relayOf(childId)
    const ownReport = last?.to === starterId ? last : undefined
    const isIdle = seen.state === 'idle'
    const hasReported = ownReport?.newest === true && ownReport.status !== 'progress'
    const isCovered = isIdle && (hasReported || (before === 'idle' && ownReport?.idleHeld === true))
    const isBareIdle = isIdle && !isCovered
    const waits = isBareIdle && goesOn(childId)
    const isRepeat = isBareIdle && (bareIdleTo === starterId || (waits && wokenForWait.get(childId) === starterId))
    append({
      recipientSessionId: starterId,
      fromSessionId: childId,
      fromTaskId: db.getSessionMetadata(childId)?.taskId ?? null,
      payload: { kind: 'state', state: seen.state, ...(seen.unread && { unread: true }) },
      wake: wakes && !isCovered && !isRepeat,
    })
    // The starter waits for the end of its work.
    if (waits) wokenForWait.set(childId, starterId)
    else wokenForWait.delete(childId)
    if (isBareIdle && !waits) updateRelay(childId, { bareIdleTo: starterId })
    const { report: current } = relayOf(childId)
    if (isIdle && current && (current.idleHeld ?? false) !== isCovered) {
      updateRelay(childId, { report: { ...current, idleHeld: isCovered } })
    }
  }

  return {
    stateChanged(childId, sessionState, { hasFailed, refreshOnly }) {
      const row = db.getSessionMetadata(childId)
      if (!row) return
      const state = hasFailed && childStates[sessionState] === 'idle' ? 'failed' : childStates[sessionState]
      const seen = { state, unread: sessionState === 'unread' }
      const followsPersonTurn = endsPersonTurn(childId, state)
      const before = row.inboxRelay?.seen
      if (state === 'starting' && before?.state !== 'stopped') return
      const isSame = before?.state === state
      if (!isSame || before.unread !== seen.unread) updateRelay(childId, { seen })
      const isNews = before && (!isSame || (seen.unread && !before.unread))
      if (!isNews || refreshOnly || !reportedStates.has(state)) return
      try {
        report(childId, seen, before.state, !followsPersonTurn)
      } catch (err) {
        logger.warn('the starter of a session could not be told of its state', { sessionId: childId, err })
      }
    },
    noteItem({ sessionId: to, fromSessionId: from }, payload) {
      const { report: last, bareIdleTo } = from === null ? {} : relayOf(from)
      if (from === null) return
      if (payload.kind === 'report') {
        const { status, blockedOn } = payload
        updateRelay(from, { report: { to, status, newest: true, ...(blockedOn && { blockedOn }) } })
      } else if (last?.to === to && last.newest) {
        updateRelay(from, { report: { ...last, newest: false } })
      }
      if (bareIdleTo === to) updateRelay(from, { bareIdleTo: undefined })
    },
    starterSent(starterId, childId) {
      const { report: last, bareIdleTo } = relayOf(childId)
      if (last?.to === starterId && (last.newest || last.idleHeld)) {
        updateRelay(childId, { report: { ...last, newest: false, idleHeld: false } })
      }
      if (bareIdleTo === starterId) updateRelay(childId, { bareIdleTo: undefined })
    },
    muteRest: (starterId, childId) => updateRelay(childId, { bareIdleTo: starterId }),
    starterToTell(childId) {
      const { personTurn } = relayOf(childId)
      const isPersonTurn = personTurn && (personTurn.running || Date.now() - personTurn.at <= limits.personTurnMs)
      return isPersonTurn ? undefined : db.getSessionStarter(childId)?.sessionId
    },
    notePersonTurn(sessionId) {
      if (db.getSessionStarter(sessionId)) updateRelay(sessionId, { personTurn: { at: Date.now(), running: false } })
    },
  }
}
