import type { RetryKind } from '#common/agents/retry-notice.ts'
import type { SessionError } from '#common/session/record.ts'
import type { MessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'

/** The kind of failure that is retried; `other` for an unknown one. */
export type FailureFamily = RetryKind | 'other'

const texts: Record<FailureFamily, { sentence: MessageKey; reason: MessageKey; cause: MessageKey }> = {
  rate_limited: {
    sentence: 'agent.error.rateLimited',
    reason: 'session.turnRetry.reason.rateLimited',
    cause: 'session.turnRetry.cause.rateLimited',
  },
  quota_exhausted: {
    sentence: 'agent.error.quotaExhausted',
    reason: 'session.turnRetry.reason.quotaExhausted',
    cause: 'session.turnRetry.cause.quotaExhausted',
  },
  overloaded: {
    sentence: 'agent.error.overloaded',
    reason: 'session.turnRetry.reason.overloaded',
    cause: 'session.turnRetry.cause.overloaded',
  },
  server_error: {
    sentence: 'agent.error.serverError',
    reason: 'session.turnRetry.reason.serverError',
    cause: 'session.turnRetry.cause.serverError',
  },
  other: {
    sentence: 'agent.error.programError',
    reason: 'session.turnRetry.reason.other',
    cause: 'session.turnRetry.cause.other',
  },
}

export const failureFamilyOf = (kind: unknown): FailureFamily =>
  typeof kind === 'string' && Object.hasOwn(texts, kind) ? (kind as FailureFamily) : 'other'

/** The kind of a failure. The session's own error counts first, because it is newer than the planned retry. */
export function turnRetryFailureFamily(kind: string | undefined, lastError: SessionError | undefined): FailureFamily {
  const family = failureFamilyOf(lastError?.code)
  return family === 'other' ? failureFamilyOf(kind) : family
}

/** Whether a turn with this error may succeed when it is sent again. */
export const isRetryableFailure = (error: SessionError | undefined): boolean => {
  const family = failureFamilyOf(error?.code)
  return family !== 'other' && family !== 'quota_exhausted'
}

/**
 * The text for a failure: a whole sentence that also says what to do, a few words with the agent's name, or the part
 * after "because of".
 */
export function failureText(
  t: Translator,
  family: FailureFamily,
  form: 'sentence' | 'reason' | 'cause',
  name: string,
): string {
  return t(texts[family][form], { name })
}
