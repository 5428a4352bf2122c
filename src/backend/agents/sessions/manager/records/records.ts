/*
 * Puts the functions of this folder together into one service. They share a single room: what the
 * neighbours provide, a memory for errors, offers and marks, and a projection that completes
 * records. The projection gets no room, only lookups that close over the same neighbours and
 * memory, and it asks them anew for each record.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { broadcastSession } from './broadcast-state.ts'
import {
  rememberLaunchFailure,
  forgetLaunchFailure,
  launchFailureOf,
  dropLaunchFailure,
  dropSignInFailures,
  setAuthRecovered,
} from './launch-failure.ts'
import { liveSessionRecord } from './live-record.ts'
import { markSessionRead, markSessionUnread } from './read-marks.ts'
import { createRecordsMemory, type RecordsNeighbours, type RecordsRoom } from './records-room.ts'
import { createSessionProjection, type SessionProjectionLookups } from './session-projection.ts'
import {
  listSessions,
  listOpenSessions,
  listTaskSessions,
  countBusySessions,
  hasBusySessions,
  getSessionCommands,
  findSessionRecord,
} from './session-records.ts'
import { storedSessionRecord, noteUsage } from './stored-record.ts'
import { settleUiOffer } from './ui-offers.ts'

/**
 * The functions offered to the outside. Each takes the room first, which is what lets them all be
 * bound to one.
 */
const operations = {
  broadcastSession,
  rememberLaunchFailure,
  forgetLaunchFailure,
  launchFailureOf,
  dropLaunchFailure,
  dropSignInFailures,
  setAuthRecovered,
  liveSessionRecord,
  markSessionRead,
  markSessionUnread,
  listSessions,
  listOpenSessions,
  listTaskSessions,
  countBusySessions,
  hasBusySessions,
  getSessionCommands,
  findSessionRecord,
  storedSessionRecord,
  noteUsage,
  settleUiOffer,
}

/** What pages see of sessions, live or stored: their records, their errors and their read marks. */
export type Records = RoomService<typeof operations>

export function createRecords(neighbours: RecordsNeighbours): Records {
  // One memory serves both the operations and the lookups. With two, a mark set by
  // `setAuthRecovered` would never show in a record.
  const memory = createRecordsMemory(neighbours.states)
  const room: RecordsRoom = {
    ...neighbours,
    memory,
    projection: createSessionProjection(lookupsOf(neighbours, memory)),
  }
  return bindRoom(room, operations)
}

function lookupsOf(neighbours: RecordsNeighbours, memory: RecordsRoom['memory']): SessionProjectionLookups {
  const {
    awaitingApprovalOf,
    inbox,
    launching,
    limits,
    live,
    operations: underWay,
    touchedWorktrees,
    unseen,
  } = neighbours
  return {
    uiOffer: (id) => memory.uiOffers.get(id),
    authRecovered: (id) => memory.authRecovered.has(id),
    // A turn that waits comes first and is the only obstacle told. Only without one do those of an
    // admission under way count.
    launchObstacles(id) {
      const reason = inbox.turns.waitsFor(id)
      return reason ? [{ fact: 'turn', reason, isUnderWay: true }] : underWay.extra(id, 'admission')?.obstacles
    },
    // The two marks are independent, so a record can carry both. One that doesn't apply is left
    // out, not set to false.
    stampWindDown: (record) => ({
      ...record,
      ...(underWay.has(record.id, 'stop') && { stopping: true }),
      ...(underWay.has(record.id, 'archive') && { archiving: true }),
    }),
    turnRetry: limits.turnRetryOf,
    turnRetryEnded: limits.endedTurnRetryOf,
    unseen: (id) => unseen.has(id),
    liveTouchedWorktrees: (id) => touchedWorktrees.of(id),
    inbox,
    getAdapterMap: launching.getAdapterMap,
    approvals: { awaitingApprovalOf },
    // One held prompt is enough. A session without a chat object, such as one in a terminal,
    // counts as not held.
    limitHeld: ({ id }) => live.acp.get(id)?.pendingPrompts.some(({ quotaHold }) => quotaHold) ?? false,
    limitWaiting: limits.limitWaitingOf,
    // A decision known to `limits` goes before the outcome stored in the row.
    limitOutcome: (id, row) => limits.limitDecisionOf(id) ?? row?.limitOutcome,
  }
}
