import type { BranchPullRequest } from '#common/git/branch-inventory.ts'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import { requireRepo } from '../catalog/registry.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitService } from '../service/git-service.ts'
import type { GitServiceParts } from '../service/parts.ts'

/** What the git hosts know of the pull requests of branches. */
export interface PullRequestFacts {
  /** Adds the open and the merged pull request of each guard's branch. Never fails. */
  withBranchPullRequests: (guards: WorktreeDeletionGuard[]) => Promise<WorktreeDeletionGuard[]>
  /** Lists the pull request of each branch, by the branch's name without a remote. */
  listBranchPullRequests: (repoId: string) => Promise<ReadonlyMap<string, BranchPullRequest>>
  /** An open pull request of the person goes into that branch of a remote, as in a stack. */
  isMergeTarget: (repoId: string, branch: string) => Promise<boolean>
}

/** What the inventories may ask for. Each picks the members that it uses. */
export interface InventoryParts extends Pick<
  GitServiceParts,
  'lib' | 'db' | 'events' | 'logger' | 'remoteAccess' | 'removed'
> {
  git: GitService
  pullRequests: PullRequestFacts
  /** The folder of each session whose agent runs. */
  listLiveSessionPaths: () => string[]
  /** What runs in the terminals of a worktree, and ends with it. */
  listPrograms: (worktreeId: string) => Promise<string[]>
}

/** A `repositoryOperation` that takes the repository's id in place of its path. */
export function operationById<Args extends unknown[], Result>(
  { lib, db }: Pick<InventoryParts, 'lib' | 'db'>,
  work: (repo: RepositoryHandle, repoId: string, ...args: Args) => Promise<Result>,
): (repoId: string, ...args: Args) => Promise<Result> {
  const operation = repositoryOperation(lib, work)
  return async (repoId, ...args) => operation(requireRepo(db, repoId).path, repoId, ...args)
}
