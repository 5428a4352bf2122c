import { useState, type ReactNode } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { ShareTaskDialog, TaskCleanupDialog, TaskGroupDialog } from '#ui/tasks/dialogs/dialogs.tsx'
import type { TaskGroupTarget } from '#ui/work/tasks/task-group-dialog.tsx'

export type TaskDialog = { kind: 'archive' | 'delete' | 'share' } | { kind: 'group'; target: TaskGroupTarget }

interface UsedTaskDialogs {
  open: (dialog: TaskDialog) => void
  dialogs: ReactNode
}

/**
 * What the menu of a task opens. The page holds it, and not the menu: a window that gets a phone's width has another
 * header, and somebody may be writing here.
 */
export function useTaskDialogs(task: TaskSummary, onDeleted: () => void): UsedTaskDialogs {
  const [shown, show] = useState<TaskDialog | null>(null)
  const close = () => show(null)
  return {
    open: show,
    dialogs: (
      <>
        {shown?.kind === 'group' && <TaskGroupDialog target={shown.target} onClose={close} />}
        {shown?.kind === 'share' && <ShareTaskDialog taskId={task.id} onClose={close} />}
        {(shown?.kind === 'archive' || shown?.kind === 'delete') && (
          <TaskCleanupDialog
            operation={shown.kind}
            tasks={[task]}
            onClose={close}
            onDone={shown.kind === 'delete' ? onDeleted : undefined}
          />
        )}
      </>
    ),
  }
}
