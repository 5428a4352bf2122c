/*
 * Shows each waiting comment with its place and text, and a button that detaches it through the
 * back end. The place is the note's label if there is one, and otherwise the short path, with the
 * repository's name in front when the task has several. The list itself comes from the parent and
 * is not changed here.
 */
import { useMutation } from '@tanstack/react-query'
import { MessageSquareText, X } from 'lucide-react'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTaskResources } from '#ui/work/tasks/task-resources.ts'
import { useShortPath } from '../session-record.ts'
import styles from './attached-comments.module.css'
import { useNoteLabels } from './use-note-labels.ts'

/** Lists the comments that are sent with the session's next prompt. */
export function AttachedComments({ sessionId, comments }: { sessionId: string; comments: readonly ReviewItem[] }) {
  const t = useTranslation()
  const shortPath = useShortPath(sessionId)
  const noteLabelOf = useNoteLabels(comments)
  // The first comment's task supplies the repositories for the whole list, so the comments are
  // expected to belong to one task.
  const repoOf = useRepoNames(comments[0]?.taskId)
  const { app } = useBackendClient()
  // Success changes nothing here: the row goes when `comments` arrives without it. After a failure
  // it stays, below a toast.
  const { mutate: detach } = useMutation({
    mutationFn: ({ taskId, id }: ReviewItem) => app.detachReviewItems(taskId, [id]),
    onError: (cause) => toast.error({ title: t('changesOverlay.reviewItemSaveFailed'), cause }),
  })
  if (comments.length === 0) return null
  return (
    <ul aria-label={t('changesOverlay.commentCountTip', { count: comments.length })} className={styles.comments}>
      {comments.map((comment) => {
        const { id, path, startLine: start, endLine: end, body, quoted } = comment
        // Leaves out a missing repository, so the result is `shop/src/a.ts` or just `src/a.ts`,
        // without a leading slash.
        const file = [repoOf(comment), shortPath(path)].filter(Boolean).join('/')
        const place = { path: noteLabelOf(comment) ?? file, line: start, start, end }
        return (
          <li key={id} className={styles.comment}>
            <MessageSquareText aria-hidden className={iconClass('sm')} />
            <span className={styles.place}>
              {t(start === end ? 'changesOverlay.commentLocationLine' : 'changesOverlay.commentLocationLines', place)}
            </span>
            <span className={styles.text}>{body || quoted.join(' ')}</span>
            <IconButton size="xs" label={t('changesOverlay.removeFromQueue')} onClick={() => detach(comment)}>
              <X aria-hidden />
            </IconButton>
          </li>
        )
      })}
    </ul>
  )
}

/**
 * Answers a comment's repository, because files of the same name may be in several. Undefined when the task has only
 * one.
 */
function useRepoNames(taskId: string | undefined): (comment: ReviewItem) => string | undefined {
  const { data: resources } = useTaskResources(taskId)
  const worktrees = resources?.filter((resource) => resource.kind === 'worktree') ?? []
  // Counts repositories and not worktrees: two worktrees of one repository need no name to tell
  // them apart.
  const hasSeveral = new Set(worktrees.map(({ repo }) => repo.id)).size > 1
  // Also undefined when no worktree has the comment's `homeKey` as its id.
  return ({ homeKey }) => (hasSeveral ? worktrees.find(({ id }) => id === homeKey)?.repo.name : undefined)
}
