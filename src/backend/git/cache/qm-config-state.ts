/*
 * Keeps a snapshot of the branch keys in the qm config file for each common path, and uses it to
 * limit what a change of that file costs. Our own writes move the snapshot forward in
 * `recordWrite`, while `handleChanged` hands the current snapshot to the reconciler.
 * `reconcileMap` compares such an earlier snapshot with the values read from the file. Changed
 * metadata keys are patched into cached branches, and keys that name a branch drop entries and
 * fire the event. Where no comparison is possible, everything derived is cleared.
 */
import { Emitter } from '#backend/foundation/events/emitter.ts'
import { normalizeConfigKey, splitBranchKey } from '../config/config-output.ts'
import type { QmWriteOptions } from '../config/types.ts'
import {
  applyBranchMetadataKey,
  isBranchMetadataKey,
  type _GitBranch,
  type GitBranchMetadata,
} from '../records/branch.ts'
import type { CacheCore } from './cache-core.ts'
import { branchFields, namesBranch } from '../records/qm-keys.ts'

/** The branch keys of a qm config file with their values. */
export type QmConfigSnapshot = ReadonlyMap<string, string>

export type QmConfigReconciler = (
  path: string,
  snapshot: QmConfigSnapshot | undefined,
) => 'deferred' | Promise<'reconciled' | 'failed'>

export interface MergeTargetsChange {
  /** The common path. */
  repoPath: string
  /** Branch names; absent for all branches. */
  refs?: ReadonlySet<string>
}

export interface BranchMetadataChange {
  branch: string
  key: string
  value: string | undefined
}

/**
 * Keys that `splitBranchKey` does not accept are left out, so later code can split any snapshot
 * key without checking the result.
 */
const snapshotOf = (values: ReadonlyMap<string, string>) => new Map([...values].filter(([key]) => splitBranchKey(key)))

/** What the cache derives from each repository's qm config file, kept in step key by key. */
export class QmConfigState {
  readonly #cache: CacheCore
  readonly #snapshots = new Map<string, QmConfigSnapshot>()
  readonly #reconciling = new Map<string, Promise<void>>()
  readonly #mergeTargetsChanged = new Emitter<MergeTargetsChange>()
  readonly onDidChangeMergeTargets = this.#mergeTargetsChanged.event
  reconciler: QmConfigReconciler | undefined

  constructor(cache: CacheCore) {
    this.#cache = cache
  }

  get size(): number {
    return this.#snapshots.size
  }

  getSnapshot(path: string): QmConfigSnapshot | undefined {
    return this.#snapshots.get(this.#cache.getCommonPath(path))
  }

  /** Whether a write of this key must read the file first, to have something to compare with. */
  needsSnapshot(path: string, key: string): boolean {
    return splitBranchKey(key) !== undefined && !this.getSnapshot(path)
  }

  /** The first read of the file is what later changes are compared with. */
  ensureSnapshot(path: string, values: ReadonlyMap<string, string>): void {
    if (!this.getSnapshot(path)) this.#snapshots.set(this.#cache.getCommonPath(path), snapshotOf(values))
  }

  /** While it runs, what is derived from the file may be stale. */
  pendingReconcile(path: string): Promise<void> | undefined {
    return this.#reconciling.get(this.#cache.getCommonPath(path))
  }

