import { isDeepStrictEqual } from 'node:util'
import { isRecent } from '#common/schedules/recent.ts'
import { LruCache } from '#common/collections/lru-cache.ts'
import type { DiscoveryLifetime } from './discovery-ledger.ts'

/** How long sites, projects and the links to them are cached. */
const discoveryTtlMs = 300_000
const maxEntries = 200

export const isDue = (storedAt: number, ttlMs = discoveryTtlMs): boolean => !isRecent(storedAt, ttlMs)

interface Entry<Value> {
  value: Value
  read: number
  complete: boolean
  storedAt: number
}

interface ReadOptions<Value> {
  isCurrent: DiscoveryLifetime
  force?: boolean
  isComplete?(value: Value): boolean
  /** Whether a value may replace an older one. */
  isWorthKeeping?(value: Value): boolean
  onChanged?(): void
}

interface StoreOptions {
  /** The cache's generation before the read. */
  generation: number
  /** The number that `startRead` has answered. */
  read: number
  isCurrent: DiscoveryLifetime
  complete?: boolean
}

/** Caches what was discovered of a tracker, by credential. A read that ends late never overwrites a newer one. */
export class DiscoveryCache<Value> {
  readonly #entries = new LruCache<string, Entry<Value>>({ maxEntries })
  readonly #reads = new Map<string, { generation: number; isCurrent: DiscoveryLifetime; answer: Promise<unknown> }>()
  #generation = 0
  #lastRead = 0
  readonly #ttlMs: number

  constructor(ttlMs = discoveryTtlMs) {
    this.#ttlMs = ttlMs
  }

  get generation(): number {
    return this.#generation
  }

  startRead(): number {
    return ++this.#lastRead
  }

  /** The cached value, if it is recent and was read completely. */
  get(key: string): Value | undefined {
    const entry = this.#entries.get(key)
    return entry?.complete && !isDue(entry.storedAt, this.#ttlMs) ? entry.value : undefined
  }

  peek(key: string): Value | undefined {
    return this.#entries.get(key)?.value
  }

  set(
    key: string,
    value: Value,
    { generation, read, isCurrent, complete = true }: StoreOptions,
  ): 'changed' | 'unchanged' | false {
    const before = this.#entries.get(key)
    if (generation !== this.#generation || read < (before?.read ?? 0) || !isCurrent()) return false
    this.#entries.set(key, { value, read, complete, storedAt: Date.now() })
    return isDeepStrictEqual(before?.value, value) ? 'unchanged' : 'changed'
  }

  delete(key: string): void {
    this.#entries.delete(key)
    this.#reads.delete(key)
  }

  clear(): void {
    this.#generation++
    this.#entries.clear()
  }

  /**
   * The cached value if it is recent, or else that of a read, which callers at the same time share. The result is
   * stored as long as the credential is valid. A read that was overtaken answers the newer value.
   */
  read(key: string, load: () => Promise<Value | undefined>, options: ReadOptions<Value>): Promise<Value | undefined> {
    const { isCurrent, force } = options
    const generation = this.#generation
    const fresh = force ? undefined : this.get(key)
    if (fresh !== undefined) return Promise.resolve(fresh)
    const running = force ? undefined : this.#reads.get(key)
    if (running?.generation === generation && running.isCurrent()) return running.answer as Promise<Value | undefined>

    const read = this.startRead()
    const answer = load()
      .then((value) => {
        if (value === undefined || options.isWorthKeeping?.(value) === false) return value
        const stored = this.set(key, value, { generation, read, isCurrent, complete: options.isComplete?.(value) })
        if (stored === 'changed') options.onChanged?.()
        return (!stored && isCurrent() && generation === this.#generation && this.get(key)) || value
      })
      .finally(() => {
        if (this.#reads.get(key)?.answer === answer) this.#reads.delete(key)
      })
    this.#reads.set(key, { generation, isCurrent, answer })
    return answer
  }
}
