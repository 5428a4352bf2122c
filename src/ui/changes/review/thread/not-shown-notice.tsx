/*
 * Counts the comments whose lines aren't shown, and draws nothing when there are none. A click
 * leads to the first of them. The controller then leaves it out of `notShown`, so the next click
 * gets the one after it.
 */
import { MessageSquareText } from 'lucide-react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ReviewCommentController } from '../use-review-comment-controller.tsx'
import styles from './thread.module.css'

/** Tells of comments on lines that a view folds away or hasn't read, and leads to them one after the other. */
export function NotShownNotice({ review }: { review: Pick<ReviewCommentController, 'notShown' | 'revealComment'> }) {
  const t = useTranslation()
  const { notShown, revealComment } = review
  // Comments that are missing for another reason are neither counted nor led to.
  const hidden = [...notShown].filter(([, reason]) => reason === 'unexpanded' || reason === 'unloaded')
  const [first] = hidden
  if (!first) return null
  function show(id: string, isUnread: boolean) {
    // For an unread file no attempt is made to reveal anything. For a folded one, the message
    // comes only if `revealComment` answers false.
    if (!isUnread && revealComment(id)) return
    const key = isUnread ? 'changesOverlay.commentLinesNotLoadedFile' : 'changesOverlay.commentLinesNotLoaded'
    toast.info({ id: 'comment-lines-not-loaded', title: t(key) })
  }
  return (
    <div className={styles.notShown}>
      <Button variant="ghost" size="xs" onClick={() => show(first[0], first[1] === 'unloaded')}>
        <MessageSquareText aria-hidden />
        {t('changesOverlay.commentsNotShown', { count: hidden.length })}
      </Button>
    </div>
  )
}
