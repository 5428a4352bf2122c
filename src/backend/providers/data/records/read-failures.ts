import { recordOf } from '#common/json/read.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { failureKindOf } from '#common/providers/coverage/read-failures.ts'
import { providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { rateLimitEndOf } from './warnings.ts'

export function readFailure(providerId: ProviderId, warnings: ProviderWarning[]): CodedError {
  const message = `${providerNames[providerId]} could not be read. ${warnings[0]?.message ?? 'Try again.'}`
  return new CodedError('provider_read_failed', message, {
    kind: 'unavailable',
    data: { providerId, failure: failureKindOf(warnings) ?? 'other', warnings },
  })
}

/**
 * How long a host wants to be left alone, when it refused a read because of its rate limit; 0 when it doesn't say,
 * undefined for other failures.
 */
export function rateLimitWaitOf(err: unknown): number | undefined {
  const data = err instanceof CodedError ? recordOf(err.data) : undefined
  if (data?.failure !== 'rate-limit') return undefined
  const ends = (data.warnings as ProviderWarning[]).map((warning) => rateLimitEndOf(warning) ?? 0)
  return Math.max(0, Math.max(...ends) - Date.now())
}

/** The provider that an error from `readFailure` names. */
export const failedProviderOf = (err: unknown): unknown =>
  err instanceof CodedError ? recordOf(err.data)?.providerId : undefined
