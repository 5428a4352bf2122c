/*
 * Shows a task's changes on top of its page by handing a request to the view held in
 * `changesViews`. The worktrees come from the task's resources, narrowed to those that aren't
 * gone.
 */
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { changesViews } from '#ui/changes/changes-views.ts'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import type { TaskChangesViewProps } from '#ui/work/git/changes-views.ts'
import type { ChangesRequest } from './use-task-changes.ts'

interface TaskChangesOverlayProps extends Pick<TaskChangesViewProps, 'shownSession'> {
  request: ChangesRequest
  onClose: () => void
  /** The changes can have a window of their own. */
  canPopOut?: boolean
}

/** The changes of a task over its page. */
export function TaskChangesOverlay({ request, shownSession, onClose, canPopOut = false }: TaskChangesOverlayProps) {
  const { taskId, origin, onClosed } = request
  const { data: resources } = useTaskResources(taskId)
  const { TaskChanges } = changesViews
  // Waits for the resources, since an unread list would look like a task without worktrees. An
  // empty list passes and still renders the view.
  if (!TaskChanges || !resources) return null
  const worktrees = resources.filter(
    (resource): resource is WorktreeResource => resource.kind === 'worktree' && resource.goneAt === null,
  )
  return (
    <TaskChanges
      taskId={taskId}
      origin={origin}
      worktrees={worktrees}
      shownSession={shownSession}
      canPopOut={canPopOut}
      onClose={() => {
        // `onClosed` was taken from the request during render, so it can still be called after
        // `onClose` has dropped that request.
        onClose()
        onClosed?.()
      }}
    />
  )
}
