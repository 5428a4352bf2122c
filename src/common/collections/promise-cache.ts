import { AbortAggregate } from '#common/async/abort-aggregate.ts'
import { CancellationError, rejectOnAbort } from '#common/async/cancellation.ts'

/** How a loader says that its result must not be kept: those who wait get it, the next caller loads again. */
export class CacheController {
  #invalidated = false

  get invalidated(): boolean {
    return this.#invalidated
  }

  invalidate(): void {
    this.#invalidated = true
  }
}

/** The signal fires when every caller that waits for the load has cancelled. */
export type CacheLoader<V> = (controller: CacheController, signal: AbortSignal) => V | Promise<V>

export interface EntryLifetime {
  /** Milliseconds from the entry's creation. */
  createTTL?: number
  /** Milliseconds from its last read. */
  accessTTL?: number
}

export interface PromiseCacheOptions extends EntryLifetime {
  /** Beyond it, the entry that was not read for longest goes. */
  capacity?: number
  /** True by default. */
  expireOnError?: boolean
}

export interface GetOrCreateOptions<V> extends EntryLifetime {
  /** Ends this caller's wait. */
  cancellation?: AbortSignal
  /** May answer a value to hold in place of the failure; those who wait still get the failure, unless `suppress`. */
  onError?: (err: unknown) => { value: V; createTTL?: number; suppress?: boolean } | undefined
}

interface Entry<V> extends EntryLifetime {
  result: Promise<V>
  controller: CacheController
  createdAt: number
  readAt: number
  /** Those who wait, while the load runs. */
  waiters?: AbortAggregate
  loaded?: { value: V }
}

/** One pending or settled result per key: concurrent callers share a load, later ones reuse it until it expires. */
export class PromiseCache<K, V> {
  /** Entries from least to most recently read. */
  readonly #entries = new Map<K, Entry<V>>()
  readonly #options: PromiseCacheOptions

  constructor(options: PromiseCacheOptions = {}) {
    this.#options = options
  }

  get size(): number {
    this.#sweep()
    return this.#entries.size
  }

