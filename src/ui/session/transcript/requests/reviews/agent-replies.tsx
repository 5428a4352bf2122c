/*
 * Shows the reply excerpts that `useReviewReplyChips` finds for a session, each beside the place
 * of its comment. The same rows go to the hook that announces new ones, and a click on a place
 * hands its row to `useOpenReviewComment`.
 */
import { MessageSquareReply } from 'lucide-react'
import { use } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './attached-comments.module.css'
import {
  ReviewPlacesContext,
  useAnnounceNewReviewChips,
  useOpenReviewComment,
  useReviewReplyChips,
  type AgentReplyRow,
} from './reply-chips.ts'

interface AgentRepliesProps {
  taskId: string
  sessionId: string
  /** The person works in this view. */
  active: boolean
}

/** Lists the agent's unread replies to the person's comments. */
export function AgentReplies({ taskId, sessionId, active }: AgentRepliesProps) {
  const t = useTranslation()
  const { rows } = useReviewReplyChips(taskId, sessionId)
  // Runs before the early return, because hooks have to be called in every render, also when there
  // are no rows.
  useAnnounceNewReviewChips(taskId, rows, active)
  if (rows.length === 0) return null
  return (
    <ul aria-label={t('chat.reviewChips.label')} className={styles.comments}>
      {rows.map((row) => (
        <li key={row.itemId} className={styles.comment}>
          <MessageSquareReply aria-hidden className={iconClass('sm')} />
          <ReplyPlace taskId={taskId} row={row} />
          <span className={styles.text}>{row.replyExcerpt}</span>
        </li>
      ))}
    </ul>
  )
}

/** Names the comment's file, as a link where some view shows comments. */
function ReplyPlace({ taskId, row }: { taskId: string; row: AgentReplyRow }) {
  const t = useTranslation()
  const places = use(ReviewPlacesContext)
  const { open } = useOpenReviewComment(taskId)
  const { endLine: end, file: path, startLine: start } = row
  const key = start === end ? 'changesOverlay.commentLocationLine' : 'changesOverlay.commentLocationLines'
  const place = t(key, { path, line: start, start, end })
  // Without a context value the place is plain text, not a button.
  if (!places) return <span className={styles.place}>{place}</span>
  return (
    <Button variant="plain" size="xs" className={styles.place} onClick={() => void open(row)}>
      {place}
    </Button>
  )
}
