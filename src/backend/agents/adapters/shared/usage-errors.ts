import type { UsageError, UsageErrorCode } from '#common/agents/usage.ts'
import { finiteNumberOf } from '#common/json/read.ts'

/** What `fetchUsage` answers when it has no reading. */
export const failedUsage = (adapterId: string, fetchedAt: number, failure: UsageFailure) => ({
  snapshot: null,
  error: { ...failure, adapterId, fetchedAt },
})

export type UsageFailure = Pick<UsageError, 'code' | 'message' | 'retryAfterMs'>

const codes: Record<number, UsageErrorCode> = { 401: 'unauthenticated', 403: 'endpoint-refused', 429: 'rate-limited' }

/** Of an answer that is no success. */
export function usageFailureOf({ status, headers }: Response, message: string, now: number): UsageFailure {
  const after = headers.get('retry-after') ?? ''
  const retryAfterMs = finiteNumberOf(/^\d+$/.test(after) ? Number(after) * 1000 : Math.max(0, Date.parse(after) - now))
  const code = codes[status] ?? (status >= 500 ? 'network' : 'unknown')
  return { code, message, ...(retryAfterMs !== undefined && { retryAfterMs }) }
}

/** A token goes only where nobody on the way can read it. */
export const mayCarryToken = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && ['localhost', '127.0.0.1', '[::1]'].includes(hostname))

/** Seconds, milliseconds or a date, as milliseconds. */
export function absoluteTimeOf(value: unknown): number | undefined {
  if (typeof value === 'string') return finiteNumberOf(Date.parse(value))
  const time = finiteNumberOf(value)
  return time === undefined || time > 1e11 ? time : time * 1000
}
