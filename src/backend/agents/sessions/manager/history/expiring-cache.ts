import { LruCache, type LruCacheOptions } from '#common/collections/lru-cache.ts'

/** A cache that forgets the entries that were not used for longest, and also those that nobody has used for a while. */
export interface ExpiringCache<K, V> {
  get(key: K): V | undefined
  set(key: K, value: V): void
}

/** Makes the cache. With an infinite `idleMs`, entries go only when there are too many. */
export function createExpiringCache<K, V>(options: LruCacheOptions<K, V> & { idleMs: number }): ExpiringCache<K, V> {
  const { idleMs } = options
  const cache = new LruCache(options)
  const timers = new Map<K, NodeJS.Timeout>()

  function noteUse(key: K): void {
    clearTimeout(timers.get(key))
    if (!Number.isFinite(idleMs)) return
    const forget = () => {
      cache.delete(key)
      timers.delete(key)
    }
    timers.set(key, setTimeout(forget, idleMs).unref())
  }

  return {
    get(key) {
      if (cache.has(key)) noteUse(key)
      return cache.get(key)
    },
    set(key, value) {
      cache.set(key, value)
      noteUse(key)
    },
  }
}
