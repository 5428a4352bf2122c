import { useEffect, useEffectEvent, useMemo } from 'react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { WorkingTreeStatus } from '#common/git/status.ts'
import type { ChangesWorktree } from '#ui/changes/data/changes-worktree.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import type { UnsavedGuard } from '#ui/changes/edits/unsaved-edits.tsx'
import { useTaskComments } from '#ui/changes/review/comments/comment-homes.ts'
import { uncommittedPaths } from '#ui/changes/review/list/comment-counts.ts'
import { changesViewOfComment } from '#ui/changes/review/list/comment-location.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { ViewRequest } from './use-worktree-view.ts'
import { wholeFileOrigin } from './whole-file-origin.ts'

interface CommentOpeningOptions {
  taskId: string | null
  worktree: ChangesWorktree
  request: ViewRequest
  status: WorkingTreeStatus | undefined
  /** The files of the scope that was asked for, once they are known. */
  listed: readonly FileKey[] | undefined
  edits: EditController
  leave: UnsavedGuard['leave']
  onRequest: (request: ViewRequest) => void
  /** The comment's file is gone, so that only the list of comments has it. */
  onFileGone: (commentId: string) => void
}

/** Leads to comments: to the scope that shows them, and there to their lines. */
export function useCommentOpening(options: CommentOpeningOptions) {
  const { taskId, worktree, request, status, listed, edits, leave, onRequest, onFileGone } = options
  const { app } = useBackendClient()
  const { origin, isPushed, showsWhole = false } = request
  const { comments } = useTaskComments(taskId ?? '')
  const wantedId = origin.revealCommentId
  const wanted = comments.find(({ id }) => id === wantedId)

  function openComment(item: ReviewItem) {
    // How the files of another worktree stand is not known here.
    const own = item.homeKey === worktree.resourceId ? status : undefined
    const facts = { head: own?.head, uncommitted: uncommittedPaths(own) }
    const view = changesViewOfComment(item, item.homeKey, facts)
    const staysOpen = (path: string) =>
      path === item.path && item.homeKey === worktree.resourceId && view.scope.kind !== 'commits'
    const dropped = edits.editedItems().flatMap(({ path }) => (staysOpen(path) ? [] : [path]))
    leave(() => {
      edits.carry(item.path)
      onRequest({ origin: { ...view, revealCommentId: item.id }, isPushed: true })
    }, dropped)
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
    isPushed &&
    !showsWhole &&
    wanted !== undefined &&
    listed !== undefined &&
    !listed.some(({ path }) => path === wanted.path)
  const openWholeFile = useEffectEvent((isGone: boolean) => {
    if (!wanted) return
    const { id, path, side, startLine } = wanted
    if (isGone) return onFileGone(id)
    toast.info({
      id: 'comment-whole-file',
      title: translate(
        side === 'deletions' ? 'changesOverlay.commentRevealWholeFileRemoved' : 'changesOverlay.commentRevealWholeFile',
      ),
    })
    const whole = wholeFileOrigin(worktree.resourceId, path, startLine)
    onRequest({ origin: { ...whole, revealCommentId: id }, isPushed: true, showsWhole: true })
  })
  const wantedFile = isElsewhere ? `${worktree.path}/${wanted.path}` : undefined
  useEffect(() => {
    if (wantedFile === undefined) return
    let isCurrent = true
    void app
      .statPaths([wantedFile])
      // The viewer says why a file can't be read.
      .catch(() => [])
      .then(([facts]) => isCurrent && openWholeFile(facts?.exists === false))
    return () => void (isCurrent = false)
  }, [app, wantedFile, request])

  const isShown = isPushed && !isElsewhere && wantedId !== undefined
  return {
    openComment,
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- asked for again, it is led to again
    wantedComment: useMemo(() => (isShown ? { id: wantedId } : undefined), [isShown, wantedId, request]),
  }
}
