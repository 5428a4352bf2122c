import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { useRepoWorktrees } from '#ui/work/tasks/places.ts'
import { useTasksForWorktree } from '#ui/work/tasks/task-worktrees.ts'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import type { BranchLock } from './use-branch-lock.ts'

export interface TaskInWorktree {
  taskId: string
  taskName: string
}

export interface SlotOccupancy {
  /** A task that works in the folder already. */
  occupant: TaskInWorktree | undefined
  ownTask: boolean
  /** `shared`: both would change the same files. `blocked`: one would take the branch from under the other. */
  tone: 'shared' | 'blocked' | undefined
  lockedShared: boolean
  /** The branch that is checked out in the folder. */
  branch: string | null
}

interface SlotOccupancyOptions {
  config: RepoConfig | undefined
  worktreeLock: BranchLock | undefined
  /** The worktree itself was chosen, and not its branch. */
  pinned?: boolean
  ownTaskId?: string | undefined
}

const inPlace = new Set<RepoConfig['strategy']>(['branch-in-place', 'new-branch-in-place', 'main'])

/** Which task has the folder that a place would be. Archived tasks have left theirs. */
export function useSlotOccupancy({
  config,
  worktreeLock: lock,
  pinned = false,
  ownTaskId,
}: SlotOccupancyOptions): SlotOccupancy {
  const isInPlace = (config && inPlace.has(config.strategy)) || lock?.isMain === true
  const isElsewhere = config !== undefined && !pinned && lock !== undefined && !lock.isMain
  const repo = config && (isInPlace || isElsewhere) ? { id: config.repoId, path: config.repoPath } : undefined
  const { data: worktrees = [] } = useRepoWorktrees(repo)
  const isTarget = ({ isMainWorktree, path }: WorktreeEntry) => (isInPlace ? isMainWorktree : path === lock?.path)
  const target = repo && worktrees.find(isTarget)

  const { data: users = [] } = useTasksForWorktree(target?.id)
  const { data: tasks } = useTasks({ enabled: users.length > 0 })
  const active = users.filter(({ taskId }) => tasks?.find(({ id }) => id === taskId)?.status === 'active')
  const occupant = active.find(({ taskId }) => taskId !== ownTaskId) ?? active[0]
  const lockedShared = occupant !== undefined && !pinned && lock !== undefined
  return {
    occupant,
    ownTask: occupant !== undefined && occupant.taskId === ownTaskId,
    tone: lockedShared ? 'shared' : occupant && toneOf(config, pinned || lock !== undefined),
    lockedShared,
    branch: target?.branch ?? null,
  }
}

function toneOf(config: RepoConfig | undefined, isSettled: boolean): SlotOccupancy['tone'] {
  if (!config || isSettled || config.strategy === 'pr-branch') return undefined
  return config.strategy === 'main' ? 'shared' : 'blocked'
}
