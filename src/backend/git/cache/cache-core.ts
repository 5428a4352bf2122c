import { normalizePath } from '../paths.ts'
import type { GitDir } from '../process/git-dir-files.ts'
import type { CacheResetKind } from './changes.ts'
import { dropStampedEntries, DropStamps, type DropStampedEntry } from './drop-stamps.ts'
import {
  cacheEntries,
  entriesByResetKind,
  entryNames,
  worktreeOwnKinds,
  type CacheStores,
  type EntryName,
} from './entries.ts'
import { Registrations, type RepoPathRegistrar } from './registrations.ts'
import { commonPathOf, RepoRegistry } from './repo-registry.ts'
import { SharedEvictions } from './shared-evictions.ts'
import type { Store } from './stores.ts'

/** `evict` forgets a result; `share` also tells its running read. Who waits already gets the old answer either way. */
export type DropMode = 'evict' | 'share'

export interface DropOptions {
  /** Leaves alone what the worktrees share. */
  worktreeOnly?: boolean
  /** When the change was seen, by `performance.now()`: shared entries that were evicted since then stay. */
  observedAt?: number
}

const isDropStamped = (name: EntryName): name is DropStampedEntry => dropStampedEntries.some((entry) => entry === name)
const configListings: readonly EntryName[] = ['aheadOfBaseConfigListing', 'configListing']
/** Where a path's git data lies changes only with its registration, and what is known of commits never does. */
const droppableEntries = entryNames.filter((name) => name !== 'gitDir' && name !== 'commitAnswers')

/** The constructor below defines one property for each entry. */
const WithStores = Object as unknown as new () => CacheStores

/** The stores of the git cache, the registry of worktrees, and how entries are dropped. */
export abstract class CacheCore extends WithStores {
  protected registry = new RepoRegistry()
  protected readonly sharedEvictions = new SharedEvictions()
  readonly #caches = new Map<EntryName, Store>()
  readonly #dropStamps = new DropStamps()
  readonly #registrations = new Registrations()
  readonly #statusGenerations = new Map<string, number>()
  readonly #closeGenerations = new Map<string, number>()
  #registrar: RepoPathRegistrar | undefined

