import { recordOf, type JsonRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'

/** What pages can tell apart among the refusals of session requests, by the code that they travel with. */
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
  /** The person has closed the session themselves, or something newer has taken the place of what they asked for. */
  quiet: ['session_closed'],
  /** They tell of a mistake in the page, in words for its developers. */
  technical: ['invalid_request', 'method_not_found', 'owner_only', 'unauthenticated'],
} as const

export type FailureKind = keyof typeof codes

export const isFailure = (error: unknown, kind: FailureKind): error is CodedError =>
  error instanceof CodedError && (codes[kind] as readonly string[]).includes(error.code)

/** What a refusal of this kind tells beside its message; nothing for any other error. */
export const failureData = (error: unknown, kind: FailureKind): JsonRecord | undefined =>
  isFailure(error, kind) ? recordOf(error.data) : undefined

/** Nobody has to be told. */
export const isQuiet = (error: unknown): boolean =>
  isFailure(error, 'quiet') || (error instanceof Error && error.name === 'AbortError')

/** The back end has worded its refusal for the person. */
export const isWordedForPeople = (error: unknown): error is CodedError =>
  error instanceof CodedError && !isFailure(error, 'technical')
