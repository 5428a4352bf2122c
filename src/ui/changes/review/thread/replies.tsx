/*
 * Shows the replies to a comment, and the field in which the person answers. A row looks up its
 * author's session among the candidates to name and mark it. The field keeps its text in
 * `commentTexts` under the comment's id, and sends to the session that `replySession` finds or,
 * failing that, to one the person chose. The text is cleared only after a successful send.
 */
import { UserRound } from 'lucide-react'
import { useState, type Ref } from 'react'
import type { ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSendReviewReply } from '#ui/session/transcript/requests/reviews/use-send-review-reply.ts'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import { AgentBotMark } from '#ui/shell/marks/brand-marks.tsx'
import { AgentMark } from '#ui/shell/marks/agent-mark.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { formatAge } from '#ui/foundation/settings/format-age.ts'
import { replySession, type SessionCandidate } from '../comments/comment-status.ts'
import { commentTexts, useCommentText } from '../comments/comment-texts.ts'
import type { CommentDelivery } from '../comments/use-comment-delivery.ts'
import { BlockableButton } from './blockable-button.tsx'
import { textKeyAttribute } from './keep-writing.ts'
import { SessionPicker } from './session-picker.tsx'
import styles from './thread.module.css'

interface ReplyRowProps {
  reply: ReviewReply
  unread: boolean
  candidates: readonly SessionCandidate[]
  ref?: Ref<HTMLElement> | undefined
}

export function ReplyRow({ reply, unread, candidates, ref }: ReplyRowProps) {
  const t = useTranslation()
  const now = useNow()
  const { author, sessionId, createdAt, body } = reply
  // Nothing is found once the session is no longer a candidate. The row then says that the session
  // is gone, and the general bot mark stands in for the agent's own.
  const session = candidates.find(({ id }) => id === sessionId)
  // `unread || undefined` leaves the attribute out for a read reply. React would write `false` as
  // text, and a selector for the bare attribute would match it.
  return (
    <li ref={ref as Ref<HTMLLIElement>} className={styles.reply} data-author={author} data-unread={unread || undefined}>
      <header>
        <ReplyAuthorMark author={author} session={session} />
        <strong>
          {author === 'user'
            ? t('changesOverlay.replyYou')
            : (session?.adapterName ?? t('changesOverlay.statusSessionGone'))}
        </strong>
        <time dateTime={new Date(createdAt).toISOString()}>{formatAge(t, createdAt, now)}</time>
        {unread && <InlineTag className={styles.new}>{t('changesOverlay.replyNew')}</InlineTag>}
      </header>
      <MessageMarkdown source={body} keepsLines className={styles.text} />
    </li>
  )
}

export function ReplyAuthorMark({
  author,
  session,
}: {
  author: ReviewReply['author']
  session: SessionCandidate | undefined
}) {
  // The user is handled first, so a missing session below can only mean an agent's reply.
  if (author === 'user') return <UserRound aria-hidden className={iconClass('sm')} />
  return session ? <AgentMark adapterId={session.adapterId} size={14} /> : <AgentBotMark size={14} />
}

/** Answers an agent where it answered. */
export function ReplyField({ item, delivery }: { item: ReviewItem; delivery: CommentDelivery }) {
  const t = useTranslation()
  const sendReply = useSendReviewReply()
  // Stops a second send by shortcut while the first is under way; the button shows the same state
  // as loading.
  const [isSending, setSending] = useState(false)
  const key = `reply:${item.id}` as const
  const text = useCommentText(key) ?? ''
  const { candidates, target, choose } = delivery
  // The session found for the comment wins over the chosen target. A target that wasn't chosen by
  // the person doesn't count, and the button then asks them to choose.
  const last = replySession(item, candidates)
  // Its session is closed: the person says who shall go on.
  const session = last ?? (target.kind === 'session' && target.via === 'chosen' ? target.option : undefined)
  // Not trimmed: a single space already brings up the buttons, though `send` refuses a text of
  // nothing but spaces.
  const isWriting = text !== ''

  async function send() {
    if (!session || text.trim() === '' || isSending) return
    setSending(true)
    // Tells up to which agent's answer the person had seen. With an agent's reply at 100, the
    // user's at 200 and an agent's at 300 it is 300; without an agent's reply the field is left
    // out. It is read before the wait, so an answer that comes during the sending isn't taken for
    // seen.
    const seenUpTo = item.replies.findLast(({ author }) => author === 'agent')?.createdAt
    const { id: itemId, taskId } = item
    const isSent = await sendReply({
      taskId,
      itemId,
      sessionId: session.id,
      body: text.trim(),
      ...(seenUpTo !== undefined && { seenUpTo }),
    })
    // When `isSent` is false the text stays in the field, so that it can be sent again.
    setSending(false)
    // What was written on meanwhile stays.
    if (isSent && commentTexts.read(key) === text) commentTexts.set(key, undefined)
  }
  // Is `false` when the comment has its session, and React draws nothing for that.
  const picker = !last && (
    <SessionPicker candidates={candidates} chosenId={session?.id} onChoose={({ id }) => choose(id)}>
      <Button variant="ghost" size="xs" className={styles.target}>
        <span>
          {session
            ? t('changesOverlay.commentTargetTo', { name: session.label })
            : t('changesOverlay.replyChooseSession')}
        </span>
      </Button>
    </SessionPicker>
  )
  // Without a session to go on with and without one to choose, an answer could go nowhere, so
  // there is no field. This has to stay below the hooks, which must run on every render.
  if (!last && candidates.length === 0) return null
  return (
    <div className={styles.replyField}>
      <TextArea
        {...{ [textKeyAttribute]: key }}
        size="xs"
        rows={1}
        aria-label={t('changesOverlay.replyPlaceholder')}
        placeholder={t('changesOverlay.replyPlaceholder')}
        value={text}
        className={styles.field}
        onChange={({ currentTarget }) => commentTexts.set(key, currentTarget.value || undefined)}
        onKeyDown={(event) => {
          // Enter alone is left to the field. The text may be blank here, since `send` checks that
          // itself.
          if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
          event.preventDefault()
          event.stopPropagation()
          void send()
        }}
      />
      {isWriting && (
        <div className={styles.actions}>
          {picker}
          <BlockableButton
            variant="primary"
            className={styles.first}
            loading={isSending}
            blocked={session ? undefined : t('changesOverlay.replyChooseSession')}
            tip={t('changesOverlay.replyShortcut', { modifier: modifierKeyLabel })}
            onClick={() => void send()}
          >
            {t('changesOverlay.replySend')}
          </BlockableButton>
        </div>
      )}
    </div>
  )
}
