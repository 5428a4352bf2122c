import { rejectOnAbort } from '#common/async/cancellation.ts'
import type { CacheController } from '#common/collections/promise-cache.ts'
import { normalizeConfigKey } from '../config/config-output.ts'
import type { QmWriteOptions } from '../config/types.ts'
import { normalizePath } from '../paths.ts'
import { getBranchId, localBranchName } from '../records/ref-names.ts'
import { CacheCore, type DropMode, type DropOptions } from './cache-core.ts'
import { resetKindsFor, type CacheResetKind, type RepositoryChange } from './changes.ts'
import { branchPlacementEntries, entriesByResetKind, type EntryName, type EntryValue } from './entries.ts'
import { QmConfigState } from './qm-config-state.ts'
import type { KeyedStore, PathStore } from './stores.ts'

/** Reads through the given path. Where the answer is not to be relied on, it invalidates the controller. */
export type Reader<V> = (path: string, controller: CacheController, signal: AbortSignal) => V | Promise<V>

/** Makes a linked worktree's view of a shared answer. The common path gets the reader's answer as it is. */
export type Mapper<V> = (shared: V, path: string) => V | Promise<V>

export interface ChangeOptions extends DropOptions {
  /** A write of our own, whose announcement reaches the moved worktrees by itself. */
  announced?: boolean
  /** Admin ids of the linked worktrees whose HEAD moved; absent when unknown. */
  movedWorktrees?: readonly string[]
}

/** Keeps the answers of paths that no watcher covers fresh. */
export interface ReadValidator {
  validateBeforeRead(path: string): Promise<void> | undefined
  covers(path: string): boolean
  getResourceUsage(): Record<string, number>
}

type EntryReader<Name extends EntryName> = Reader<EntryValue<Name>>

const statusChanges: readonly RepositoryChange[] = ['index', 'head', 'heads', 'remotes', 'ignores', 'config']

/**
 * What the git engine has read about every repository. Readers of one thing share one process and one answer, what
 * describes a whole repository is read once for all its worktrees, and a change drops only what it made stale.
 */
export class GitCache extends CacheCore {
  readonly qmConfig: QmConfigState = new QmConfigState(this)
  readonly onDidChangeMergeTargets = this.qmConfig.onDidChangeMergeTargets
  readonly #mappedFrom = new WeakMap<Promise<unknown>, Promise<unknown>>()
  readonly #mergeTargetsEvictedOnCheckout = new Map<string, Set<string>>()
  /** Worktree path to the branch that it had checked out when its HEAD moved. */
  readonly #basesOwedOnCheckout = new Map<string, string | undefined>()
  #checkoutGeneration = 0
  #validator: ReadValidator | undefined

  setReadValidator(validator: ReadValidator): void {
    this.#validator = validator
  }

  readsAreValidated(path: string): boolean {
    return this.#validator?.covers(normalizePath(path)) ?? false
  }

  /** Registers the path and drops what changed outside. Every `getOrCreate` and shared read waits for this by itself. */
  validateBeforeRead(repoPath: string): Promise<void> | undefined {
    if (!repoPath) return undefined
    const path = normalizePath(repoPath)
    const closeGeneration = this.getCloseGeneration(path)
    const afterwards = () =>
      // The validation found another repository at the path.
      this.getCloseGeneration(path) === closeGeneration
        ? this.qmConfig.pendingReconcile(path)
        : this.validateBeforeRead(path)
    const validate = () => this.#validator?.validateBeforeRead(path)?.then(afterwards) ?? afterwards()
    return this.ensureRegistered(path)?.then(validate) ?? validate()
  }

  getSharedOrCreate<V>(store: PathStore<V>, path: string, reader: Reader<V>, mapper?: Mapper<V>, signal?: AbortSignal) {
    return this.getSharedOrCreateWithKey(store.keyed, path, '', reader, mapper, { cancellation: signal })
  }