  constructor() {
    super()
    for (const name of entryNames) {
      const create = () => cacheEntries[name].create((path) => this.validateBeforeRead(path))
      Object.defineProperty(this, name, { get: () => this.#caches.getOrInsertComputed(name, create) })
    }
  }

  abstract validateBeforeRead(path: string): Promise<void> | undefined

  /** Forgets what is kept for the repository beside its entries, when its last worktree goes. */
  protected abstract onUnregistered(path: string, commonPath: string, wasLast: boolean): void

  setRepoPathRegistrar(registrar: RepoPathRegistrar): void {
    this.#registrar = registrar
  }

  /** Nothing when there is nothing to wait for. */
  ensureRegistered(path: string): Promise<void> | undefined {
    if (!this.#registrar || this.isRegistered(path)) return undefined
    return this.#registrations.ensure(normalizePath(path), this.#registrar)
  }

  registerRepoPath(repoPath: string, gitDir: GitDir): void {
    const path = normalizePath(repoPath)
    const commonPath = commonPathOf(path, gitDir)
    if (this.registry.has(path) && this.registry.commonPathOf(path) !== commonPath) this.unregisterRepoPath(path)
    if (!this.registry.has(path)) {
      this.sharedEvictions.forget(commonPath, path)
      // What was read through a linked worktree until now took it for a repository of its own.
      const stale: readonly EntryName[] =
        path === commonPath ? ['aheadOfBaseConfigKey', 'gitResults', ...configListings] : droppableEntries
      for (const name of stale) this.dropEntry(name, path, 'share')
    }
    this.gitDir.set(path, gitDir)
    this.registry.add(path, gitDir)
  }

  /** For a worktree that was removed, pruned or closed. */
  unregisterRepoPath(repoPath: string): void {
    const path = normalizePath(repoPath)
    const commonPath = this.registry.commonPathOf(path)
    const isLast = this.registry.worktreesOf(commonPath).every((other) => other === path)
    this.raiseStatusGeneration(path)
    this.#closeGenerations.set(path, this.getCloseGeneration(path) + 1)
    this.sharedEvictions.forget(commonPath, path)
    this.#caches.get('superprojects')?.clear()

    for (const name of entryNames) {
      const { keptPer } = cacheEntries[name]
      const staysShared = keptPer === 'both' && path === commonPath && !isLast
      if (!staysShared) this.dropEntry(name, path, 'share')
      if (isLast && (keptPer !== 'path' || name === 'gitResults')) this.dropEntry(name, commonPath, 'share')
    }
    this.onUnregistered(path, commonPath, isLast)
    this.registry.remove(path)
  }

  isRegistered(path: string): boolean {
    return this.registry.has(normalizePath(path))
  }

  getCommonPath(path: string): string {
    return this.registry.commonPathOf(normalizePath(path))
  }

  /** The registered paths under a common path. */
  getWorktreePaths(commonPath: string): string[] {
    return this.registry.worktreesOf(normalizePath(commonPath))
  }

  /** The common path first, then every registered worktree of the path's repository. */
  getRepositoryPaths(path: string): string[] {
    const commonPath = this.getCommonPath(path)
    return [...new Set([commonPath, ...this.registry.worktreesOf(commonPath)])]
  }

  getLinkedWorktreeId(path: string): string | undefined {
    return this.registry.adminIdOf(normalizePath(path))
  }

  /** Rises whenever the path is unregistered: a read that began before must store nothing. */
  getCloseGeneration(path: string): number {
    return this.#closeGenerations.get(normalizePath(path)) ?? 0
  }

  /** Rises whenever the working-tree status of the path may have changed. */
  getStatusGeneration(path: string): number {
    return this.#statusGenerations.get(normalizePath(path)) ?? 0
  }

  /** With no kinds, every entry of the path. */
  evictCaches(path: string, ...kinds: CacheResetKind[]): void {
    if (kinds.length === 0 || kinds.includes('status')) this.raiseStatusGeneration(path)
    this.dropKinds(normalizePath(path), kinds, 'evict')
  }

  clearCaches(path: string, ...kinds: CacheResetKind[]): void {
    this.dropKinds(normalizePath(path), kinds, 'share')
  }

  /** Drops one entry for the common path and all its worktrees. */
  evictShared(name: EntryName, path: string, mode: DropMode = 'evict'): void {
    this.dropEntries(normalizePath(path), [name], [], mode)
  }

  /** Without a path, for every path. */
  onDropped(path: string | undefined, names: readonly DropStampedEntry[] = dropStampedEntries): void {
    for (const name of names) this.#dropStamps.stamp(name, path && normalizePath(path))
  }

  /** Taken before a read, for `isDroppedSince`. */
  getDropStamp(_name?: DropStampedEntry, _path?: string): number {
    return this.#dropStamps.current
  }

  isDroppedSince(name: DropStampedEntry, path: string, stamp: number): boolean {
    return this.#dropStamps.isDroppedSince(name, normalizePath(path), stamp)
  }

  /** Forgets everything but the close generations and the drop counter. */
  reset(): void {
    this.registry = new RepoRegistry()
    this.#statusGenerations.clear()
    this.sharedEvictions.clear()
    this.#registrations.clear()
    for (const store of this.#caches.values()) store.clear()
    this.#caches.clear()
    this.onDropped(undefined)
  }

  protected raiseStatusGeneration(path: string): void {
    this.#statusGenerations.set(normalizePath(path), this.getStatusGeneration(path) + 1)
  }

  protected dropKinds(path: string, kinds: readonly CacheResetKind[], mode: DropMode, options?: DropOptions): void {
    const entriesOf = (own: boolean) =>
      kinds.filter((kind) => worktreeOwnKinds.has(kind) === own).flatMap((kind) => entriesByResetKind[kind])
    this.dropEntries(path, kinds.length > 0 ? entriesOf(false) : droppableEntries, entriesOf(true), mode, options)
  }

  /** `everywhere` goes for all worktrees of the repository, `own` for the path alone. */
  protected dropEntries(
    path: string,
    everywhere: readonly EntryName[],
    own: readonly EntryName[],
    mode: DropMode,
    { worktreeOnly, observedAt }: DropOptions = {},
  ): void {
    const commonPath = this.registry.commonPathOf(path)
    const paths = worktreeOnly ? [path] : this.getRepositoryPaths(path)
    const evicted = new Set<EntryName>()
    for (const name of new Set(everywhere)) {
      if (worktreeOnly && path === commonPath && cacheEntries[name].keptPer !== 'path') continue
      if (this.sharedEvictions.wasEvictedAfter(commonPath, name, observedAt)) continue
      for (const each of paths) this.dropEntry(name, each, mode)
      evicted.add(name)
    }
    for (const name of own) if (!evicted.has(name)) this.dropEntry(name, path, mode)
    if (!worktreeOnly) this.sharedEvictions.record(commonPath, evicted)
  }

  protected dropEntry(name: EntryName, path: string, mode: DropMode): void {
    this.#caches.get(name)?.[mode === 'share' ? 'invalidate' : 'delete'](path)
    if (isDropStamped(name)) this.#dropStamps.stamp(name, path)
  }

  protected counts(): Record<string, number> {
    return {
      ...Object.fromEntries(this.#caches.entries().map(([name, store]) => [name, store.size])),
      ...this.registry.counts(),
      statusGenerations: this.#statusGenerations.size,
      closeGenerations: this.#closeGenerations.size,
      currentBranchDroppedAt: this.#dropStamps.count('currentBranchReference'),
      currentUserDroppedAt: this.#dropStamps.count('currentUser'),
      defaultBranchNameDroppedAt: this.#dropStamps.count('defaultBranchName'),
      sharedEvictions: this.sharedEvictions.size,
    }
  }
}
