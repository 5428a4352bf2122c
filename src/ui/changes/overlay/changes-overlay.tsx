import { useMemo } from 'react'
import { useOpenTaskWindow } from '#ui/shell/frame/chrome/use-open-task-window.ts'
import type { TaskChangesViewProps } from '#ui/tasks/resources/changes-views.ts'
import { toChangesWorktree } from '../data/changes-worktree.ts'
import { ChangesReview } from './changes-review.tsx'

/** The changes of a task's worktrees, over its page. */
export function ChangesOverlay({ worktrees, canPopOut = false, ...props }: TaskChangesViewProps) {
  const openWindow = useOpenTaskWindow()
  const places = useMemo(() => worktrees.flatMap((worktree) => toChangesWorktree(worktree) ?? []), [worktrees])
  if (places.length === 0) return null
  const { taskId } = props
  return (
    <ChangesReview
      {...props}
      worktrees={places}
      presentation="overlay"
      onPopOut={
        canPopOut && openWindow
          ? (origin, sessionId) => openWindow({ taskId, origin, ...(sessionId && { sessionId }) })
          : undefined
      }
    />
  )
}
