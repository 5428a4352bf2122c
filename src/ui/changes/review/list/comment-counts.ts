/*
 * Counts a task's comments, once for the task as a whole and once per file of the scope that is
 * shown. Both hooks read the same list of task comments and compute again only when their inputs
 * change. The per-file one narrows that list first and hands out lookup functions, so a caller can
 * ask for each path without filtering again.
 */
import { useMemo } from 'react'
import type { WorkingTreeStatus } from '#common/git/status.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import type { DiffScope } from '#ui/foundation/helpers/diff-scope.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isInRevision } from '../anchors/place-comment.ts'
import { revisionOfScope } from '../anchors/shown-revision.ts'
import { useTaskComments } from '../comments/comment-homes.ts'
import { unreadReply } from '../comments/comment-status.ts'

/** How many comments of a task wait for somebody, and how many have an answer that the person hasn't read. */
export function useCommentCounts(taskId: string | null): { open: number; unread: number } {
  const { comments } = useTaskComments(taskId ?? '')
  return useMemo(
    () => ({
      open: comments.filter(({ resolvedAt }) => resolvedAt === null).length,
      unread: comments.filter(unreadReply).length,
    }),
    [comments],
  )
}

/**
 * A path that is both staged and unstaged appears once. Without a status the set is empty.
 */
export const uncommittedPaths = (status: WorkingTreeStatus | undefined): ReadonlySet<string> =>
  new Set([
    ...[status?.staged, status?.unstaged, status?.conflicted].flatMap((files = []) => files.map(({ path }) => path)),
    ...(status?.untracked ?? []),
  ])

interface FileCommentsOptions {
  taskId: string | null
  worktree: ChangesWorktree
  scope: DiffScope
  /** The branch's own, newest first. */
  commits: readonly { hash: string; parents: readonly string[] }[]
  status: WorkingTreeStatus | undefined
}

export interface FileComments {
  /** Absent where no file has comments. */
  comments: ((path: string) => { count: number; label: string } | undefined) | undefined
  notes: ((path: string) => readonly string[]) | undefined
}

/** What the files of a scope say of their comments. */
export function useFileComments({ taskId, worktree, scope, commits, status }: FileCommentsOptions): FileComments {
  const t = useTranslation()
  const { comments } = useTaskComments(taskId ?? '')
  const { resourceId } = worktree
  return useMemo(() => {
    const shown = revisionOfScope(scope, commits)
    // The home key ties a comment to one worktree, so a comment on the same path in another
    // worktree of the task isn't counted here.
    const own = comments.filter(
      (item) => item.homeKey === resourceId && item.resolvedAt === null && isInRevision(item, shown),
    )
    // With no open comment in the scope both lookups are absent, the notes included.
    if (own.length === 0) return { comments: undefined, notes: undefined }
    const counts = Map.groupBy(own, ({ path }) => path)
    const mixes = scope.kind === 'all' || scope.kind === 'working-run'
    // In other scopes, or while there is no status, this stays undefined, and so does `notes`.
    const uncommitted = mixes && status ? uncommittedPaths(status) : undefined
    return {
      comments(path) {
        const open = counts.get(path) ?? []
        // The unread ones are part of the count, not added to it: three open comments with one
        // unread answer give 3 and 1.
        const [count, unread] = [open.length, open.filter(unreadReply).length]
        if (count === 0) return { count, label: '' }
        const label =
          unread > 0
            ? t('changesOverlay.commentCountUnread', { count, unread })
            : t('changesOverlay.commentCountTip', { count })
        return { count, label }
      },
      notes: uncommitted && ((path) => (uncommitted.has(path) ? [t('changesOverlay.hasUncommittedChanges')] : [])),
    }
  }, [t, comments, resourceId, scope, commits, status])
}
