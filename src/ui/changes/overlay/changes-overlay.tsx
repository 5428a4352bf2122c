import { useMemo } from 'react'
import { useOpenTaskWindow } from '#ui/shell/frame/chrome/use-open-task-window.ts'
import type { TaskChangesViewProps } from '#ui/tasks/resources/changes-views.ts'
import { toChangesWorktree } from '../data/changes-worktree.ts'
import { ChangesReview } from './changes-review.tsx'

/** The changes of a task's worktrees, over its page. */
export function ChangesOverlay({ worktrees, shownSession, canPopOut = false, ...props }: TaskChangesViewProps) {
  const openWindow = useOpenTaskWindow()
  const places = useMemo(() => worktrees.flatMap((worktree) => toChangesWorktree(worktree) ?? []), [worktrees])
  if (places.length === 0) return null
  const { taskId, origin: asked } = props
  const { worktreeId } = places.find(({ resourceId }) => resourceId === asked.worktreeResourceId) ?? {}
  return (
    <ChangesReview
      {...props}
      // An agent that works elsewhere has no use for comments on these files.
      sessionId={shownSession?.worktreeId === worktreeId ? shownSession?.id : undefined}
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
