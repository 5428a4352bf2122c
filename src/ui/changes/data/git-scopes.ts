import type { Query } from '@tanstack/react-query'
import type { GitChangeScope } from '#common/git/change-scopes.ts'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

export interface WorkingTreeChange {
  /** `files`: the index is as it was. `any`: what is staged may have changed as well. */
  workingTree?: 'files' | 'any'
  /** The counts of the worktree come by themselves. */
  leaveOutSignals?: boolean
}

type KeysOf = (repoPath: string) => CacheKey[]

/** The starts of the keys of all reads that such a change makes untrue. What is read of a commit stays true. */
export function queryKeysForGitScope(
  repoPath: string,
  scope: GitChangeScope,
  { workingTree = 'any', leaveOutSignals = false }: WorkingTreeChange = {},
): CacheKey[] {
  if (scope === 'working-tree') {
    const keys = [
      ...(workingTree === 'files' ? fileKeys : workingStateKeys)(repoPath),
      queryKeys.gitUntrackedFolderFilesRoot(repoPath),
    ]
    return leaveOutSignals ? without(keys, [queryKeys.worktreeSignals(repoPath)]) : keys
  }
  const keysOf: KeysOf | undefined = Object.hasOwn(keysOfScope, scope) ? keysOfScope[scope] : undefined
  if (!keysOf) throw new Error(`Unhandled git change scope: ${scope}`)
  return keysOf(repoPath)
}

const textOf = (key: CacheKey) => JSON.stringify(key)
const unique = (keys: CacheKey[]) => [...new Map(keys.map((key) => [textOf(key), key])).values()]
const without = (keys: CacheKey[], left: CacheKey[]) => {
  const texts = new Set(left.map(textOf))
  return keys.filter((key) => !texts.has(textOf(key)))
}

const syncKeys: KeysOf = (path) => [
  queryKeys.syncDetectRoot(path),
  queryKeys.syncLandedOnTargetRoot(path),
  queryKeys.syncLandedRoot(path),
  queryKeys.syncConflictPreviewRoot(path),
  queryKeys.syncStatusRoot(path),
  queryKeys.syncBaseCandidates(path),
]

/** The worktree's own state: what is changed and staged, and a paused operation. */
export const workingStateKeys: KeysOf = (path) => [
  queryKeys.gitStatus(path),
  queryKeys.gitOperation(path),
  queryKeys.worktreeSignals(path),
  queryKeys.gitWorktrees(path),
  queryKeys.gitDiffStaged(path),
  queryKeys.gitDiffUnstaged(path),
  queryKeys.gitDiffWorking(path),
  ...['staged', 'unstaged', 'worktree', 'base', 'working'].map((kind) => queryKeys.gitFileContentsRoot(path, kind)),
  queryKeys.gitDiffBaseRoot(path),
  queryKeys.gitMergeBaseRoot(path),
  queryKeys.prLaunchStatesBatchPrefix(),
  queryKeys.syncDetectRoot(path),
  queryKeys.syncConflictPreviewRoot(path),
  queryKeys.syncStatusRoot(path),
  queryKeys.syncBaseCandidates(path),
]

/** Files of the working tree alone: neither commits nor the index have moved. */
const fileKeys: KeysOf = (path) => [
  queryKeys.gitStatus(path),
  queryKeys.worktreeSignals(path),
  queryKeys.gitDiffUnstaged(path),
  queryKeys.gitDiffWorking(path),
  ...['unstaged', 'worktree', 'base', 'working'].map((kind) => queryKeys.gitFileContentsRoot(path, kind)),
  queryKeys.gitDiffBaseRoot(path),
]

const worktreeStateKeys: KeysOf = (path) => [
  ...workingStateKeys(path),
  queryKeys.gitUntrackedFolderFilesRoot(path),
  queryKeys.gitTrackedRoot(path),
  queryKeys.gitIgnoredEntries(path),
  queryKeys.gitFolderHoldsIgnoredRoot(path),
]

