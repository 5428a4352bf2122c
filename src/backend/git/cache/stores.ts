import { rejectOnAbort } from '#common/async/cancellation.ts'
import {
  RepoPromiseCacheMap,
  type CacheLoader,
  type EntryLifetime,
  type GetOrCreateOptions,
  type PromiseCacheOptions,
} from '#common/collections/promise-cache.ts'
import { normalizePath } from '../paths.ts'

/** What the cache needs of a store to drop from it. */
export interface Store {
  readonly size: number
  has(path: string): boolean
  delete(path: string): boolean
  /** Like `delete`, and a running read learns that it is stale. */
  invalidate(path: string): void
  clear(): void
}

/** What a reader waits for before it trusts what is held for a path. */
export type BeforeRead = (path: string) => Promise<void> | undefined

/** Repository path, then key, then one shared result. */
export class KeyedStore<V> implements Store {
  readonly #results: RepoPromiseCacheMap<string, V>
  readonly #beforeRead: BeforeRead

  constructor(beforeRead: BeforeRead, options?: PromiseCacheOptions) {
    this.#beforeRead = beforeRead
    this.#results = new RepoPromiseCacheMap(options)
  }

  /** Keys over all paths. */
  get size(): number {
    return this.#results.entryCount
  }

  /** First drops what a change outside the back end has spoiled, so no caller has to think of that. */
  getOrCreate(path: string, key: string, load: CacheLoader<V>, options?: GetOrCreateOptions<V>): Promise<V> {
    const read = () => this.#results.getOrCreate(normalizePath(path), key, load, options)
    const wait = this.#beforeRead(path)
    return wait ? rejectOnAbort(wait, options?.cancellation).then(read) : read()
  }

  /** Joins or starts a read that nobody can cancel, at once, and answers the very promise that is held. */
  join(path: string, key: string, load: CacheLoader<V>): Promise<V> {
    return this.#results.getOrCreate(normalizePath(path), key, load)
  }

  get(path: string, key: string): Promise<V> | undefined {
    return this.#results.get(normalizePath(path), key)
  }

  peek(path: string, key: string): { value: V } | 'pending' | undefined {
    return this.#results.peek(normalizePath(path), key)
  }

  set(path: string, key: string, value: V | Promise<V>, lifetime?: EntryLifetime): void {
    this.#results.set(normalizePath(path), key, value, lifetime)
  }

  has(path: string): boolean {
    return this.#results.has(normalizePath(path))
  }

  delete(path: string, key?: string): boolean {
    return this.#results.delete(normalizePath(path), key)
  }

  invalidate(path: string, key?: string): void {
    this.#results.invalidate(normalizePath(path), key)
  }

  deleteByKeyPrefix(path: string, prefix: string): boolean {
    return this.#results.deleteByKeyPrefix(normalizePath(path), prefix)
  }

  invalidateByKeyPrefix(path: string, prefix: string): boolean {
    return this.#results.invalidateByKeyPrefix(normalizePath(path), prefix)
  }

  clear(): void {
    for (const path of this.#results.outerKeys()) this.#results.invalidate(path)
  }
}

/** Repository path to one shared result. */
export class PathStore<V> implements Store {
  /** The store's results, each under the empty key. */
  readonly keyed: KeyedStore<V>

  constructor(beforeRead: BeforeRead, lifetime?: EntryLifetime) {
    this.keyed = new KeyedStore(beforeRead, lifetime)
  }

  get size(): number {
    return this.keyed.size
  }

  getOrCreate(path: string, load: CacheLoader<V>, options?: GetOrCreateOptions<V>): Promise<V> {
    return this.keyed.getOrCreate(path, '', load, options)
  }

  get(path: string): Promise<V> | undefined {
    return this.keyed.get(path, '')
  }

  peek(path: string): { value: V } | 'pending' | undefined {
    return this.keyed.peek(path, '')
  }

  set(path: string, value: V | Promise<V>, lifetime?: EntryLifetime): void {
    this.keyed.set(path, '', value, lifetime)
  }

  has(path: string): boolean {
    return this.keyed.has(path)
  }

  delete(path: string): boolean {
    return this.keyed.delete(path)
  }

  invalidate(path: string): void {
    this.keyed.invalidate(path)
  }

  clear(): void {
    this.keyed.clear()
  }
}

/** Repository path to a plain value. Its readers await `validateBeforeRead` themselves. */
export class ValueStore<V> extends Map<string, V> implements Store {
  override get(path: string): V | undefined {
    return super.get(normalizePath(path))
  }

  override set(path: string, value: V): this {
    return super.set(normalizePath(path), value)
  }

  override has(path: string): boolean {
    return super.has(normalizePath(path))
  }

  override delete(path: string): boolean {
    return super.delete(normalizePath(path))
  }

  invalidate(path: string): void {
    this.delete(path)
  }
}