  keys(): K[] {
    this.#sweep()
    return [...this.#entries.keys()]
  }

  /** Does not count as a read. */
  has(key: K): boolean {
    const entry = this.#entries.get(key)
    return entry !== undefined && isUsable(entry, Date.now())
  }

  /** What is held, without waiting for it. Does not count as a read. */
  peek(key: K): { value: V } | 'pending' | undefined {
    return this.has(key) ? (this.#entries.get(key)?.loaded ?? 'pending') : undefined
  }

  /** The very promise that is held, so callers can tell by identity whether it was replaced. */
  get(key: K): Promise<V> | undefined {
    const entry = this.#read(key)
    // Whoever takes a running load this way can't cancel, so the others can't abort it either.
    entry?.waiters?.add()
    return entry?.result
  }

  getOrCreate(key: K, load: CacheLoader<V>, options: GetOrCreateOptions<V> = {}): Promise<V> {
    const { cancellation } = options
    if (cancellation?.aborted) return Promise.reject(new CancellationError())
    const held = this.#read(key)
    if (!held) return rejectOnAbort(this.#load(key, load, options), cancellation)
    held.waiters?.add(cancellation)
    return rejectOnAbort(held.result, cancellation)
  }

  set(key: K, value: V | Promise<V>, lifetime: EntryLifetime = {}): void {
    this.#hold(key, Promise.resolve(value), lifetime)
  }

  /** Answers whether the key was held. */
  delete(key: K): boolean {
    return this.#entries.delete(key)
  }

  /** Like `delete`, and a running load learns by its controller that it is stale. */
  invalidate(key: K): void {
    this.#entries.get(key)?.controller.invalidate()
    this.#entries.delete(key)
  }

  clear(): void {
    this.#entries.clear()
  }

  #load(key: K, load: CacheLoader<V>, options: GetOrCreateOptions<V>): Promise<V> {
    const { promise, resolve } = Promise.withResolvers<V>()
    const entry = this.#hold(key, promise, options)
    const waiters = (entry.waiters = new AbortAggregate())
    waiters.add(options.cancellation)
    // Nobody may join a load that is being aborted.
    waiters.signal.addEventListener('abort', () => entry.controller.invalidate())

    const run = async () => {
      try {
        return await load(entry.controller, waiters.signal)
      } catch (err) {
        const substitute = options.onError?.(err)
        if (substitute && this.#entries.get(key) === entry && !waiters.signal.aborted) {
          this.set(key, substitute.value, { createTTL: substitute.createTTL ?? entry.createTTL })
        }
        if (substitute?.suppress) return substitute.value
        throw err
      } finally {
        waiters.dispose()
        delete entry.waiters
        if (entry.controller.invalidated) this.#drop(key, entry)
      }
    }
    resolve(run())
    return promise
  }

  #hold(key: K, result: Promise<V>, lifetime: EntryLifetime): Entry<V> {
    const now = Date.now()
    const { capacity = Infinity, createTTL, accessTTL } = this.#options
    const entry: Entry<V> = {
      result,
      controller: new CacheController(),
      createdAt: now,
      readAt: now,
      createTTL: lifetime.createTTL ?? createTTL,
      accessTTL: lifetime.accessTTL ?? accessTTL,
    }
    this.#entries.delete(key)
    for (const [oldKey, old] of this.#entries) {
      if (this.#entries.size < capacity && isUsable(old, now)) break
      this.#entries.delete(oldKey)
    }
    this.#entries.set(key, entry)
    // The entry is updated before any caller hears of the outcome.
    void result.then(
      (value) => (entry.loaded = { value }),
      () => (this.#options.expireOnError ?? true) && this.#drop(key, entry),
    )
    return entry
  }

  #read(key: K): Entry<V> | undefined {
    const entry = this.#entries.get(key)
    if (!entry) return undefined
    const now = Date.now()
    this.#entries.delete(key)
    if (!isUsable(entry, now)) return undefined
    entry.readAt = now
    this.#entries.set(key, entry)
    return entry
  }

  /** An entry made later under the same key stays. */
  #drop(key: K, entry: Entry<V>) {
    if (this.#entries.get(key) === entry) this.#entries.delete(key)
  }

  #sweep() {
    const now = Date.now()
    for (const [key, entry] of this.#entries) if (!isUsable(entry, now)) this.#entries.delete(key)
  }
}

function isUsable(entry: Entry<unknown>, now: number): boolean {
  const { controller, createdAt, readAt, createTTL = Infinity, accessTTL = Infinity } = entry
  return !controller.invalidated && now - createdAt < createTTL && now - readAt < accessTTL
}

/** One `PromiseCache` per repository, or other outer key, so that all that is held for it can go together. */
export class RepoPromiseCacheMap<K extends string, V> {
  readonly [Symbol.toStringTag] = 'RepoPromiseCacheMap'
  readonly #cache = new Map<string, PromiseCache<K, V>>()
  readonly #options: PromiseCacheOptions

  constructor(options: PromiseCacheOptions = {}) {
    this.#options = { expireOnError: true, ...options }
  }

  /** The number of outer keys. */
  get size(): number {
    return this.#cache.size
  }

  get entryCount(): number {
    return this.#cache.values().reduce((count, inner) => count + inner.size, 0)
  }

  outerKeys(): string[] {
    return [...this.#cache.keys()]
  }

  keys(outer: string): K[] {
    return this.#cache.get(outer)?.keys() ?? []
  }

  has(outer: string): boolean {
    return (this.#cache.get(outer)?.size ?? 0) > 0
  }

  get(outer: string, key: K): Promise<V> | undefined {
    return this.#cache.get(outer)?.get(key)
  }

  peek(outer: string, key: K): { value: V } | 'pending' | undefined {
    return this.#cache.get(outer)?.peek(key)
  }

  getOrCreate(outer: string, key: K, load: CacheLoader<V>, options?: GetOrCreateOptions<V>): Promise<V> {
    return this.#inner(outer).getOrCreate(key, load, options)
  }

  set(outer: string, key: K, value: V | Promise<V>, lifetime?: EntryLifetime): void {
    this.#inner(outer).set(key, value, lifetime)
  }

  /** Deletes one key, or without one everything under the outer key. Answers whether the outer key was there. */
  delete(outer: string, key?: K): boolean {
    if (key === undefined || !this.#cache.has(outer)) return this.#cache.delete(outer)
    return this.#dropEach(outer, [key], 'delete')
  }

  /** Invalidates one key, or without one everything under the outer key. */
  invalidate(outer: string, key?: K): void {
    this.#dropEach(outer, key === undefined ? this.keys(outer) : [key], 'invalidate')
  }

  /** Answers whether any key matched. */
  deleteByKeyPrefix(outer: string, prefix: string): boolean {
    return this.#dropEach(outer, this.#keysWith(outer, prefix), 'delete')
  }

  /** Answers whether any key matched. */
  invalidateByKeyPrefix(outer: string, prefix: string): boolean {
    return this.#dropEach(outer, this.#keysWith(outer, prefix), 'invalidate')
  }

  clear(): void {
    this.#cache.clear()
  }

  #inner(outer: string): PromiseCache<K, V> {
    let inner = this.#cache.get(outer)
    if (!inner) this.#cache.set(outer, (inner = new PromiseCache(this.#options)))
    return inner
  }

  #keysWith(outer: string, prefix: string): K[] {
    return this.keys(outer).filter((key) => key.startsWith(prefix))
  }

  #dropEach(outer: string, keys: K[], how: 'delete' | 'invalidate'): boolean {
    const inner = this.#cache.get(outer)
    if (!inner) return false
    for (const key of keys) inner[how](key)
    if (inner.size === 0) this.#cache.delete(outer)
    return keys.length > 0
  }
}
