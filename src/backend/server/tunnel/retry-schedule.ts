import { randomInt } from 'node:crypto'
import { sleep } from '#backend/foundation/processes/sleep.ts'

export interface RetryTimes {
  /** The waits after the first failures, in their order. */
  fastRetryMs: readonly number[]
  slowRetryMs: number
  slowJitterMs: number
}

/** Decides when the next attempt to connect is made: soon after the first failures, and rarely after many. */
export interface RetrySchedule {
  /** The number of fast retries that are used up. */
  readonly attempts: number
  readonly isSlow: boolean
  /** Lets the fast retries begin anew. */
  restart(): void
  /** Leaves out the fast retries that are left, since they would fail for the same reason. */
  slowDown(): void
  /**
   * Cuts the wait short. When it is called during an attempt, this holds for the next wait, unless the attempt
   * succeeds.
   */
  retryNow(): void
  noteSuccess(): void
  /** Waits until the next attempt is due. Also completes when the signal is aborted. */
  wait(signal: AbortSignal): Promise<void>
}

/** After this many failed attempts, the retries are slow. */
const slowRetryThreshold = 8

export function createRetrySchedule({ fastRetryMs, slowRetryMs, slowJitterMs }: RetryTimes): RetrySchedule {
  let attempts = 0
  let hurry = new AbortController()
  const isSlow = () => attempts >= slowRetryThreshold

  function nextDelayMs(): number {
    if (isSlow()) return slowRetryMs + randomInt(slowJitterMs + 1)
    return fastRetryMs[Math.min(attempts++, fastRetryMs.length - 1)]! * (0.8 + Math.random() * 0.4)
  }

  return {
    get attempts() {
      return attempts
    },
    get isSlow() {
      return isSlow()
    },
    restart: () => void (attempts = 0),
    slowDown: () => void (attempts = slowRetryThreshold),
    retryNow: () => hurry.abort(),
    noteSuccess: () => void (hurry = new AbortController()),
    async wait(signal) {
      await sleep(nextDelayMs(), { signal: AbortSignal.any([signal, hurry.signal]) })
      if (!signal.aborted) hurry = new AbortController()
    },
  }
}
