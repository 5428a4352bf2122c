import type { TaskSummary } from '#common/tasks/task-summary.ts'

export interface TaskCleanupDialogProps {
  operation: 'archive' | 'delete'
  tasks: readonly Pick<TaskSummary, 'id' | 'name'>[]
  onClose: () => void
  /** Runs once the tasks are archived or gone. */
  onDone?: (() => void) | undefined
}

/** Archives or deletes tasks, and asks before what becomes of their worktrees and branches. */
export function TaskCleanupDialog(_props: TaskCleanupDialogProps) {
  return null
}
