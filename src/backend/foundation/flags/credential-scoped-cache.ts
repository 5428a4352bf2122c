export interface CachedEntry<Value> {
  data: Value
  /** Milliseconds since 1970. */
  fetchedAt: number
}

export interface CachedReadOptions<Value> {
  forceRefresh?: boolean
  /** A loaded value that fails this test is its callers' answer only. */
  shouldStore?: (value: Value) => boolean
  /** An answer with a gap in it is read again sooner. */
  partial?: { test: (value: Value) => boolean; lifetimeMs: number }
}

/** Answers of an account's services, each valid only for the credential it was read with. */
export interface CredentialScopedCache<Key, Value> {
  seed(key: Key, value: Value, fetchedAt: number): void
  /** Answers an entry that is younger than `lifetimeMs`; else loads one, and hands it to `onFresh` first. */
  get(
    key: Key,
    lifetimeMs: number,
    load: () => Promise<Value>,
    onFresh?: (value: Value) => void,
    options?: CachedReadOptions<Value>,
  ): Promise<Value>
  peek(key: Key): CachedEntry<Value> | undefined
  invalidate: (key: Key) => void
  invalidatePrefix: (prefix: string) => void
  invalidateAll: () => void
}

/** `scope` answers another value whenever the signed-in credential changes. */
export function createCredentialScopedCache<Key, Value>(scope: () => unknown): CredentialScopedCache<Key, Value> {
  const entries = new Map<Key, CachedEntry<Value> & { scope: unknown }>()
  const loads = new Map<Key, { value: Promise<Value>; scope: unknown }>()

  const peek = (key: Key) => {
    const entry = entries.get(key)
    return entry?.scope === scope() ? entry : undefined
  }

  return {
    peek,
    seed: (key, data, fetchedAt) => void entries.set(key, { data, fetchedAt, scope: scope() }),
    async get(key, lifetimeMs, load, onFresh, { forceRefresh = false, shouldStore, partial } = {}) {
      const entry = peek(key)
      const life = entry && partial?.test(entry.data) ? partial.lifetimeMs : lifetimeMs
      if (entry && !forceRefresh && Date.now() - entry.fetchedAt < life) return entry.data
      const running = loads.get(key)
      if (running && !forceRefresh && running.scope === scope()) return running.value

      const current = { scope: scope(), value: load() }
      loads.set(key, current)
      try {
        const data = await current.value
        // What was read for another account, or before an invalidation, is the caller's answer and nobody else's.
        if (loads.get(key) === current && current.scope === scope() && (shouldStore?.(data) ?? true)) {
          entries.set(key, { data, fetchedAt: Date.now(), scope: current.scope })
          onFresh?.(data)
        }
        return data
      } finally {
        if (loads.get(key) === current) loads.delete(key)
      }
    },
    invalidate(key) {
      entries.delete(key)
      loads.delete(key)
    },
    invalidatePrefix(prefix) {
      for (const map of [entries, loads]) {
        for (const key of map.keys()) if (String(key).startsWith(prefix)) map.delete(key)
      }
    },
    invalidateAll() {
      entries.clear()
      loads.clear()
    },
  }
}