export const refsScopeKeys: KeysOf = (path) => [
  queryKeys.gitStatus(path),
  queryKeys.gitPublishTarget(path),
  queryKeys.worktreeSignals(path),
  queryKeys.gitWorktrees(path),
  queryKeys.gitLogScopedRoot(path),
  queryKeys.gitLastCommit(path),
  queryKeys.gitHeadPushed(path),
  queryKeys.gitBranches(path),
  queryKeys.branchInventoryRoot(),
  queryKeys.gitStashes(path),
  queryKeys.gitDiffBaseRoot(path),
  queryKeys.gitFileContentsRoot(path, 'base'),
  queryKeys.gitMergeBaseRoot(path),
  queryKeys.prLaunchStatesBatchPrefix(),
  ...syncKeys(path),
  queryKeys.gitMergeTargetStateRoot(path),
]

/** Refs that this worktree's branch isn't measured against: they are only listed, or stand beside its commits. */
const sharedRefsKeys: KeysOf = (path) => [
  queryKeys.gitWorktrees(path),
  queryKeys.gitHeadPushed(path),
  queryKeys.gitLogScopedRoot(path),
  queryKeys.gitBranches(path),
  queryKeys.branchInventoryRoot(),
  queryKeys.gitStashes(path),
  queryKeys.prLaunchStatesBatchPrefix(),
  ...syncKeys(path),
  queryKeys.gitMergeTargetStateRoot(path),
]

/** The worktree's own commits are the same as before. */
const baseRefsKeys: KeysOf = (path) => without(refsScopeKeys(path), [queryKeys.gitLastCommit(path)])

export const configScopeKeys: KeysOf = (path) => [
  queryKeys.gitRemotes(path),
  queryKeys.gitHeadPushed(path),
  queryKeys.gitDefaultBranch(path),
  // An upstream may be what the branch is compared with.
  queryKeys.gitLogScopedRoot(path),
  queryKeys.gitDiffBaseRoot(path),
  queryKeys.gitFileContentsRoot(path, 'base'),
  queryKeys.gitMergeBaseRoot(path),
  queryKeys.gitPublishTarget(path),
  queryKeys.gitStatus(path),
  queryKeys.worktreeSignals(path),
  queryKeys.gitBranches(path),
  queryKeys.branchInventoryRoot(),
  queryKeys.prLaunchStatesBatchPrefix(),
  ...syncKeys(path),
  queryKeys.gitMergeTargetStateRoot(path),
]

const mergeTargetKeys: KeysOf = (path) => [
  queryKeys.gitMergeTargetStateRoot(path),
  queryKeys.gitStatus(path),
  queryKeys.worktreeSignals(path),
  queryKeys.gitLogScopedRoot(path),
  queryKeys.gitDiffBaseRoot(path),
  queryKeys.gitFileContentsRoot(path, 'base'),
  queryKeys.gitMergeBaseRoot(path),
  queryKeys.branchInventoryRoot(),
  queryKeys.prLaunchStatesBatchPrefix(),
  ...syncKeys(path),
]

const keysOfScope: Record<Exclude<GitChangeScope, 'working-tree'>, KeysOf> = {
  'worktree-state': worktreeStateKeys,
  ignores: worktreeStateKeys,
  refs: refsScopeKeys,
  'shared-refs': sharedRefsKeys,
  'base-refs': baseRefsKeys,
  'worktree-list': (path) => [queryKeys.gitWorktrees(path), queryKeys.branchInventoryRoot()],
  config: configScopeKeys,
  'merge-target': mergeTargetKeys,
  all: (path) => unique([...worktreeStateKeys(path), ...refsScopeKeys(path), ...configScopeKeys(path)]),
}

/** Whether a read may tell of these files of the working tree. Those of single files name them in their `meta`. */
export function mayConcernPaths({ meta }: Pick<Query, 'meta'>, paths: readonly string[]): boolean {
  const files = meta?.files as readonly string[] | undefined
  return !files || paths.some((path) => files.some((file) => file === path || file.startsWith(`${path}/`)))
}
