import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { decideAfterLimitCutoff } from './limit-policy.ts'
import type { LimitsRoom } from './limits-room.ts'
import { noteTerminalLimitTurn, type TerminalLimitTurn } from './reset-waits.ts'
import { isPassingFailure, noteFailureLeft, noteTurnFailed } from './turn-retries.ts'

/** How agents in terminals report the turns that did not end well. */
export interface TerminalTurnReports {
  onTurnFailed(session: TerminalAgentSession, isRetryable: boolean): void
  onLeftTurnFailure(session: TerminalAgentSession): void
  onLimitTurn(session: TerminalAgentSession, turn: TerminalLimitTurn): void
}

export function createTerminalTurnReports(room: LimitsRoom): TerminalTurnReports {
  return {
    onTurnFailed(session, isRetryable) {
      const { code, message = '' } = session.turnFailure ?? {}
      // What the program says may not tell that the cause passes, and the service knows more.
      const family = isRetryable && !isPassingFailure(code) ? 'server_error' : code
      const error = { code: isRetryable ? family : 'program_error', message }
      noteTurnFailed(room, session, { error, resting: true })
    },
    onLeftTurnFailure: ({ id }) => noteFailureLeft(room, id),
    onLimitTurn(session, turn) {
      const cutoff = noteTerminalLimitTurn(room, session, turn)
      if (cutoff) decideAfterLimitCutoff(room, session, cutoff, { continueDeclined: false })
    },
  }
}
