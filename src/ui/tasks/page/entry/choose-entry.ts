import type { TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { RailRow } from '../rail/rail-sections.ts'

export type RestoreVerdict = 'wait' | 'auto-open' | 'honor' | 'fresh'

interface RestoreFacts {
  /** What the choice depends on was read. */
  isReady: boolean
  /** The person has left something open, or has closed it all. */
  hadRestored: boolean
  sessionCount: number
}

/** What a page does with the tabs that it was left with. */
export function restoreVerdict({ isReady, hadRestored, sessionCount }: RestoreFacts): RestoreVerdict {
  if (!isReady) return 'wait'
  if (hadRestored) return 'honor'
  return sessionCount === 0 ? 'auto-open' : 'fresh'
}

/** The session by which a task is entered: the preferred one, else the one that was last at work. */
export const entrySessionRow = (rows: readonly RailRow[], preferredId: string | undefined): RailRow | undefined => {
  const sessions = rows.filter(({ kind }) => kind === 'session')
  return sessions.find(({ item }) => item?.selection.id === preferredId) ?? sessions[0]
}

export interface WantedWorktree {
  worktreeId?: string
  path?: string
}

const isLiveWorktree = (resource: TaskResourceRecord): resource is WorktreeResource =>
  resource.kind === 'worktree' && resource.bindingState === 'live' && resource.goneAt === null

/** The wanted worktree, else the task's first one. */
export function pickWorktree(
  resources: readonly TaskResourceRecord[],
  { worktreeId, path }: WantedWorktree = {},
): WorktreeResource | undefined {
  const worktrees = resources.filter(isLiveWorktree)
  return (
    worktrees.find((worktree) => worktree.worktreeId === worktreeId) ??
    worktrees.find((worktree) => path !== undefined && worktree.path === path) ??
    worktrees[0]
  )
}
