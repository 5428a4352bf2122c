import type { MergedUsage, RateLimitReading, UsageSnapshot } from '#common/agents/usage.ts'
import { mergeUsageSnapshots, usageFreshness, usageFromRateLimits } from '#ui/work/usage/freshness.ts'

/** `live`: a session reports its account's limits itself. `cached`: the last known snapshot, however old. */
export type VitalsMode = 'live' | 'cached' | 'fetched'

interface VitalsReadings {
  adapterId: string
  /** From the back end. */
  snapshot?: UsageSnapshot | null | undefined
  mode: VitalsMode
  sessionRateLimits?: readonly RateLimitReading[] | null
  /** Milliseconds. */
  sessionObservedAt?: number
  nowMs: number
}

export interface SessionVitals {
  sessionSnapshot: UsageSnapshot | undefined
  /** The reading is old, and there is nothing newer: it is shown faded. */
  ghosted: boolean
  hasUsableSnapshot: boolean
  resolved: MergedUsage | null
}

/** What is known of an account's usage: a running session knows more than the last reading. */
export function resolveSessionVitals(readings: VitalsReadings): SessionVitals {
  const { adapterId, snapshot = null, mode, sessionRateLimits, sessionObservedAt, nowMs } = readings
  const freshness = usageFreshness(snapshot, nowMs, mode === 'cached' ? Infinity : undefined)
  const sessionSnapshot =
    mode === 'live' ? usageFromRateLimits(adapterId, sessionRateLimits, sessionObservedAt) : undefined
  const isOlder =
    snapshot !== null &&
    sessionSnapshot !== undefined &&
    sessionSnapshot.fetchedAt > 0 &&
    sessionSnapshot.fetchedAt < snapshot.fetchedAt
  const ghosted = freshness === 'stale' && (!sessionSnapshot || isOlder)
  const hasUsableSnapshot = freshness === 'fresh' || ghosted
  return {
    sessionSnapshot,
    ghosted,
    hasUsableSnapshot,
    resolved: mergeUsageSnapshots(hasUsableSnapshot ? snapshot : null, sessionSnapshot ?? null),
  }
}
