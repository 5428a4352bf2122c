import { serverPaths } from '#common/server/http.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import { probeRemoteHealthOnce } from '#backend/remote/server-health.ts'

export type HealthEvent =
  | { kind: 'healthy'; rtt: number }
  | { kind: 'unhealthy'; consecutiveFailures: number; lastError: string }
  /** Another process answers than the one that was expected. */
  | { kind: 'restarted' }

export interface HealthProbe {
  readonly baseUrl: string
  /** Asks at once. */
  hurry(): void
  stop(): void
}

export interface HealthTarget {
  baseUrl: string
  expectedStart: number | undefined
  roundTripMs: number | undefined
}

export interface HealthTimes {
  intervalMs: number
  /** After a failure, until it answers or is given up. */
  retryMs: number
  maxFailures: number
}

/** A master connection without traffic ends after two minutes, and takes the tunnel along. */
export const standardHealthTimes: HealthTimes = { intervalMs: 10_000, retryMs: 500, maxFailures: 3 }

const attemptMs = 5_000

/** How long a request may take to a server that is so far away. */
export const requestLimitMs = (roundTripMs = 0): number => attemptMs + 10 * Math.round(roundTripMs)

/** Watches a server through its tunnel until it fails, restarts, or nobody wants to know any more. */
export function createHealthProbe(
  { baseUrl, expectedStart, roundTripMs }: HealthTarget,
  onEvent: (event: HealthEvent) => void,
  { intervalMs, retryMs, maxFailures }: HealthTimes = standardHealthTimes,
): HealthProbe {
  const over = new AbortController()
  let pause = new AbortController()

  async function watch() {
    let failures = 0
    while (!over.signal.aborted) {
      pause = new AbortController()
      const signal = AbortSignal.any([over.signal, pause.signal])
      await sleep(failures > 0 ? retryMs : intervalMs, { signal })
      if (over.signal.aborted) return
      const answer = await probeRemoteHealthOnce(baseUrl + serverPaths.health, requestLimitMs(roundTripMs), over.signal)
      if (over.signal.aborted) return
      if (answer && expectedStart !== undefined && answer.started !== undefined && answer.started !== expectedStart)
        return onEvent({ kind: 'restarted' })
      if (answer) {
        failures = 0
        onEvent({ kind: 'healthy', rtt: Math.round(answer.latencyMs) })
      } else if (++failures >= maxFailures) {
        return onEvent({ kind: 'unhealthy', consecutiveFailures: failures, lastError: 'no answer' })
      }
    }
  }
  void watch()

  return { baseUrl, hurry: () => pause.abort(), stop: () => over.abort() }
}
