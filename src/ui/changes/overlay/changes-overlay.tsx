import { useMemo } from 'react'
import type { TaskChangesViewProps } from '#ui/tasks/resources/changes-views.ts'
import { toChangesWorktree } from '../data/changes-worktree.ts'
import { ChangesReview } from './changes-review.tsx'

/** The changes of a task's worktrees, over its page. */
export function ChangesOverlay({ worktrees, ...props }: TaskChangesViewProps) {
  const places = useMemo(() => worktrees.flatMap((worktree) => toChangesWorktree(worktree) ?? []), [worktrees])
  if (places.length === 0) return null
  return <ChangesReview {...props} worktrees={places} presentation="overlay" />
}
