/*
 * Lays down in one table which answers the git cache holds, of what type and within what limits,
 * and in a second table which of them go stale together. A repository change reaches the stores in
 * two steps: `resetKindsFor` turns it into reset kinds, and `entriesByResetKind` turns those into
 * names of entries to drop. Store types and the list of names are derived from the first table, so
 * an entry is declared once. The compiler does not notice an entry that stands in no reset row; no
 * reset by kind drops such an entry.
 */
import type { EntryLifetime } from '#common/collections/promise-cache.ts'
import type { ConflictCheckResult } from '#common/git/conflict-check.ts'
import type { GitUser, QmConfigMap } from '../config/types.ts'
import type { IgnoreFilter } from '../ignore/ignore-filter.ts'
import type { GitDir } from '../process/git-dir-files.ts'
import type { GitResult } from '../process/run-options.ts'
import type { BranchMergedStatus, MergeTargetEntry } from '../providers/bases/types.ts'
import type { ResolvedRevision } from '../providers/revision/types.ts'
import type { _GitRemote } from '../records/remote.ts'
import type { ReachabilityRef } from '../providers/commits/types.ts'
import type { GitStash } from '../providers/stash/stash.ts'
import type { _GitTag } from '../records/tag.ts'
import type { _GitBranch, GitBranchMetadata } from '../records/branch.ts'
import type { GitRefTip, RefRecord } from '../records/ref-record.ts'
import type { GitBranchReference } from '../records/reference.ts'
import type { GitWorktree } from '../records/worktree.ts'
import type { CacheResetKind } from './changes.ts'
import { KeyedStore, PathStore, ValueStore, type BeforeRead, type Store } from './stores.ts'

/** `common`: once for all worktrees. `both`: read once, and each worktree holds its own view of it. */
type KeptPer = 'path' | 'common' | 'both'

/**
 * Pairs a store's factory with the scope of its values. The table holds factories rather than
 * stores, so it can be built when the module loads, before there is a cache to take the
 * `beforeRead` hook from.
 */
interface Entry<S extends Store> {
  /**
   * Only a declaration: nothing in this module acts on it. It has to agree with how the cache
   * reads the entry: `refs`, for one, is `common` because `getRefs` stores it under the common
   * path.
   */
  keptPer: KeptPer
  /**
   * Each call makes a new, empty store, so caches made from this one table share no values.
   */
  create(beforeRead: BeforeRead): S
}

/**
 * One value for each path. `V` occurs only in the result, so it cannot be inferred and each use
 * has to spell it out, as `single<string>()` does.
 */
const single = <V>(keptPer: KeptPer = 'path', lifetime?: EntryLifetime): Entry<PathStore<V>> => ({
  keptPer,
  // Without a lifetime this passes undefined, and the entry has no age limit from this table.
  create: (beforeRead) => new PathStore(beforeRead, lifetime),
})
/**
 * Many values for each path, told apart by a key. The capacity comes before the lifetime, so an
 * entry that needs only a lifetime still has to write the default out, as `configKeys` does with
 * 1000. Costly or large answers get less, such as 20 for `contributors`.
 */
const keyed = <V>(keptPer: KeptPer = 'path', capacity = 1000, lifetime?: EntryLifetime): Entry<KeyedStore<V>> => ({
  keptPer,
  // Spreading an undefined lifetime adds nothing, so the options are then the capacity alone.
  create: (beforeRead) => new KeyedStore(beforeRead, { capacity, ...lifetime }),
})
/**
 * Takes neither the `beforeRead` hook nor a lifetime, so such a store cannot wait for a validation
 * by itself. Its values go when something drops them by name, as the `config` row does with
 * `currentUser`.
 */
const plain = <V>(): Entry<ValueStore<V>> => ({ keptPer: 'path', create: () => new ValueStore() })

/** Nobody watches the files that the person's configuration includes; this is how long a change of them can go unseen. */
const configLifetime: EntryLifetime = { createTTL: 30_000 }

/** Everything that the git cache holds. */
export const cacheEntries = {
  aheadOfBaseConfigKey: single<string>('path', configLifetime),
  aheadOfBaseConfigListing: single<string>('common', configLifetime),
  baseBranchName: keyed<string | undefined>('both'),
  bestRemotes: single<_GitRemote[]>(),
  blame: keyed<unknown>('path', 50),
  branch: single<_GitBranch | undefined>(),
  branches: single<{ values: _GitBranch[] }>('both'),
  branchMergedStatus: keyed<BranchMergedStatus>('both'),
  branchMetadataMap: single<Map<string, GitBranchMetadata>>('common'),
  /** The key begins with the branch's name and a bar. */
  branchOverviews: keyed<unknown>(),
  commit: keyed<unknown>(),
  /** What git says of commits that are named by their hashes. The key holds what can change that, so no reset drops it. */
  commitAnswers: keyed<GitResult<string | Buffer>>('common'),
  commitCount: keyed<number>(),
  configKeys: keyed<string | undefined>('path', 1000, configLifetime),
  configListing: single<ReadonlyMap<string, string[]>>('common', configLifetime),
  configPatterns: keyed<ReadonlyMap<string, string[]>>('path', 1000, configLifetime),
  conflictDetection: keyed<ConflictCheckResult>(),
  contributors: keyed<unknown>('path', 20),
  contributorsLite: keyed<unknown>('path', 20),
  contributorsStats: keyed<unknown>('path', 20),
  currentBranchReference: single<GitBranchReference | undefined>(),
  /** Null: nobody is configured. */
  currentUser: plain<GitUser | null>(),
  defaultBranchName: keyed<string | undefined>(),
  diff: keyed<unknown>('path', 50),
  emptyTreeSha: single<string>(),
  fileExistence: keyed<boolean>(),
  fileLog: keyed<unknown>('path', 50),
  gitDir: plain<GitDir>(),
  gitIgnore: plain<IgnoreFilter>(),
  gitResults: keyed<GitResult<string | Buffer>>('path', 500),
  ignoreRevsFile: single<string | undefined>(),
  initialCommitSha: single<string | undefined>(),
  lastFetched: single<number | undefined>(),
  leftRightCommitCount: keyed<{ left: number; right: number }>(),
  logShas: keyed<string[]>('path', 100),
  mergeBase: keyed<string | undefined>(),
  /** An entry knows what it depends on and is checked by its reader, so no change of refs drops it. */
  mergeTargets: keyed<MergeTargetEntry>('common'),
  patchIds: keyed<string | undefined>('path', 10_000),
  pausedOperationStatus: single<unknown>(),
  qmConfigMap: single<QmConfigMap>('common'),
  reachability: keyed<{ refs: ReachabilityRef[] }>(),
  refs: single<RefRecord[]>('common'),
  refTips: single<GitRefTip[]>('common'),
  remotes: single<_GitRemote[]>(),
  resolvedRevisions: keyed<ResolvedRevision>(),
  sharedBranches: single<{ values: _GitBranch[] }>('both'),
  stashes: single<GitStash>(),
  superprojects: single<string | undefined>(),
  tags: single<_GitTag[]>(),
  trackedPaths: keyed<unknown>(),
  worktrees: single<GitWorktree[]>('both'),
}

