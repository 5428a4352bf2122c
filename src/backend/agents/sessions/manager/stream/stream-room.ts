import { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { SessionLivenessWatchdog } from '#backend/agents/sessions/chat/watchdog/liveness-watchdog.ts'
import type { SessionState } from '#common/session/state.ts'
import type { GroundPart } from '../manager-ground.ts'
import type { Records } from '../records/records.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { LimitsPort } from '../upward-ports.ts'

export const streamGround = [
  'background',
  'db',
  'events',
  'feeds',
  'inbox',
  'insights',
  'live',
  'logger',
  'observeArtifact',
  'observeUpdate',
  'observed',
  'operations',
  'search',
  'states',
  'storedLogs',
  'taskContext',
  'terminals',
  'touchedWorktrees',
  'unseen',
] as const

export interface StreamNeighbours extends GroundPart<typeof streamGround> {
  records: Pick<Records, 'broadcastSession' | 'noteUsage' | 'setAuthRecovered'>
  limits: Pick<LimitsPort, 'holdsStateChange' | 'noteFailureLeft' | 'retryDeferredAutomaticMove' | 'turnRetryOf'>
}

export const createStreamMemory = (states: SessionStates) => ({
  lastStates: states.field<SessionState>('lastStates'),
  /** The end of the session's agent was held back, since another one was to follow. */
  heldEnds: states.flag('heldEnds'),
  /** The session came to rest, and that was held back, because agents that it left at work go on. */
  heldRests: states.flag('heldRests'),
  /** The row already says that the session has messages. */
  begun: states.flag('begun'),
  /** Sessions that are stored and announced at the end of the current step. */
  unpublished: new Set<string>(),
  sessionWatches: new WeakMap<AcpAgentSession, Set<() => void>>(),
})

/** What the functions of this folder work with, and only they. */
export interface StreamRoom extends StreamNeighbours {
  memory: ReturnType<typeof createStreamMemory>
  watchdog: SessionLivenessWatchdog
}
