import { createContext, useMemo } from 'react'
import type { FileLocation } from '#contract/requests/directories.ts'
import { commentHome, type CommentHome, type CommentOrigin } from '#ui/work/git/comment-home.ts'
import { useTaskChangesWorktrees } from '../data/task-worktrees.ts'
import type { ShownRevision } from './anchors/place-comment.ts'

/** Where the comments on a file go that is shown whole. */
export interface FileReview {
  home: CommentHome
  /** As comments name the file. */
  path: string
  revision: ShownRevision
  closeView: () => void
  wanted: { id: string } | undefined
}

/** Null where nobody gets comments. */
export const FileReviewContext = createContext<FileReview | null>(null)

/** For a file that a conversation named: it belongs to a worktree of the conversation's task, or to the conversation. */
export function useFileReview(
  location: FileLocation | undefined,
  origin: CommentOrigin | undefined,
  closeView: () => void,
): FileReview | null {
  const worktrees = useTaskChangesWorktrees(origin?.taskId)
  return useMemo(() => {
    if (!location || !origin) return null
    const { container, path } = location
    const bound = worktrees.map(({ resourceId, worktreeId, path: repoPath, branch, repoName }) => ({
      resourceId,
      worktreeId,
      repoPath,
      branch: branch ?? '',
      repoLabel: repoName,
    }))
    const place = {
      path,
      ...(container && { container: { kind: container.kind, root: container.rootPath, relPath: container.relPath } }),
    }
    const home = commentHome(place, origin.taskId, origin, bound)
    if (home.kind !== 'home') return null
    return { home, path: home.path, revision: { scope: 'working', pinned: false }, closeView, wanted: undefined }
  }, [location, origin, worktrees, closeView])
}
