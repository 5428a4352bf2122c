/*
 * Resets what the cache holds of a repository and then announces what changed in it. The reset
 * goes first, so that a listener that reads again on the announcement does not meet entries from
 * before the write.
 */
import type { RepositoryChange } from '#backend/git/cache/changes.ts'
import type { SubProviderContext } from '../context.ts'

export const worktreeMovedKinds: readonly RepositoryChange[] = ['worktrees', 'worktreeHead']

/** `branch` is the full name of a branch that was created. */
export function announceHeadChanged(
  { hooks }: SubProviderContext,
  repoPath: string,
  target: 'detached' | { branch: string } | undefined,
  { configChanged = false, worktreeMoved = false } = {},
): void {
  if (target === 'detached') {
    hooks.cache.onReset(repoPath, 'branches', 'status', 'worktrees')
    return hooks.repository.onChanged(repoPath, ['head', 'index', ...worktreeMovedKinds])
  }
  hooks.cache.onReset(repoPath, 'branches', 'status')
  // With both flags set the list is config, head, heads, index, worktrees, worktreeHead. Without a
  // target no refs are named.
  const changes: RepositoryChange[] = ['head', 'heads', 'index', ...(worktreeMoved ? worktreeMovedKinds : [])]
  if (configChanged) changes.unshift('config')
  hooks.repository.onChanged(
    repoPath,
    changes,
    target && [target.branch],
    target && configChanged ? { configConfinedToRefs: true } : undefined,
  )
}

export function announceIndexChanged({ hooks }: SubProviderContext, repoPath: string): void {
  hooks.cache.onReset(repoPath, 'status')
  hooks.repository.onChanged(repoPath, ['index'])
}
