import type { TaskSummary, TaskWorktreeEntry } from '#common/tasks/task-summary.ts'

/** Where in a task an action is to run. */
export type ItemActionTarget =
  | { kind: 'session'; sessionId: string }
  | { kind: 'one'; worktreeId: string | undefined }
  | { kind: 'all' }

/** A session that goes on with the action, or one that is started for it. */
export type SessionTargetEntry =
  | { kind: 'session'; sessionId: string }
  | { kind: 'new'; worktreeId: string | undefined }

/** `currentSessions` holds the session of each worktree that goes on with the mode `current`. */
export function itemActionSessionTargets(
  mode: 'current' | 'new',
  target: ItemActionTarget,
  worktrees: readonly Pick<TaskWorktreeEntry, 'worktreeId'>[],
  currentSessions: ReadonlyMap<string, string>,
): SessionTargetEntry[] {
  if (target.kind === 'session') return [target]
  const chosen = target.kind === 'all' ? worktrees : worktrees.filter((each) => each.worktreeId === target.worktreeId)
  if (chosen.length === 0) return [{ kind: 'new', worktreeId: undefined }]
  return chosen.map(({ worktreeId }) => {
    const sessionId = mode === 'current' ? currentSessions.get(worktreeId) : undefined
    return sessionId === undefined ? { kind: 'new', worktreeId } : { kind: 'session', sessionId }
  })
}

/** What the person chooses from when they say where in a task an action runs. */
export interface TaskPlaceTarget {
  kind: 'task'
  taskId: string
  worktrees: readonly TaskWorktreeEntry[]
  /** The repository that is unfolded at first. */
  expandRepoId: string | undefined
  expandBranch: string | undefined
  /** Where a session can work beside the worktrees. */
  fallbackHomes: readonly string[]
  originId?: string
  originKind?: string
}

export function taskPlaceTarget(
  { id: taskId, plannedPlaces = [] }: Pick<TaskSummary, 'id' | 'plannedPlaces'>,
  worktrees: readonly TaskWorktreeEntry[],
  fallbackHomes: readonly string[],
  { originId, originKind }: { originId?: string; originKind?: string } = {},
): TaskPlaceTarget {
  const [first] = worktrees
  const [planned] = plannedPlaces
  return {
    kind: 'task',
    taskId,
    worktrees,
    expandRepoId: first?.repoId ?? planned?.repoId,
    expandBranch: first ? undefined : planned?.branchName,
    fallbackHomes,
    ...(originId !== undefined && { originId }),
    ...(originKind !== undefined && { originKind }),
  }
}
