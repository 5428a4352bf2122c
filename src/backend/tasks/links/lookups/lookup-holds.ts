export interface HoldOptions {
  forceRefresh?: boolean
  /** Names lookups that share their answers even when they are forced. */
  scope?: string
}

export interface HoldHandle {
  release(): void
}

/** Lets callers share a running or recent lookup. Failures and empty answers aren't kept. */
export interface LookupHolds<Value> {
  holds(key: string, options?: HoldOptions): boolean
  lookup(
    key: string,
    options: HoldOptions,
    ttlMs: number,
    produce: () => Promise<Value | undefined>,
  ): Promise<Value | undefined>
  /** Adds a lookup that was started elsewhere. */
  register(key: string, answer: Promise<Value | undefined>, ttlMs: number, options?: HoldOptions): HoldHandle
  clear(): void
  /** A number that rises with every `clear`. */
  generation(): number
}

interface Hold<Value> extends HoldOptions {
  answer: Promise<Value | undefined>
  /** When the answer expires; infinite while the lookup runs. */
  expiresAt: number
}

export function createLookupHolds<Value>(now: () => number = Date.now): LookupHolds<Value> {
  const entries = new Map<string, Hold<Value>>()
  let generation = 0
  let nextExpiry = Infinity

  function dropExpired(): void {
    const time = now()
    if (time < nextExpiry) return
    nextExpiry = Infinity
    for (const [key, { expiresAt }] of entries) {
      if (expiresAt <= time) entries.delete(key)
      else nextExpiry = Math.min(nextExpiry, expiresAt)
    }
  }

  function find(key: string, { forceRefresh, scope }: HoldOptions = {}): Hold<Value> | undefined {
    dropExpired()
    const entry = entries.get(key)
    return !forceRefresh || (scope !== undefined && entry?.forceRefresh && entry.scope === scope) ? entry : undefined
  }

  const register: LookupHolds<Value>['register'] = (key, answer, ttlMs, options) => {
    const entry: Hold<Value> = { ...options, answer, expiresAt: Infinity }
    entries.set(key, entry)
    function release(): void {
      if (entries.get(key) === entry) entries.delete(key)
    }
    answer.then((value) => {
      if (value === undefined) return release()
      entry.expiresAt = now() + ttlMs
      nextExpiry = Math.min(nextExpiry, entry.expiresAt)
    }, release)
    return { release }
  }

  return {
    register,
    holds: (key, options) => find(key, options) !== undefined,
    lookup(key, options, ttlMs, produce) {
      const held = find(key, options)
      if (held) return held.answer
      const answer = Promise.try(produce)
      register(key, answer, ttlMs, options)
      return answer
    },
    clear() {
      entries.clear()
      generation++
    },
    generation: () => generation,
  }
}
