import type { UsageSnapshot } from '#common/agents/usage.ts'

export { mergeUsageSnapshots, usageSnapshotFromWindows as usageFromRateLimits } from '#common/agents/usage.ts'

/** Longer than the back end ever lets pass between two readings of an account that somebody looks at. */
const defaultMaxAgeMs = 35 * 60_000

/** Of a snapshot that was made of several readings, the latest counts. */
const readAt = ({ fetchedAt, windows }: UsageSnapshot) =>
  fetchedAt || Math.max(0, ...windows.map((window) => window.readAt ?? 0))

/** Null without a snapshot. */
export const usageFreshness = (
  snapshot: UsageSnapshot | null | undefined,
  nowMs: number,
  maxAgeMs = defaultMaxAgeMs,
): 'fresh' | 'stale' | null => (snapshot ? (nowMs - readAt(snapshot) <= maxAgeMs ? 'fresh' : 'stale') : null)
