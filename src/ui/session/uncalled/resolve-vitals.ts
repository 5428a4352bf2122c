import type { MergedUsage, RateLimitReading, UsageSnapshot } from '#common/agents/usage.ts'
import { mergeUsageSnapshots, usageFreshness, usageFromRateLimits } from '#ui/work/usage/freshness.ts'

/**
 * Where the limits come from. `live`: the session reports them itself. `cached`: the last known snapshot, however old.
 */
export type VitalsMode = 'live' | 'cached' | 'fetched'

interface VitalsReadings {
  adapterId: string
  /** The back end's snapshot. */
  snapshot?: UsageSnapshot | null | undefined
  mode: VitalsMode
  sessionRateLimits?: readonly RateLimitReading[] | null
  /** In milliseconds. */
  sessionObservedAt?: number
  nowMs: number
}

export interface SessionVitals {
  sessionSnapshot: UsageSnapshot | undefined
  /** The reading is old and there is no newer one, so it is shown faded. */
  ghosted: boolean
  hasUsableSnapshot: boolean
  resolved: MergedUsage | null
}

/** Chooses the best reading of an account's usage: a running session's is newer than the last snapshot. */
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
