import { recordOf, type JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'

/** The refusals of session requests that pages tell apart, with their error codes. */
const codes = {
  agentBlockedByOrg: ['agent_blocked_by_org'],
  modeBlockedByOrg: ['agent_mode_blocked_by_org'],
  accountLocked: ['account_locked'],
  accountRemoving: ['account_removing'],
  attachmentMissing: ['attachment_missing'],
  busy: ['session_busy'],
  stillRunning: ['session_still_running'],
  gone: ['session_not_found'],
  switchUnavailable: ['strategy_switch_unavailable'],
  accountNotEligible: ['account_move_refused'],
  restoreRefused: ['session_restore_refused'],
  /**
   * Refusals that no message is shown for: the person has closed the session themselves, or has asked for something
   * newer.
   */
  quiet: ['session_closed'],
  /** Mistakes of the page, whose messages are written for developers. */
  technical: ['invalid_request', 'method_not_found', 'owner_only', 'unauthenticated'],
} as const

export type FailureKind = keyof typeof codes

export const isFailure = (error: unknown, kind: FailureKind): error is CodedError =>
  error instanceof CodedError && (codes[kind] as readonly string[]).includes(error.code)

/** The data that a refusal of this kind carries; undefined for any other error. */
export const failureData = (error: unknown, kind: FailureKind): JsonRecord | undefined =>
  isFailure(error, kind) ? recordOf(error.data) : undefined

/** Whether an error needs no message. */
export const isQuiet = (error: unknown): boolean =>
  isFailure(error, 'quiet') || (error instanceof Error && error.name === 'AbortError')

/** Whether the error's message is written for the person, and can be shown as it is. */
export const isWordedForPeople = (error: unknown): error is CodedError =>
  error instanceof CodedError && !isFailure(error, 'technical')
