/*
 * Turns a branch choice into the repository configuration of a task, and falls back to a strategy
 * that can do without a branch where one is missing. Most optional fields are added only when they
 * have a value, so an empty one leaves no key behind.
 */
import type { BranchTarget } from '#common/links/branch-target.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'

export type BranchChoice = BranchTarget['value']

export function launchStrategyFromParams(repoId: string, repoPath: string, value: BranchChoice): RepoConfig {
  const repo = { repoId, repoPath }
  const { branch, worktree, headRepo, baseBranch, baseRefOverride, forkedFrom, upstreamRemote } = value
  switch (value.strategy) {
    case 'main':
      return { ...repo, strategy: 'main' }
    case 'pr-branch':
      // A pull request whose branch isn't given becomes a new branch, without a name or a base.
      if (!branch) return { ...repo, strategy: 'new-branch' }
      return {
        ...repo,
        strategy: 'pr-branch',
        branch,
        ...(headRepo && { headRepo }),
        ...(baseBranch && { baseBranch }),
      }
    case 'branch':
      // A worktree keeps its strategy even without a branch, which is then empty; in place, a
      // missing branch means `main`.
      if (worktree) return { ...repo, strategy: 'branch', branch: branch ?? '' }
      return branch ? { ...repo, strategy: 'branch-in-place', branch } : { ...repo, strategy: 'main' }
    case 'new-branch': {
      const branchName = value.branchName.trim()
      const fields = {
        ...repo,
        ...(branch && { baseBranch: branch, ...(baseRefOverride && { baseRefOverride }) }),
        ...(forkedFrom && { forkedFrom }),
        ...(branchName && { branchName }),
      }
      if (!worktree) return { ...fields, strategy: 'new-branch-in-place' }
      return { ...fields, strategy: 'new-branch', upstreamRemote: upstreamRemote ?? 'origin' }
    }
  }
}
