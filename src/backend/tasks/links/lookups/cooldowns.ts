export interface CooldownTracker {
  now: () => number
  remainingMs(key: string): number
  /**
   * Notes a refusal. `startedAt` is when the refused request began. One that began before the last pause ended doesn't
   * count as a further refusal, and adds only the time that the host itself asked for.
   */
  trip(key: string, options?: { minCooldownMs?: number; startedAt?: number }): void
}

/**
 * Decides how long to leave something alone that has refused. The time doubles each time that it refuses again soon
 * after.
 */
export function createCooldownTracker({
  now,
  baseCooldownMs,
  maxCooldownMs,
}: {
  now: () => number
  baseCooldownMs: number
  maxCooldownMs: number
}): CooldownTracker {
  const entries = new Map<string, { until: number; cooldown: number }>()

  return {
    now,
    remainingMs: (key) => Math.max(0, (entries.get(key)?.until ?? 0) - now()),
    trip(key, { minCooldownMs = 0, startedAt } = {}) {
      const [time, least, entry] = [now(), Math.min(minCooldownMs, maxCooldownMs), entries.get(key)]
      if (entry && (entry.until > time || (startedAt ?? Infinity) < entry.until)) {
        if (least > 0 && time + least > entry.until) {
          entries.set(key, { until: time + least, cooldown: Math.max(entry.cooldown, least) })
        }
        return
      }
      const isRepeat = entry && time - entry.until < entry.cooldown
      const cooldown = Math.max(least, Math.min(isRepeat ? entry.cooldown * 2 : baseCooldownMs, maxCooldownMs))
      entries.set(key, { until: time + cooldown, cooldown })
    },
  }
}
