export interface LruCacheOptions<K, V> {
  maxEntries: number
  /** What all entries may weigh together. Unbounded by default. */
  maxWeight?: number
  /** 1 for each entry by default. */
  weigh?: (key: K, value: V) => number
  /** A heavier value is not stored at all. `maxWeight` by default. */
  maxEntryWeight?: number
}

/** Forgets the entries that were not used for longest, once there are too many or they weigh too much. */
export class LruCache<K, V> {
  /** Entries from least to most recently used. */
  readonly #entries = new Map<K, { value: V; weight: number }>()
  readonly #options: Required<LruCacheOptions<K, V>>
  #weight = 0

  constructor({
    maxEntries,
    maxWeight = Infinity,
    weigh = () => 1,
    maxEntryWeight = maxWeight,
  }: LruCacheOptions<K, V>) {
    this.#options = { maxEntries, maxWeight, weigh, maxEntryWeight }
  }

  get size(): number {
    return this.#entries.size
  }

  get weight(): number {
    return this.#weight
  }

  get(key: K): V | undefined {
    const entry = this.#entries.get(key)
    if (!entry) return undefined
    this.#entries.delete(key)
    this.#entries.set(key, entry)
    return entry.value
  }

  /** Does not count as a use. */
  has(key: K): boolean {
    return this.#entries.has(key)
  }

  set(key: K, value: V): void {
    this.delete(key)
    const { maxEntries, maxWeight, weigh, maxEntryWeight } = this.#options
    const weight = weigh(key, value)
    if (weight > maxEntryWeight) return
    this.#entries.set(key, { value, weight })
    this.#weight += weight
    for (const oldest of this.#entries.keys()) {
      if (this.size <= maxEntries && this.#weight <= maxWeight) break
      if (this.isEvictable(oldest)) this.delete(oldest)
    }
  }

  protected isEvictable(_key: K): boolean {
    return true
  }

  /** Entries from least to most recently used. Reading them here does not count as a use. */
  *entries(): Generator<[K, V]> {
    for (const [key, { value }] of this.#entries) yield [key, value]
  }

  /** Answers whether the key was held. */
  delete(key: K): boolean {
    this.#weight -= this.#entries.get(key)?.weight ?? 0
    return this.#entries.delete(key)
  }

  clear(): void {
    this.#entries.clear()
    this.#weight = 0
  }
}
