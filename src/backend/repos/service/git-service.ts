/*
 * Assembles the git service by merging the operations of each area into one flat object. The areas
 * receive the same parts, and those that depend on another area's work get that passed in as well,
 * so the shared pieces are made before the object is put together.
 */
import { createRepositoryOperations } from '../catalog/repository-operations.ts'
import { createStatusSnapshots } from '../files/status-snapshots.ts'
import { createTrackedPathReads } from '../paths/tracked-path-reads.ts'
import { createWorktreeSignalReads } from '../summaries/worktree-signals.ts'
import { createWorktreeCatchUp } from '../worktrees/catch-up.ts'
import { createPullRequestCheckout } from '../worktrees/pull-request-checkout.ts'
import { createWorktreeLifecycle } from '../worktrees/lifecycle.ts'
import { createBranchLog } from './branch-log.ts'
import { createBranchOperations } from './branches.ts'
import { createCommitOperations } from './commits.ts'
import { createDiffSearch } from './diff-search.ts'
import { createDiffReads } from './diffs.ts'
import { createDiscardOperations } from './discard.ts'
import { createMergeTargetOperations } from './merge-targets.ts'
import { createMergeOperations } from './merges.ts'
import type { GitServiceParts } from './parts.ts'
import { createReachabilityReads } from './reachability.ts'
import { createRemoteOperations } from './remotes.ts'
import { createStagingOperations } from './staging.ts'
import { createStatusReads } from './status.ts'
import { createUpstreamOperations } from './upstreams.ts'
import { createWorktreeFileOperations } from './worktree-files.ts'

/**
 * How handlers, tasks and tools reach git. Every operation takes the path of a repository or worktree first.
 *
 * To add an area, write `createNAME(parts)` that answers its operations, each made with `repositoryOperation`, and add
 * its line here. An area that builds on another gets that one passed in.
 */
export function createGitService(parts: GitServiceParts) {
  // Made ahead of the object because it is used twice: its own operations are spread into the
  // service, and the pull request checkout builds on it.
  const worktrees = createWorktreeLifecycle(parts)
  // One instance serves status, diffs and diff search. Giving each its own would split the state
  // they share.
  const snapshots = createStatusSnapshots(parts)
  // Names must be unique across areas: in a spread, a later operation silently replaces an earlier
  // one of the same name.
  return {
    ...createStatusReads(parts, snapshots),
    ...createDiffReads(parts, snapshots),
    ...createDiffSearch(parts, snapshots),
    ...createBranchLog(parts),
    ...createWorktreeFileOperations(parts),
    ...createStagingOperations(parts),
    ...createBranchOperations(parts),
    ...createMergeTargetOperations(parts),
    ...createUpstreamOperations(parts),
    ...createReachabilityReads(parts),
    ...createCommitOperations(parts),
    ...createDiscardOperations(parts),
    ...createMergeOperations(parts),
    ...createRemoteOperations(parts),
    ...createTrackedPathReads(parts),
    ...createWorktreeSignalReads(parts),
    ...createRepositoryOperations(parts),
    ...createWorktreeCatchUp(parts),
    ...worktrees,
    ...createPullRequestCheckout(parts, worktrees),
  }
}

/**
 * Derived from the factory, so an operation added to an area shows up here without a second
 * declaration.
 */
export type GitService = ReturnType<typeof createGitService>
