import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { commentHome, type CommentHome } from '#ui/work/git/comment-home.ts'

const noHome: CommentHome = { kind: 'no-conversation' }

/** Where comments on a worktree's changes belong. Without a task there is nobody to tell. */
export function worktreeCommentHome(
  taskId: string | null,
  { resourceId, worktreeId, path: root }: Pick<ChangesWorktree, 'resourceId' | 'worktreeId' | 'path'>,
): CommentHome {
  if (taskId === null) return noHome
  const bound = { resourceId, worktreeId, repoPath: root, branch: '', repoLabel: '' }
  return commentHome({ container: { kind: 'worktree', root, relPath: '' }, path: root }, taskId, undefined, [bound])
}
