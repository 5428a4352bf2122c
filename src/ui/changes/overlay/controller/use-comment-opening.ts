import { useEffect, useEffectEvent, useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { WorkingTreeStatus } from '#common/git/status.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import { openFilePreview } from '#ui/changes/files/preview/file-preview.ts'
import { useTaskComments } from '#ui/changes/review/comments/comment-homes.ts'
import { uncommittedPaths } from '#ui/changes/review/list/comment-counts.ts'
import { changesViewOfComment } from '#ui/changes/review/list/comment-location.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { ViewRequest } from './use-worktree-view.ts'

interface CommentOpeningOptions {
  taskId: string | null
  worktree: ChangesWorktree
  request: ViewRequest
  status: WorkingTreeStatus | undefined
  /** The files of the scope that was asked for, once they are known. */
  listed: readonly FileKey[] | undefined
  onRequest: (request: ViewRequest) => void
}

/** Leads to comments: to the scope that shows them, and there to their lines. */
export function useCommentOpening({ taskId, worktree, request, status, listed, onRequest }: CommentOpeningOptions) {
  const { origin, isPushed } = request
  const { comments } = useTaskComments(taskId ?? '')
  const wantedId = origin.revealCommentId
  const wanted = comments.find(({ id }) => id === wantedId)

  function openComment(item: ReviewItem) {
    const facts = { head: status?.head, uncommitted: uncommittedPaths(status) }
    const view = changesViewOfComment(item, item.homeKey, facts)
    onRequest({ origin: { ...view, revealCommentId: item.id }, isPushed: true })
  }

  // Whoever asks from elsewhere doesn't know which scope has it.
  const isUnplaced = wanted !== undefined && !isPushed && status !== undefined
  const place = useEffectEvent(() => {
    if (wanted) openComment(wanted)
  })
  useEffect(() => {
    if (isUnplaced) place()
  }, [isUnplaced, wantedId])

  const isElsewhere =
    isPushed && wanted !== undefined && listed !== undefined && !listed.some(({ path }) => path === wanted.path)
  const openWholeFile = useEffectEvent(() => {
    if (!wanted) return
    const isRemoved = wanted.side === 'deletions'
    toast.info({
      id: 'comment-whole-file',
      title: translate(
        isRemoved ? 'changesOverlay.commentRevealWholeFileRemoved' : 'changesOverlay.commentRevealWholeFile',
      ),
    })
    const { path, startLine: line } = wanted
    openFilePreview({ path: `${worktree.path}/${path}`, line })
  })
  useEffect(() => {
    if (isElsewhere) openWholeFile()
  }, [isElsewhere, request])

  const isShown = isPushed && !isElsewhere && wantedId !== undefined
  return {
    openComment,
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- asked for again, it is led to again
    wantedComment: useMemo(() => (isShown ? { id: wantedId } : undefined), [isShown, wantedId, request]),
  }
}
