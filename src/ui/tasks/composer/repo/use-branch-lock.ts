import { useEffect, useEffectEvent } from 'react'
import type { BranchRecord } from '#common/git/branch-record.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { useRepoWorktrees } from '#ui/work/tasks/places.ts'
import type { RepoStrategyValue } from '#ui/work/composer/staged-resources.ts'
import { localBranchName, useBranchList } from '#ui/work/git/branch-reads.ts'
import type { ChangeStrategyValue } from './use-auto-branch-pick.ts'

/** Where a branch is checked out already. Git allows no second folder for it. */
export interface BranchLock {
  path: string
  /** The folder is the repository's own. */
  isMain: boolean
}

export function findBranchLock(
  branch: string | null,
  worktrees: readonly WorktreeEntry[],
  branches: readonly BranchRecord[],
): BranchLock | undefined {
  if (!branch) return undefined
  const name = localBranchName(branches, branch)
  const holder = worktrees.find((worktree) => worktree.branch === name)
  return holder && { path: holder.path, isMain: holder.isMainWorktree }
}

/** Whether the place can only be had in a worktree, or only without one. */
const requiredSwitch = ({ isMain }: BranchLock): boolean => !isMain

/** Follows a chosen branch to the folder that has it. `ready`: nothing will change by itself any more. */
export function useBranchLock(
  repo: { id: string; path: string },
  value: RepoStrategyValue,
  onChange: ChangeStrategyValue,
  enabled = true,
): { lock: BranchLock | undefined; ready: boolean } {
  const { branch, headRepo, strategy } = value
  // The branch of a fork gets another name here.
  const isActive = enabled && Boolean(branch) && (strategy === 'branch' || (strategy === 'pr-branch' && !headRepo))
  const worktrees = useRepoWorktrees(isActive && repo.id ? repo : undefined)
  const branches = useBranchList(repo.path, isActive)
  const lock = isActive ? findBranchLock(branch, worktrees.data ?? [], branches.data ?? []) : undefined

  const worktree = lock && strategy === 'branch' ? requiredSwitch(lock) : value.worktree
  const isMismatched = worktree !== value.worktree
  const follow = useEffectEvent(() => onChange({ ...value, worktree }, 'automatic'))
  useEffect(() => {
    if (isMismatched) follow()
  }, [isMismatched])

  const isRead = [worktrees, branches].every(({ isSuccess, isFetching }) => isSuccess && !isFetching)
  return { lock, ready: !isActive || (isRead && !isMismatched) }
}
