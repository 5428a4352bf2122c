import { useEffect, useState } from 'react'
import type { WorktreeDeletionGuard } from '#common/git/deletion-guard.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useWorktreeDeletionGuard } from '#ui/work/tasks/task-worktrees.ts'
import { planWorktreeCleanup, type WorktreeCleanupPlan } from './cleanup-state.ts'
import { useRootedSessions } from './rooted-sessions.ts'

/** Git answers within seconds, unless the disk or a remote hangs. */
const longestCheckMs = 15_000

export interface WorktreeDeletionCheck {
  repo: RepoRecord | null
  reposPending: boolean
  worktreePath: string | null
  guard: { data: WorktreeDeletionGuard | undefined; isError: boolean }
  /** Reads once more what would be lost. */
  checkAgain: () => Promise<WorktreeDeletionGuard | undefined>
}

/** Asks what would be lost with a worktree, beside what the task itself has there. */
export function useWorktreeDeletionCheck(
  worktree: WorktreeResource | undefined,
  taskId: string,
  enabled: boolean,
): WorktreeDeletionCheck {
  const repos = useRepositoryList({ enabled })
  const repo = repos.data?.find(({ id }) => id === worktree?.repo.id) ?? null
  const worktreePath = worktree?.path ?? null
  const isAsked = enabled && repo !== null && worktreePath !== null && !worktree?.isMain && !worktree?.goneAt
  const answer = useWorktreeDeletionGuard(
    isAsked ? { repoPath: repo.path, repoId: repo.id, worktreePath, excludeTaskId: taskId } : undefined,
  )
  return {
    repo,
    reposPending: repos.isPending,
    worktreePath,
    guard: { data: answer?.data, isError: answer?.isError ?? false },
    checkAgain: async () => (await answer?.refetch())?.data,
  }
}

interface WorktreeCleanupCheck {
  cleanup: WorktreeCleanupPlan
  /** What would be lost isn't known yet. */
  checking: boolean
}

/** What would become of one worktree. A lock shows among the reasons of the plan, where it can be passed. */
export function useWorktreeCleanupPlan(
  worktree: WorktreeResource,
  check: WorktreeDeletionCheck,
  deleteBranches: boolean,
): WorktreeCleanupCheck {
  const { repo, reposPending, worktreePath, guard } = check
  const { count: rootedSessions } = useRootedSessions(worktree.worktreeId, worktree.taskId)
  const entry = {
    worktree,
    repoKnown: repo !== null && worktreePath !== null,
    guard: guard.data,
    guardFailed: guard.isError,
    rootedSessions,
  }
  const isWaiting = (reposPending && repo === null) || planWorktreeCleanup([entry], { skipLocked: false }).awaiting > 0
  const giveUpWaiting = useHasLasted(isWaiting, longestCheckMs)
  return {
    cleanup: planWorktreeCleanup([entry], { giveUpWaiting, deleteBranches, skipLocked: false }),
    checking: isWaiting && !giveUpWaiting,
  }
}

/** Whether a state has gone on for some time without a break. */
function useHasLasted(isOn: boolean, forMs: number): boolean {
  const [hasLasted, setHasLasted] = useState(false)
  useEffect(() => {
    if (!isOn) return
    const timer = setTimeout(() => setHasLasted(true), forMs)
    return () => {
      clearTimeout(timer)
      setHasLasted(false)
    }
  }, [isOn, forMs])
  return isOn && hasLasted
}
