/*
 * Wraps a fetch so that a recorder learns the signature, duration, status and rate limit of a
 * request, while the caller gets the same response or rejection as without it. The measuring
 * happens after the inner fetch settles: headers are parsed into numbers, the host's reset time is
 * moved to our clock, and the recorder is told of the answer before the request is recorded.
 * Without a recorder, the fetch is handed back unwrapped.
 */
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { readClockLead } from '#backend/providers/clients/core/host-clock.ts'
import { hostLabel, requestSignature } from './request-signature.ts'

export interface RateLimitObservation {
  host: string
  resource: string
  used: number
  /** When the limit ends, in seconds since the epoch by our clock. */
  resetAt: number
  remaining?: number
  limit?: number
}

export interface RequestRecorder {
  record(
    signature: string,
    durationMs: number,
    status: number | 'error',
    contentLength?: number,
    rateLimit?: RateLimitObservation,
  ): void
  /**
   * Called for responses of any status, but not when the fetch itself fails.
   */
  answered(address: string, headers: Headers): void
}

function numberIn(headers: Headers, name: string): number | undefined {
  // `Number('')` is 0, so a missing or blank header is turned into NaN first and ends as
  // undefined, not as a count of zero.
  const number = Number(headers.get(name)?.trim() || Number.NaN)
  return Number.isFinite(number) ? number : undefined
}

export function rateLimitObservation(address: string, headers: Headers): RateLimitObservation | undefined {
  const [used, resetAt, remaining, limit] = ['used', 'reset', 'remaining', 'limit'].map((name) =>
    numberIn(headers, `x-ratelimit-${name}`),
  )
  const resource = headers.get('x-ratelimit-resource') ?? 'unknown'
  const url = URL.parse(address)
  // `used` and `reset` are required, while `remaining` and `limit` may be missing. The pattern
  // keeps unexpected header text out of the records.
  if (used === undefined || resetAt === undefined || !url || !/^[a-z_]{1,32}$/.test(resource)) return undefined
  // With a host clock 30 seconds ahead, a reset at 1,000 becomes 970 by ours. An unknown lead
  // counts as zero.
  const aheadSeconds = (readClockLead(headers.get('date')) ?? 0) / 1000
  return { host: hostLabel(url), resource, used, resetAt: resetAt - aheadSeconds, remaining, limit }
}

export function createMeteredFetch(fetch: Fetch, recorder: RequestRecorder | undefined): Fetch {
  if (!recorder) return fetch
  return async (input, init) => {
    const request = input instanceof Request ? input : undefined
    const address = input instanceof Request ? input.url : String(input)
    const signature = requestSignature(address, init?.method ?? request?.method ?? 'GET', init?.body)
    const start = performance.now()
    let response: Response | undefined
    try {
      // The assignment lets the `finally` block see the response. It stays undefined when the
      // fetch rejects, which is recorded as `error`.
      return (response = await fetch(input, init))
    } finally {
      try {
        const length = response && numberIn(response.headers, 'content-length')
        const rateLimit = response && rateLimitObservation(address, response.headers)
        if (response) recorder.answered(address, response.headers)
        recorder.record(signature, performance.now() - start, response?.status ?? 'error', length, rateLimit)
      } catch {
        // Counting a request must never change what its caller gets.
      }
    }
  }
}
