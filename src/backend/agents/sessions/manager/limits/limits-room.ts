import { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { LimitOutcome } from '#common/session/record.ts'
import type { Delivery } from '../delivery/delivery.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { Prompts } from '../prompts/prompts.ts'
import type { Reconnecting } from '../reconnect/reconnecting.ts'
import type { Records } from '../records/records.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { Stream } from '../stream/stream.ts'
import type { DeferredMove } from './automatic-moves.ts'
import type { TurnRetrySeries } from './turn-retries.ts'
import type { TurnRetryStore } from './turn-retry-store.ts'

export const limitsGround = [
  'accounts',
  'db',
  'inbox',
  'launching',
  'live',
  'logger',
  'operations',
  'placeTrust',
  'states',
  'terminals',
  'times',
  'track',
  'unseen',
] as const

export interface LimitsNeighbours extends GroundPart<typeof limitsGround> {
  records: Pick<Records, 'broadcastSession'>
  stream: Pick<Stream, 'forgetLastState' | 'publishSession' | 'recordUpdates' | 'reportHeldEnd' | 'routeState'>
  prompts: Pick<Prompts, 'dropQueuedPrompts'>
  reconnecting: Pick<Reconnecting, 'endAgent' | 'reconnectNow' | 'requestReconnect'>
  delivery: Pick<Delivery, 'inboxWakeStatus' | 'sendPrompt'>
}

export const createLimitsMemory = (states: SessionStates) => ({
  /** The retries of a failed turn, until one of them ends well. */
  turnRetries: states.field<TurnRetrySeries>('turnRetries'),
  /** What becomes of the work that a usage limit cut off. */
  limitDecisions: states.field<LimitOutcome>('limitDecisions'),
  /** The `limitAt` of the cut-off after which the session declined to continue by itself. */
  declinedLimits: states.field<number>('declinedLimits'),
  /** The session's state is not reported to its starter until the limit decision is made. */
  heldLimitStates: states.flag('heldLimitStates'),
  /** The session goes over to another account once its background work has ended. */
  deferredMoves: states.field<DeferredMove>('deferredMoves'),
  /** The continuation after a reset is on its way. */
  resetDeliveries: states.field<Promise<boolean>>('resetDeliveries'),
  /** Until when, in milliseconds, an agent that could not report its plan usage is left alone. */
  usageBackOffs: new WeakMap<AcpAgentSession, number>(),
})

/** What the functions of this folder work with, and only they. */
export interface LimitsRoom extends LimitsNeighbours {
  memory: ReturnType<typeof createLimitsMemory>
  turnRetryStore: TurnRetryStore
}