  /** Reads once through the common path. A caller's cancellation ends only that caller's wait. */
  getSharedOrCreateWithKey<V>(
    store: KeyedStore<V>,
    repoPath: string,
    key: string,
    reader: Reader<V>,
    mapper?: Mapper<V>,
    { cancellation, force }: { cancellation?: AbortSignal; force?: boolean } = {},
  ): Promise<V> {
    const path = normalizePath(repoPath)
    const read = (): Promise<V> => {
      const commonPath = this.getCommonPath(path)
      if (force) store.delete(commonPath, key)
      const shared = store.join(commonPath, key, (controller, signal) => reader(commonPath, controller, signal))
      if (!mapper || path === commonPath || cancellation?.aborted) return shared
      // A view is good for exactly as long as the result that it was made from is the one held.
      const own = store.get(path, key)
      if (own && this.#mappedFrom.get(own) === shared) return own
      const derived = shared.then((value) => mapper(value, path))
      this.#mappedFrom.set(derived, shared)
      store.set(path, key, derived)
      return derived
    }
    return rejectOnAbort(this.validateBeforeRead(path)?.then(read) ?? read(), cancellation)
  }

  getRefs(path: string, reader: EntryReader<'refs'>, signal?: AbortSignal) {
    const readAndSeed: typeof reader = async (commonPath, controller, readSignal) => {
      const [stamp, closeGeneration] = [this.getDropStamp(), this.getCloseGeneration(commonPath)]
      const refs = await reader(commonPath, controller, readSignal)
      if (controller.invalidated || this.getCloseGeneration(commonPath) !== closeGeneration) return refs
      const checkouts = new Map<string, string | undefined>()
      for (const { name, worktreePath } of refs) {
        if (worktreePath) checkouts.set(normalizePath(worktreePath), localBranchName(name))
      }
      this.registry.seed(commonPath, [...checkouts.keys()])
      this.#dropBasesOwedOnCheckout(commonPath, checkouts, stamp)
      return refs
    }
    return this.getSharedOrCreate(this.refs, path, readAndSeed, undefined, signal)
  }

  getRefTips(path: string, reader: EntryReader<'refTips'>, signal?: AbortSignal) {
    return this.getSharedOrCreate(this.refTips, path, reader, undefined, signal)
  }

  getBranches(
    path: string,
    reader: EntryReader<'branches'>,
    mapper: Mapper<EntryValue<'branches'>>,
    signal?: AbortSignal,
  ) {
    return this.getSharedOrCreate(this.branches, path, reader, mapper, signal)
  }

  getSharedBranches(path: string, reader: EntryReader<'sharedBranches'>, signal?: AbortSignal) {
    return this.getSharedOrCreate(this.sharedBranches, path, reader, undefined, signal)
  }

  /** Whether later readers get this very list too. */
  isSharedBranchesKept(path: string, list: EntryValue<'sharedBranches'>): boolean {
    const held = this.sharedBranches.peek(this.getCommonPath(path))
    return typeof held === 'object' && held.value === list
  }

  getWorktrees(path: string, reader: EntryReader<'worktrees'>, options?: { force?: boolean }, signal?: AbortSignal) {
    const readOptions = { cancellation: signal, force: options?.force }
    return this.getSharedOrCreateWithKey(this.worktrees.keyed, path, '', reader, undefined, readOptions)
  }

  getBaseBranchName(path: string, branch: string, reader: EntryReader<'baseBranchName'>, cancellation?: AbortSignal) {
    return this.getSharedOrCreateWithKey(this.baseBranchName, path, branch, reader, undefined, { cancellation })
  }

  getAheadOfBaseConfigKey(path: string, reader: EntryReader<'aheadOfBaseConfigKey'>, cancellation?: AbortSignal) {
    return this.aheadOfBaseConfigKey.getOrCreate(path, (...read) => reader(path, ...read), { cancellation })
  }

  getAheadOfBaseConfigListing(path: string, reader: EntryReader<'aheadOfBaseConfigListing'>, signal?: AbortSignal) {
    return this.getSharedOrCreate(this.aheadOfBaseConfigListing, path, reader, undefined, signal)
  }

  getConfigListing(path: string, reader: EntryReader<'configListing'>) {
    return this.getSharedOrCreate(this.configListing, path, reader)
  }

  getBranchMetadataMap(path: string, reader: EntryReader<'branchMetadataMap'>) {
    return this.getSharedOrCreate(this.branchMetadataMap, path, reader)
  }

  getInitialCommitSha(path: string, reader: EntryReader<'initialCommitSha'>, cancellation?: AbortSignal) {
    return this.initialCommitSha.getOrCreate(path, (...read) => reader(path, ...read), { cancellation })
  }

  getMergeTarget(path: string, key: string, reader: EntryReader<'mergeTargets'>, cancellation?: AbortSignal) {
    const readAndNote: typeof reader = async (commonPath, controller, signal) => {
      const [checkouts, closes] = [this.#checkoutGeneration, this.getCloseGeneration(path)]
      const entry = await reader(commonPath, controller, signal)
      if (!entry.evictOnCheckout) return entry
      if (checkouts !== this.#checkoutGeneration || closes !== this.getCloseGeneration(path)) controller.invalidate()
      else this.#mergeTargetsEvictedOnCheckout.getOrInsert(commonPath, new Set()).add(key)
      return entry
    }
    return this.getSharedOrCreateWithKey(this.mergeTargets, path, key, readAndNote, undefined, { cancellation })
  }

  getBranchMergedStatus(
    path: string,
    key: string,
    reader: EntryReader<'branchMergedStatus'>,
    cancellation?: AbortSignal,
  ) {
    const rebind: Mapper<EntryValue<'branchMergedStatus'>> = (status, repoPath) => {
      const local = status.localBranchOnly
      if (!local) return status
      return { ...status, localBranchOnly: { ...local, repoPath, id: getBranchId(repoPath, local.remote, local.name) } }
    }
    return this.getSharedOrCreateWithKey(this.branchMergedStatus, path, key, reader, rebind, { cancellation })
  }

  /** Never starts a read. */
  peekDefaultBranchName(path: string, remote: string): Promise<string | undefined> | undefined {
    return this.defaultBranchName.get(path, remote) ?? this.defaultBranchName.get(this.getCommonPath(path), remote)
  }

  /** Turns changes into drops, and answers the reset kinds that it applied. */
  applyRepositoryChanges(
    repoPath: string,
    repositoryChanges: Iterable<RepositoryChange>,
    mode: DropMode,
    options: ChangeOptions = {},
  ): CacheResetKind[] {
    const path = normalizePath(repoPath)
    const changes = new Set(repositoryChanges)
    if (statusChanges.some((change) => changes.has(change))) this.raiseStatusGeneration(path)
    if (changes.has('head') || changes.has('worktreeHead')) this.evictMergeTargetsOnCheckout(path)
    if (changes.has('worktreeHead') && !options.worktreeOnly) this.#handleMovedWorktrees(path, mode, options)
    const kinds = resetKindsFor(changes)
    if (kinds.length > 0) this.dropKinds(path, kinds, mode, options)
    if (changes.has('qmConfig') && !options.worktreeOnly) this.qmConfig.handleChanged(path)
    return kinds
  }

  /** For changes that were made outside, and seen by a watcher or a validation. */
  onRepositoryChanged(path: string, repositoryChanges: Iterable<RepositoryChange>, options?: ChangeOptions): void {
    const changes = new Set(repositoryChanges)
    if (changes.has('unknown') || changes.has('closed')) this.evictCaches(path)
    this.applyRepositoryChanges(path, changes, 'share', options)
  }

  /** For a linked worktree's own git directory, when the common one is known to be looked after. */
  applyLinkedWorktreeChanges(path: string, changes: Iterable<RepositoryChange>, mode: DropMode): void {
    this.applyRepositoryChanges(path, changes, mode, { worktreeOnly: true })
  }

  /** Without a path the global configuration changed, and so that of every repository. */
  deleteConfig(path: string | undefined, key: string): void {
    if (path === undefined) {
      for (const name of entriesByResetKind.config) this[name].clear()
      return this.onDropped(undefined, ['currentUser'])
    }
    const normalKey = normalizeConfigKey(key)
    for (const each of this.getRepositoryPaths(path)) this.configKeys.invalidate(each, normalKey)
    const derived = entriesByResetKind.config.filter((name) => name !== 'configKeys')
    this.dropEntries(normalizePath(path), derived, [], 'share')
  }

  deleteQmConfig(path: string, key: string, options?: QmWriteOptions): void {
    this.deleteQmConfigMap(path)
    this.qmConfig.cascadeKeyChange(this.getCommonPath(path), key, options?.skipInvalidation)
  }

  deleteQmConfigMap(path: string): void {
    this.qmConfigMap.invalidate(this.getCommonPath(path))
  }

  deleteBaseBranchName(path: string, branch: string): void {
    for (const each of this.getRepositoryPaths(path)) this.baseBranchName.delete(each, branch)
  }

  /** Only while the stored entry is the one that was found stale; a newer one stays. */
  deleteMergeTarget(path: string, key: string, stale: EntryValue<'mergeTargets'>): void {
    const commonPath = this.getCommonPath(path)
    const held = this.mergeTargets.peek(commonPath, key)
    if (typeof held === 'object' && held.value === stale) this.mergeTargets.delete(commonPath, key)
  }

  /** Without a path, in every repository. */
  evictMergeTargetsOnCheckout(path?: string): void {
    this.#checkoutGeneration++
    const owed = this.#mergeTargetsEvictedOnCheckout
    for (const commonPath of path === undefined ? [...owed.keys()] : [this.getCommonPath(path)]) {
      for (const key of owed.get(commonPath) ?? []) this.mergeTargets.delete(commonPath, key)
      owed.delete(commonPath)
    }
  }

  /**
   * Drops what is known of the current branches of the repository's other linked worktrees; with `withoutAdminIdOnly`,
   * of those that no admin id can name.
   */
  dropLinkedCurrentBranches(path: string, withoutAdminIdOnly = false): void {
    const commonPath = this.getCommonPath(path)
    const registered = this.getWorktreePaths(commonPath).filter(
      (each) => !withoutAdminIdOnly || this.getLinkedWorktreeId(each) === undefined,
    )
    for (const each of [...registered, ...this.registry.seededOf(commonPath)]) {
      if (each !== normalizePath(path) && each !== commonPath) this.#dropCurrentBranch(each)
    }
  }

  override reset(): void {
    super.reset()
    this.qmConfig.reset()
    this.#mergeTargetsEvictedOnCheckout.clear()
    this.#basesOwedOnCheckout.clear()
  }

  getResourceUsage(): Record<string, number> {
    const counts = {
      ...this.counts(),
      qmConfigSnapshots: this.qmConfig.size,
      mergeTargetsEvictedOnCheckout: this.#mergeTargetsEvictedOnCheckout.size,
      basesOwedOnCheckout: this.#basesOwedOnCheckout.size,
    }
    return {
      ...Object.fromEntries(Object.entries(counts).map(([name, count]) => [`cache.${name}.entries.count`, count])),
      ...this.#validator?.getResourceUsage(),
    }
  }

  protected onUnregistered(path: string, commonPath: string, wasLast: boolean): void {
    this.#basesOwedOnCheckout.delete(path)
    if (!wasLast) return
    this.qmConfig.forget(commonPath)
    this.#mergeTargetsEvictedOnCheckout.delete(commonPath)
    for (const seeded of this.registry.seededOf(commonPath)) {
      this.#dropCurrentBranch(seeded)
      this.#basesOwedOnCheckout.delete(seeded)
    }
    this.registry.seed(commonPath, [])
  }

  #handleMovedWorktrees(path: string, mode: DropMode, { announced, movedWorktrees = [], observedAt }: ChangeOptions) {
    if (!announced) {
      this.dropLinkedCurrentBranches(path, movedWorktrees.length > 0)
      for (const each of this.getRepositoryPaths(path)) {
        if (movedWorktrees.includes(this.getLinkedWorktreeId(each) ?? '')) this.#dropCurrentBranch(each)
      }
    }
    // The path's own move comes with `head`, which drops the same.
    const onlyItself = movedWorktrees.length === 1 && movedWorktrees[0] === this.getLinkedWorktreeId(path)
    if (!onlyItself) this.dropEntries(path, branchPlacementEntries, [], mode, { observedAt })
  }

  #dropCurrentBranch(path: string) {
    const held = this.currentBranchReference.peek(path)
    if (!this.#basesOwedOnCheckout.has(path)) {
      this.#basesOwedOnCheckout.set(path, typeof held === 'object' ? held.value?.name : undefined)
    }
    for (const name of entriesByResetKind.branch) this.dropEntry(name, path, 'share')
  }

  /** A checkout tells where a branch came from, so the base inferred before it may be wrong now. */
  #dropBasesOwedOnCheckout(commonPath: string, checkouts: Map<string, string | undefined>, stamp: number) {
    for (const [path, owed] of this.#basesOwedOnCheckout) {
      const branch = checkouts.get(path)
      if (branch === undefined || this.isDroppedSince('currentBranchReference', path, stamp)) continue
      if (branch !== owed) this.deleteBaseBranchName(commonPath, branch)
      this.#basesOwedOnCheckout.delete(path)
    }
  }
}
