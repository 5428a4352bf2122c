import { useMemo } from 'react'
import type { TaskChangesViewProps } from '#ui/work/git/changes-views.ts'
import { toChangesWorktree } from '../data/changes-worktree.ts'
import { TaskCommentsDialog } from '../review/list/task-comments-dialog.tsx'
import { ChangesReview } from './changes-review.tsx'
import { useChangesPopOut } from './use-changes-pop-out.ts'

/** The changes of a task's worktrees, over its page. Once all worktrees are gone, the comments on them are left. */
export function ChangesOverlay({ worktrees, shownSession, canPopOut = false, ...props }: TaskChangesViewProps) {
  const popOut = useChangesPopOut(props.taskId)
  const places = useMemo(() => worktrees.flatMap((worktree) => toChangesWorktree(worktree) ?? []), [worktrees])
  const { worktreeResourceId, revealCommentId } = props.origin
  if (places.length === 0) {
    return <TaskCommentsDialog taskId={props.taskId} revealedId={revealCommentId} onClose={props.onClose} />
  }
  const { worktreeId } = places.find(({ resourceId }) => resourceId === worktreeResourceId) ?? {}
  return (
    <ChangesReview
      {...props}
      // An agent that works elsewhere has no use for comments on these files.
      sessionId={shownSession?.worktreeId === worktreeId ? shownSession?.id : undefined}
      worktrees={places}
      presentation="overlay"
      onPopOut={canPopOut ? popOut : undefined}
    />
  )
}
