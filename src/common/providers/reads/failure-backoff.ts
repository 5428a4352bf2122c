const baseDelayMs = 30_000
/** The longest hold, and how long after it a key still remembers how often it failed. */
const maxDelayMs = 600_000
const maxKeys = 500

interface Hold {
  until: number
  failures: number
}

const isStale = ({ until }: Hold, now: number) => until + maxDelayMs <= now

/** Holds a failed lookup back, twice as long with each further failure. Times are milliseconds since the epoch. */
export class FailureBackoff {
  /** The holds from oldest to newest. */
  readonly #holds = new Map<string, Hold>()

  backedOffUntil(key: string, now: number): number | undefined {
    const until = this.#holds.get(key)?.until
    return until !== undefined && until > now ? until : undefined
  }

  isBackedOff(key: string, now: number): boolean {
    return this.backedOffUntil(key, now) !== undefined
  }

  /** `until` is the end that the provider named. Answers the end of the hold. */
  fail(key: string, now: number, until = 0): number {
    const last = this.#holds.get(key)
    if (last && last.until > now) return (last.until = Math.max(last.until, until))

    const failures = last && !isStale(last, now) ? last.failures + 1 : 1
    const end = until > now ? until : now + Math.min(baseDelayMs * 2 ** (failures - 1), maxDelayMs)
    this.#holds.delete(key)
    for (const [other, hold] of this.#holds) if (isStale(hold, now)) this.#holds.delete(other)
    for (const oldest of this.#holds.keys()) {
      if (this.#holds.size < maxKeys) break
      this.#holds.delete(oldest)
    }
    this.#holds.set(key, { until: end, failures })
    return end
  }

  clear(key: string): void {
    this.#holds.delete(key)
  }

  clearAll(): void {
    this.#holds.clear()
  }
}