  /**
   * A reconciler that is absent, throws or returns nothing leads to full clearing; a promise is
   * kept for `pendingReconcile` to hand out.
   */
  handleChanged(path: string): void {
    const commonPath = this.#cache.getCommonPath(path)
    let outcome: ReturnType<QmConfigReconciler> | undefined
    try {
      outcome = this.reconciler?.(path, this.#snapshots.get(commonPath))
    } catch {
      // As without a reconciler.
    }
    if (outcome === 'deferred') return
    if (!outcome) {
      this.#cache.qmConfigMap.delete(commonPath)
      return this.clearDerived(commonPath)
    }
    const reconciling = outcome
      .catch(() => 'failed')
      .then((result) => {
        // A second change during the read replaces this promise in the map. The older one must not
        // remove the newer when it settles, or readers would stop waiting too early.
        if (this.#reconciling.get(commonPath) === reconciling) this.#reconciling.delete(commonPath)
        if (result === 'failed') this.clearDerived(commonPath)
      })
    this.#reconciling.set(commonPath, reconciling)
  }

  /** Notes a write of our own, so that the watcher's report of it finds no difference. */
  recordWrite(path: string, key: string, value: string | undefined, { announce = true } = {}): void {
    const commonPath = this.#cache.getCommonPath(path)
    const normalKey = normalizeConfigKey(key)
    const named = splitBranchKey(normalKey)
    const snapshot = this.#snapshots.get(commonPath)
    // Without a snapshot there is nothing to keep in step, and an equal value is no change, so
    // neither fires an event.
    if (!named || !snapshot || snapshot.get(normalKey) === value) return
    // This must be a copy: a reconcile under way may still hold the old map as its `prior`, and
    // `reconcileMap` recognizes our write by the difference between the two.
    this.#snapshots.set(commonPath, withValue(new Map(snapshot), normalKey, value))
    if (announce && namesBranch(named.field)) {
      this.#mergeTargetsChanged.fire({ repoPath: commonPath, refs: new Set([named.branch]) })
    }
  }

  /** Answers whether anything derived has changed. */
  reconcileMap(path: string, prior: QmConfigSnapshot | undefined, values: ReadonlyMap<string, string>): boolean {
    const commonPath = this.#cache.getCommonPath(path)
    // `stored` is ahead of `prior` when we wrote during the read; it falls back to `prior` when
    // the snapshot was forgotten meanwhile.
    const stored = this.#snapshots.get(commonPath) ?? prior
    const next = snapshotOf(values)
    this.#snapshots.set(commonPath, next)
    if (!prior || !stored) {
      this.clearDerived(commonPath)
      return true
    }

    const refs = new Set<string>()
    const metadata: BranchMetadataChange[] = []
    // All three key sets are needed: a removed key is missing from `next`, and one that we have
    // just added may be in `stored` alone.
    for (const key of new Set([...prior.keys(), ...stored.keys(), ...next.keys()])) {
      // With prior 1, stored 2 and a file that was read as 1, `next` is corrected to 2 and nothing
      // is announced. With prior and stored both 1 and the file at 3, the change came from
      // elsewhere and is handled by its field.
      const { branch, field } = splitBranchKey(key)!
      // We wrote this key while the file was being read.
      if (stored.get(key) !== prior.get(key)) withValue(next, key, stored.get(key))
      else if (next.get(key) === prior.get(key)) continue
      else if (isBranchMetadataKey(field)) metadata.push({ branch, key: field, value: next.get(key) })
      else if (namesBranch(field)) {
        this.cascadeKeyChange(commonPath, key)
        refs.add(branch)
      }
    }
    this.patchBranchMetadata(commonPath, metadata)
    if (refs.size > 0) this.#mergeTargetsChanged.fire({ repoPath: commonPath, refs })
    return refs.size > 0 || metadata.length > 0
  }

  cascadeKeyChange(commonPath: string, key: string, skip: QmWriteOptions['skipInvalidation'] = []): void {
    const named = splitBranchKey(key)
    if (!named || !namesBranch(named.field)) return
    for (const path of this.#cache.getRepositoryPaths(commonPath)) {
      if (named.field === branchFields.mergeBase && !skip.includes('baseBranchName')) {
        this.#cache.baseBranchName.delete(path, named.branch)
      }
      // The closing `|` ends the branch name: the prefix `feat|` matches the keys of `feat` but
      // not those of `feat-2`.
      if (!skip.includes('branchOverviews')) this.#cache.branchOverviews.invalidateByKeyPrefix(path, `${named.branch}|`)
    }
  }

  /** Changes every cached copy in place where that is possible: noting an access must not cost a new list of branches. */
  patchBranchMetadata(path: string, changes: readonly BranchMetadataChange[]): void {
    if (changes.length === 0) return
    const commonPath = this.#cache.getCommonPath(path)
    // Sets, because several caches may hold the same metadata object.
    const wanted = new Map(changes.map(({ branch }) => [branch, new Set<GitBranchMetadata>()]))
    // The copies are gathered before the first one is changed. If one is out of reach, all are
    // dropped, so that the caches cannot disagree.
    if (!this.#collectBranchMetadata(commonPath, wanted)) return this.#dropBranchMetadata(commonPath)
    for (const { branch, key, value } of changes) {
      for (const metadata of wanted.get(branch)!) applyBranchMetadataKey(metadata, key, value)
    }
  }

  /**
   * The event carries no `refs`, which stands for all branches, since it is not known here which
   * keys differ.
   */
  clearDerived(commonPath: string): void {
    this.#cache.evictShared('baseBranchName', commonPath)
    this.#cache.evictShared('branchOverviews', commonPath)
    this.#dropBranchMetadata(commonPath)
    this.#mergeTargetsChanged.fire({ repoPath: commonPath })
  }

  forget(commonPath: string): void {
    this.#snapshots.delete(commonPath)
  }

  reset(): void {
    this.#snapshots.clear()
    this.reconciler = undefined
  }

  #dropBranchMetadata(commonPath: string) {
    for (const name of ['branchMetadataMap', 'sharedBranches', 'branches', 'branch', 'worktrees'] as const) {
      this.#cache.evictShared(name, commonPath)
    }
  }

  /** Answers whether every copy was found. */
  #collectBranchMetadata(commonPath: string, wanted: Map<string, Set<GitBranchMetadata>>): boolean {
    const cache = this.#cache
    const map = cache.branchMetadataMap.peek(commonPath)
    // A read still running may deliver metadata from before the change, and there is no value yet
    // to patch.
    if (map === 'pending') return false
    for (const [name, copies] of map ? wanted : []) {
      const metadata = map?.value.get(name)
      if (!metadata) return false
      copies.add(metadata)
    }
    const collect = (branch: _GitBranch | undefined) => {
      const copies = branch && !branch.remote && !branch.detached && wanted.get(branch.name)
      // A branch that nobody asked for counts as found. A wanted one without metadata does not,
      // which makes the caller drop everything.
      return !copies || (branch.metadata !== undefined && copies.add(branch.metadata))
    }
    // A cache that holds nothing has no copy to miss; only a pending read or a branch that fails
    // `collect` gives false.
    const inAll = <V>(held: { value: V } | 'pending' | undefined, list: (value: V) => (_GitBranch | undefined)[]) =>
      held !== 'pending' && (!held || list(held.value).every(collect))
    return cache
      .getRepositoryPaths(commonPath)
      .every(
        (path) =>
          inAll(cache.sharedBranches.peek(path), (page) => page.values) &&
          inAll(cache.branches.peek(path), (page) => page.values) &&
          inAll(cache.branch.peek(path), (branch) => [branch]) &&
          inAll(cache.worktrees.peek(path), (worktrees) => worktrees.map(({ branch }) => branch)),
      )
  }
}

function withValue(values: Map<string, string>, key: string, value: string | undefined) {
  if (value === undefined) values.delete(key)
  else values.set(key, value)
  return values
}
