import type { UsageError, UsageErrorCode } from '#common/agents/usage.ts'
import { finiteNumberOf } from '#common/json/read.ts'

/** The answer of a `fetchUsage` that has no reading. */
export const failedUsage = (adapterId: string, fetchedAt: number, failure: UsageFailure) => ({
  snapshot: null,
  error: { ...failure, adapterId, fetchedAt },
})

export type UsageFailure = Pick<UsageError, 'code' | 'message' | 'retryAfterMs'>

const codes: Record<number, UsageErrorCode> = { 401: 'unauthenticated', 403: 'endpoint-refused', 429: 'rate-limited' }

/** The failure that an unsuccessful answer stands for. */
export function usageFailureOf({ status, headers }: Response, message: string, now: number): UsageFailure {
  const after = headers.get('retry-after') ?? ''
  const retryAfterMs = finiteNumberOf(/^\d+$/.test(after) ? Number(after) * 1000 : Math.max(0, Date.parse(after) - now))
  const code = codes[status] ?? (status >= 500 ? 'network' : 'unknown')
  return { code, message, ...(retryAfterMs !== undefined && { retryAfterMs }) }
}

/** Whether a token may be sent to an address: only where nobody on the way can read it. */
export const mayCarryToken = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(hostname))

/** Milliseconds of a time that is given in seconds, in milliseconds or as a date. */
export function absoluteTimeOf(value: unknown): number | undefined {
  if (typeof value === 'string') return finiteNumberOf(Date.parse(value))
  const time = finiteNumberOf(value)
  return time === undefined || time > 1e11 ? time : time * 1000
}
