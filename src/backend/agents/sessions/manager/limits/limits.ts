/*
 * Assembles the functions of this folder into one service. Each call to createLimits builds one
 * room from the neighbours, fresh memory and a retry store, and binds the table of operations to
 * it, so that they share decisions, holds and retries through that room.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { noteAcceptedSend } from './accepted-send.ts'
import { continueSessionAs, resumeAccountMoves } from './account-moves.ts'
import { resumeDeferredMoves, retryDeferredAutomaticMove } from './automatic-moves.ts'
import { giveUpFollowUps } from './give-up.ts'
import { limitDecisionOf, holdsStateChange } from './limit-decisions.ts'
import { decideAfterLimitCutoff, continuesAfterLimit } from './limit-policy.ts'
import { createLimitsMemory, type LimitsNeighbours, type LimitsRoom } from './limits-room.ts'
import { readAccountPlanUsage } from './plan-usage.ts'
import { createQuotaHoldPort } from './quota-hold-port.ts'
import {
  continueSessionAfterReset,
  cancelContinueAfterReset,
  deliverContinuationsAfterReset,
  limitWaitingOf,
} from './reset-waits.ts'
import { createTerminalTurnReports } from './terminal-turns.ts'
import {
  turnRetryOf,
  endedTurnRetryOf,
  noteTurnFailed,
  noteFailureLeft,
  retryTurnNow,
  keepRetryingTurn,
  stopTurnRetry,
  endRetriesOfLastRun,
} from './turn-retries.ts'
import { createTurnRetryStore } from './turn-retry-store.ts'

/**
 * The type of the service is derived from this table, so a function added here becomes callable
 * from outside. endRetriesOfLastRun stays out, as it belongs to the start alone.
 */
const operations = {
  noteAcceptedSend,
  continueSessionAs,
  resumeAccountMoves,
  resumeDeferredMoves,
  retryDeferredAutomaticMove,
  giveUpFollowUps,
  limitDecisionOf,
  holdsStateChange,
  continuesAfterLimit,
  decideAfterLimitCutoff,
  readAccountPlanUsage,
  createQuotaHoldPort,
  continueSessionAfterReset,
  cancelContinueAfterReset,
  deliverContinuationsAfterReset,
  limitWaitingOf,
  createTerminalTurnReports,
  turnRetryOf,
  endedTurnRetryOf,
  noteTurnFailed,
  noteFailureLeft,
  retryTurnNow,
  keepRetryingTurn,
  stopTurnRetry,
}

/** What becomes of a turn that failed or met a usage limit: retries, waits for the reset, and moves to other accounts. */
export type Limits = RoomService<typeof operations>

export function createLimits(neighbours: LimitsNeighbours): Limits {
  // The memory starts empty with each room. A second room would not see the decisions and waits
  // noted in the first.
  const room: LimitsRoom = {
    ...neighbours,
    memory: createLimitsMemory(neighbours.states),
    turnRetryStore: createTurnRetryStore(neighbours),
  }
  // Needs the finished room with its retry store, and runs before the service is handed out, so no
  // caller can begin a retry ahead of it.
  endRetriesOfLastRun(room)
  return bindRoom(room, operations)
}
