import { createRepositoryOperations } from '../catalog/repository-operations.ts'
import { createTrackedPathReads } from '../paths/tracked-path-reads.ts'
import { createWorktreeSignalReads } from '../summaries/worktree-signals.ts'
import { createWorktreeCatchUp } from '../worktrees/catch-up.ts'
import { createPullRequestCheckout } from '../worktrees/pull-request-checkout.ts'
import { createWorktreeLifecycle } from '../worktrees/lifecycle.ts'
import { createCommitOperations } from './commits.ts'
import { createDiscardOperations } from './discard.ts'
import { createMergeOperations } from './merges.ts'
import type { GitServiceParts } from './parts.ts'
import { createRemoteOperations } from './remotes.ts'

/**
 * How handlers, tasks and tools reach git. Every operation takes the path of a repository or worktree first.
 *
 * To add an area, write `createNAME(parts)` that answers its operations, each made with `repositoryOperation`, and add
 * its line here. An area that builds on another gets that one passed in.
 */
export function createGitService(parts: GitServiceParts) {
  const worktrees = createWorktreeLifecycle(parts)
  return {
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

export type GitService = ReturnType<typeof createGitService>
