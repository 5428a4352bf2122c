import { LruCache } from './lru-cache.ts'

/** A map of at most `limit` keys. Pinned keys are never evicted, so they can hold it above the limit. */
export class LruMap<K, V> extends LruCache<K, V> {
  readonly limit: number
  readonly #pinned = new Set<K>()

  constructor(limit: number) {
    super({ maxEntries: limit })
    this.limit = limit
  }

  /** Merges the fields into the present value; without one they are the value. */
  update(key: K, fields: Partial<V>): void {
    this.set(key, { ...this.get(key), ...fields } as V)
  }

  /** Makes the key the newest, and answers whether it is there. */
  touch(key: K): boolean {
    this.get(key)
    return this.has(key)
  }

  pin(key: K): void {
    this.#pinned.add(key)
  }

  unpin(key: K): void {
    this.#pinned.delete(key)
  }

  keys(): IteratorObject<K> {
    return this.entries().map(([key]) => key)
  }

  values(): IteratorObject<V> {
    return this.entries().map(([, value]) => value)
  }

  override clear(): void {
    super.clear()
    this.#pinned.clear()
  }

  protected override isEvictable(key: K): boolean {
    return !this.#pinned.has(key)
  }
}
