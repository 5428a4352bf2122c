/*
 * Remembers, for each agent and producer, the newest report time and the figures seen at that
 * time, and returns a snapshot only for a report that adds something.
 */
import { usageSnapshotFromWindows, type RateLimitReading, type UsageSnapshot } from '#common/agents/usage.ts'

/** Drops the reports of rate limits that one producer repeats, or delivers out of order. */
export class UsageObservationTracker {
  readonly #newest = new Map<string, { at: number; fingerprints: Set<string> }>()

  accept(adapterId: string, producer: string, at: number, limits: readonly RateLimitReading[]): UsageSnapshot | null {
    if (!producer || !Number.isFinite(at) || at <= 0) return null
    const snapshot = usageSnapshotFromWindows(adapterId, limits, at)
    if (!snapshot) return null
    const key = `${adapterId}::${producer}`
    const fingerprint = JSON.stringify(snapshot.windows.map(({ kind, usedPct, resetAt }) => [kind, usedPct, resetAt]))
    const newest = this.#newest.get(key)
    // With 100 as the newest time, 101 starts a new set even with equal figures, 99 is dropped,
    // and another 100 passes only with new figures.
    if (!newest || at > newest.at) this.#newest.set(key, { at, fingerprints: new Set([fingerprint]) })
    else if (at < newest.at || newest.fingerprints.has(fingerprint)) return null
    else newest.fingerprints.add(fingerprint)
    return snapshot
  }

  clear(): void {
    this.#newest.clear()
  }
}
