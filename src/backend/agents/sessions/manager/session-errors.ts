import { CodedError } from '#common/server/coded-error.ts'
import { strategySwitchMessage, type StrategySwitchRefusal } from '#backend/agents/sessions/messages/strategy-switch.ts'

/** The session was closed, or another object has taken it over. */
export class SessionClosedError extends CodedError {
  override name = 'SessionClosedError'

  constructor(message = 'Session closed') {
    super('session_closed', message, { kind: 'conflict' })
  }
}

export class SessionNotFoundError extends CodedError {
  override name = 'SessionNotFoundError'

  constructor(sessionId: string) {
    super('session_not_found', `No session: ${sessionId}`, { kind: 'not-found' })
  }
}

/** Nobody has answered the question as far as is known, and the agent has gone on without an answer. */
export class QuestionGoneError extends CodedError {
  override name = 'QuestionGoneError'

  constructor(agentName: string) {
    super('question_gone', `${agentName} no longer waits for this answer.`, { kind: 'conflict' })
  }
}

/** The conversation is run by an agent program outside of Orvane. The message says what to do there. */
export class ExternalSessionError extends CodedError {
  override name = 'ExternalSessionError'

  constructor(message: string) {
    super('external_session', message, { kind: 'conflict' })
  }
}

export type TerminalRejection =
  | 'resume_required'
  | 'staged_prompt_waiting'
  | 'interrupt_blocked'
  | 'activity_unconfirmed'

/** A terminal session took nothing of what was sent to it. */
export class TerminalPromptRejectedError extends CodedError {
  override name = 'TerminalPromptRejectedError'

  constructor(code: TerminalRejection, message: string) {
    super(code, message, { kind: 'conflict' })
  }
}

export class PromptNotSentError extends CodedError {
  override name = 'PromptNotSentError'
  readonly reason: string

  constructor(reason: string, message: string) {
    super('prompt_not_sent', message, { kind: 'conflict', data: { reason } })
    this.reason = reason
  }
}

export type RewindRefusal = 'REWIND_UNSUPPORTED' | 'REWIND_BUSY' | 'REWIND_NOT_RUNNING' | 'REWIND_ATTACHMENT_GONE'

export class SessionRewindError extends CodedError {
  override name = 'SessionRewindError'

  constructor(code: RewindRefusal, message: string) {
    super(code, message, { kind: 'conflict' })
  }
}

export class ShuttingDownError extends CodedError {
  override name = 'ShuttingDownError'

  constructor() {
    super('shutting_down', 'Backend is shutting down', { kind: 'unavailable' })
  }
}

/**
 * The session is at work, and whoever asked did not say that this may be cut off. `input`: only the person is at work,
 * who has written something into its terminal.
 */
export class SessionBusyError extends CodedError {
  override name = 'SessionBusyError'

  constructor(work: 'turn' | 'input' = 'turn') {
    const message = work === 'input' ? 'Its terminal holds words that were not sent.' : 'The agent is still working.'
    super('session_busy', message, { kind: 'conflict', data: { work } })
  }
}

export class SessionStillRunningError extends CodedError {
  override name = 'SessionStillRunningError'

  constructor() {
    const code = 'session_still_running'
    const message = `${code}: The agent is still running. Stop it before choosing how it resumes.`
    super(code, message, { kind: 'conflict' })
  }
}

export class StrategySwitchUnavailableError extends CodedError {
  override name = 'StrategySwitchUnavailableError'

  /** `stopped`: the session was stopped for the switch. */
  constructor(refusal: StrategySwitchRefusal & { stopped?: boolean }) {
    super('strategy_switch_unavailable', strategySwitchMessage(refusal), { kind: 'conflict', data: { ...refusal } })
  }
}

export class AccountMoveRefusedError extends CodedError {
  override name = 'AccountMoveRefusedError'

  constructor() {
    const code = 'account_move_refused'
    super(code, `${code}: This account can't take this conversation.`, { kind: 'conflict' })
  }
}

/** The request would restart the session, and something else is doing so already. */
export class SessionRestartingError extends CodedError {
  override name = 'SessionRestartingError'

  constructor() {
    super('session_restarting', 'The session is restarting. Try again in a moment.', { kind: 'conflict' })
  }
}

export class SessionDormantOrbiterError extends CodedError {
  override name = 'SessionDormantOrbiterError'

  constructor() {
    super('session_agent_detached', 'The session’s agent still runs on its own. Resume the session first.', {
      kind: 'conflict',
    })
  }
}

export class SessionArtifactsLockedError extends CodedError {
  override name = 'SessionArtifactsLockedError'

  constructor() {
    super('session_artifacts_locked', 'Artifacts stay on once a conversation has begun with them.', {
      kind: 'conflict',
    })
  }
}
