import { CodedError } from '#common/server/coded-error.ts'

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