/**
 * The cache reaches its stores by these names as properties, such as `this.refs`, so renaming an
 * entry also renames the property that its readers use.
 */
export type EntryName = keyof typeof cacheEntries
/**
 * Reads each store's type off its own factory. Changing an entry from `single` to `keyed`
 * therefore shows up as a type error wherever it is still read without a key.
 */
export type CacheStores = { readonly [Name in EntryName]: ReturnType<(typeof cacheEntries)[Name]['create']> }
/**
 * The type that a reader of the entry has to produce: for `commitCount` it is number. A store that
 * fits neither pattern gives `never`, which keeps it from being used with the cache's generic
 * readers.
 */
export type EntryValue<Name extends EntryName> = CacheStores[Name] extends PathStore<infer V> | KeyedStore<infer V>
  ? V
  : never

/**
 * `Object.keys` is typed as plain strings. The cast holds because the table is a literal whose
 * keys are exactly the entry names.
 */
export const entryNames = Object.keys(cacheEntries) as EntryName[]

/** Answers that may name any ref. */
const byRevision: EntryName[] = [
  'commit',
  'commitCount',
  'conflictDetection',
  'fileExistence',
  'gitResults',
  'leftRightCommitCount',
  'logShas',
  'mergeBase',
  'reachability',
  'resolvedRevisions',
]

/** What says which branch is checked out in which worktree. */
export const branchPlacementEntries: readonly EntryName[] = ['refs', 'sharedBranches', 'branches', 'worktrees']

/**
 * The record type demands a row for each reset kind, so a new kind does not compile without one.
 * For example, a change of `index` gives the kinds `blame`, `diff`, `fileLog` and `tracking`,
 * which together drop `blame`, `ignoreRevsFile`, `diff`, `fileLog`, `trackedPaths`,
 * `fileExistence`, `resolvedRevisions` and `gitResults`. Rows may overlap, since dropping an entry
 * twice does no harm. The `config` row has a second use: `deleteConfig` clears the entries in it
 * for all repositories when the global configuration changes. The `branch` row is also what
 * `GitCache` walks when another worktree's HEAD moved.
 */
export const entriesByResetKind: Record<CacheResetKind, readonly EntryName[]> = {
  blame: ['blame', 'ignoreRevsFile'],
  branch: [
    'branch',
    'currentBranchReference',
    'pausedOperationStatus',
    'aheadOfBaseConfigKey',
    'initialCommitSha',
    ...byRevision,
  ],
  branches: [
    ...branchPlacementEntries,
    ...byRevision,
    'refTips',
    'branch',
    'currentBranchReference',
    'baseBranchName',
    'branchMergedStatus',
    'branchOverviews',
    'defaultBranchName',
    'initialCommitSha',
  ],
  config: [
    'aheadOfBaseConfigKey',
    'aheadOfBaseConfigListing',
    'bestRemotes',
    'configKeys',
    'configListing',
    'configPatterns',
    'currentUser',
    'gitIgnore',
    'gitResults',
    'ignoreRevsFile',
    'remotes',
  ],
  contributors: ['contributors', 'contributorsLite', 'contributorsStats'],
  diff: ['diff'],
  fileLog: ['fileLog'],
  gitignore: ['gitIgnore'],
  lastFetched: ['lastFetched'],
  providers: ['remotes', 'bestRemotes'],
  qmConfig: ['qmConfigMap', 'branchMetadataMap', 'baseBranchName', 'branchOverviews'],
  remotes: ['remotes', 'bestRemotes', 'defaultBranchName', 'refs', 'refTips', ...byRevision],
  stashes: ['stashes', ...byRevision],
  status: ['pausedOperationStatus', 'fileExistence', 'trackedPaths', 'gitResults'],
  tags: ['tags', 'refs', 'refTips', ...byRevision],
  tracking: ['trackedPaths', 'fileExistence', 'resolvedRevisions', 'gitResults'],
  worktreeList: ['worktrees'],
  worktrees: ['worktrees'],
}

/** Resetting any other kind concerns what all worktrees share, and so drops from all of them. */
export const worktreeOwnKinds: ReadonlySet<CacheResetKind> = new Set([
  'blame',
  'branch',
  'diff',
  'fileLog',
  'status',
  'tracking',
] as const)
