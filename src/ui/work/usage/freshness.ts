import type { UsageSnapshot } from '#common/agents/usage.ts'

export { mergeUsageSnapshots, usageSnapshotFromWindows as usageFromRateLimits } from '#common/agents/usage.ts'

/**
 * The age from which on a snapshot counts as stale: longer than the back end waits between two readings for a shown
 * account.
 */
const defaultMaxAgeMs = 35 * 60_000

/** When a snapshot was read. For one that combines several readings, the latest counts. */
const readAt = ({ fetchedAt, windows }: UsageSnapshot) =>
  fetchedAt || Math.max(0, ...windows.map((window) => window.readAt ?? 0))

/** Whether a snapshot is recent enough; null without one. */
export const usageFreshness = (
  snapshot: UsageSnapshot | null | undefined,
  nowMs: number,
  maxAgeMs = defaultMaxAgeMs,
): 'fresh' | 'stale' | null => (snapshot ? (nowMs - readAt(snapshot) <= maxAgeMs ? 'fresh' : 'stale') : null)
