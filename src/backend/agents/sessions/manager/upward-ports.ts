import { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { FailedTurn } from '#backend/agents/sessions/chat/session-callbacks.ts'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { PendingTurnRetry, EndedTurnRetry, LimitOutcome, SessionRecord } from '#common/session/record.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { SessionState } from '#common/session/state.ts'
import type { OutgoingPrompt } from './prompts/outgoing-prompt.ts'
import type { HeldLimitContinues } from './records/listing.ts'

/**
 * Calls that lead from a room to one that is built after it. All other calls go only to rooms that were built before.
 */

/** How the other rooms report to `limits`, and ask what it has decided. */
export interface LimitsPort {
  turnRetryOf: (id: string) => PendingTurnRetry | undefined
  endedTurnRetryOf: (id: string) => EndedTurnRetry | undefined
  limitDecisionOf: (id: string) => LimitOutcome | undefined
  limitWaitingOf: (
    record: SessionRecord,
    row: SessionMetadata | undefined,
    held: () => HeldLimitContinues,
  ) => SessionRecord['limitWaiting']
  holdsStateChange: (id: string, state: SessionState) => boolean
  noteAcceptedSend: (id: string, prompt: OutgoingPrompt) => void
  noteTurnFailed: (session: AcpAgentSession, failure: FailedTurn) => void
  noteFailureLeft: (id: string) => void
  continuesAfterLimit: () => boolean
  decideAfterLimitCutoff: (
    session: AcpAgentSession,
    cutoff: LimitCutoff,
    options: { continueDeclined: boolean },
  ) => void
  retryDeferredAutomaticMove: (id: string) => void
}

/** Sends the first prompt of a terminal session like every other one, through `delivery`. */
export interface FirstTurnPort {
  holdFirstTerminalTurn: (started: StartSessionResult, prompt: OutgoingPrompt) => Promise<StartSessionResult>
}
