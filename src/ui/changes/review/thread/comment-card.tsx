/*
 * Draws one review comment as a card: a header with its status, place and tools, and, while it is
 * open, its text, its replies and the actions that fit its status. `CommentCard` derives the
 * status once and hands it to the menu and the queue actions, so that they agree. Whether a card
 * is open and what is being typed live in stores outside the components, keyed by the comment's
 * id, so the menu can start an edit that `BodyEditor` then picks up. Changes to the comment go out
 * through the `writes` and `delivery` of the shared threads object.
 */
import { Check, ChevronDown, ChevronUp, Ellipsis, Pencil, RotateCcw, Trash2 } from 'lucide-react'
import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import type { ReviewItem, ReviewReply } from '#common/reviews/review-item.ts'
import { clipText } from '#common/text/clip-text.ts'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { InlineTag } from '#ui/components/primitives/badges/badge.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { OptionalTooltip } from '#ui/components/primitives/tooltip/optional-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import {
  blockedText,
  commentStatus,
  isBeingWorkedOn,
  newestAgentReply,
  sendControl,
  statusText,
  unreadReply,
  type CommentStatus,
} from '../comments/comment-status.ts'
import { commentTexts, useCommentText } from '../comments/comment-texts.ts'
import { setCardOpen, useCardOpen } from '../comments/open-cards.ts'
import type { CommentPlacement, CommentRange } from '../comment-placement.ts'
import { BlockableButton } from './blockable-button.tsx'
import { commentAttribute, commentEditAttribute, type CommentThreads } from './comment-threads.ts'
import { textKeyAttribute } from './keep-writing.ts'
import { leaveCommentField } from './leave-comment-field.ts'
import { ReplyField, ReplyRow } from './replies.tsx'
import { StatusIcon } from './status-icon.tsx'
import styles from './thread.module.css'
import { useReadMarking } from './use-read-marking.ts'

/** Enough to know which comment is meant. */
const longestShownBody = 200

interface CommentCardProps {
  threads: CommentThreads
  item: ReviewItem
  /**
   * Gives the lines shown in the header. When its state is 'outdated', or the lines are gone, the
   * card also offers the quoted original lines.
   */
  placement: CommentPlacement
  /** The comment's lines are nowhere any more. */
  isGone?: boolean
}

/**
 * A closed card renders only its header. The editor, replies and actions are unmounted then, so
 * nothing that must outlast closing may be kept in their own state.
 */
export function CommentCard({ threads, item, placement, isGone }: CommentCardProps) {
  const t = useTranslation()
  const now = useNow()
  const { delivery, writes, savedIds, noteName, selectLines } = threads
  const { id, body, quoted, replies, resolvedAt } = item
  const status = commentStatus(item, delivery.candidates)
  const unread = unreadReply(item)
  const newest = newestAgentReply(item)
  // Only an agent's replies can be new, and only those later than the time last seen. Seen at 100,
  // with agent replies at 90, 100 and 130, one is new. Without a time last seen, `-Infinity` makes
  // each agent reply new.
  const isNew = ({ author, createdAt }: ReviewReply) =>
    author === 'agent' && createdAt > (item.repliesSeenAt ?? -Infinity)
  // The closed card shows this count if it is above zero, and otherwise the number of all replies.
  const newReplies = replies.filter(isNew).length
  // A resolved comment is one line, until the person opens it.
  const isOpen = useCardOpen(id) ?? (resolvedAt === null || unread !== undefined)
  // The mere presence of an entry means editing. A field that has been emptied still counts, since
  // only undefined ends the edit.
  const isEditing = useCommentText(`edit:${id}`) !== undefined
  const isSaved = savedIds.has(id)
  const isOutdated = placement.state === 'outdated'
  // The key is undefined while the card is closed, as the reply isn't on screen then. It contains
  // the reply's time, so a newer agent reply makes a new key. The returned ref goes on the row of
  // the newest agent reply below.
  const readRow = useReadMarking({
    replyKey: isOpen && newest ? `${id}:${newest.createdAt}` : undefined,
    unread: unread !== undefined,
    // Passes the time of the newest agent reply that this render knew, not the current time, so
    // that a reply which has come in since isn't included.
    onRead: () => void writes.markRead([item], newest?.createdAt ?? 0),
  })
  // The kind 'unsent' alone isn't enough: a comment with an earlier send on record can't be
  // edited, whatever its status is now.
  const mayEdit = isSaved && status.kind === 'unsent' && item.sends.length === 0
  const words = statusText(t, status, now)
  return (
    <article
      {...{ [commentAttribute]: id }}
      tabIndex={-1}
      aria-label={t(isOutdated ? 'changesOverlay.commentOutdatedLabel' : 'changesOverlay.threadLabel', {
        place: placeLabel(t, placement),
      })}
      className={styles.card}
      data-resolved={resolvedAt !== null || undefined}
    >
      <header className={styles.header}>
        <OptionalTooltip content={sessionTip(t, status)}>
          <span className={styles.status}>
            <StatusIcon status={status} />
            <span>{words}</span>
          </span>
        </OptionalTooltip>
        {isBeingWorkedOn(item, delivery.candidates) && (
          <span role="status" className={styles.status}>
            <Spinner size="sm" />
            <span>{t('chat.working')}</span>
          </span>
        )}
        <Button variant="plain" size="xs" className={styles.lines} disabled={isGone} onClick={() => selectLines(id)}>
          {rangeLabel(t, placement)}
        </Button>
        {isOutdated && (
          <OptionalTooltip
            content={t(noteName ? 'changesOverlay.commentOutdatedTipNote' : 'changesOverlay.commentOutdatedTip')}
          >
            <span>
              <InlineTag>{t('changesOverlay.commentOutdated')}</InlineTag>
            </span>
          </OptionalTooltip>
        )}
        {!isOpen && <span className={styles.excerpt}>{body}</span>}
        {!isOpen && replies.length > 0 && (
          <InlineTag>
            {newReplies > 0
              ? t('changesOverlay.newReplyCount', { count: newReplies })
              : t('changesOverlay.replyCount', { count: replies.length })}
          </InlineTag>
        )}
        <span className={styles.tools}>
          {isSaved && (
            <IconButton
              size="xs"
              label={t(resolvedAt === null ? 'changesOverlay.resolveComment' : 'changesOverlay.reopenComment')}
              onClick={() => void (resolvedAt === null ? writes.resolve([item]) : writes.reopen([item]))}
            >
              {resolvedAt === null ? <Check aria-hidden /> : <RotateCcw aria-hidden />}
            </IconButton>
          )}
          <CommentMenu threads={threads} item={item} status={status} mayEdit={mayEdit} />
          <IconButton
            size="xs"
            aria-expanded={isOpen}
            label={t(
              isOpen
                ? 'changesOverlay.collapseComment'
                : unread
                  ? 'changesOverlay.expandCommentRowUnread'
                  : 'changesOverlay.expandCommentRow',
            )}
            onClick={() => setCardOpen(id, !isOpen)}
          >
            {isOpen ? <ChevronUp aria-hidden /> : <ChevronDown aria-hidden />}
          </IconButton>
        </span>
      </header>
      {isOpen && (
        <div className={styles.content}>
          {isEditing ? (
            <BodyEditor threads={threads} item={item} />
          ) : (
            <MessageMarkdown source={body} keepsLines className={styles.text} />
          )}
          {(isOutdated || isGone) && quoted.length > 0 && (
            <details className={styles.quoted}>
              <summary>{t('changesOverlay.commentOriginalLines')}</summary>
              <pre>{quoted.join('\n')}</pre>
            </details>
          )}
          {replies.length > 0 && (
            <ol className={styles.replies}>
              {replies.map((reply, index) => (
                <ReplyRow
                  key={index}
                  reply={reply}
                  unread={isNew(reply)}
                  candidates={delivery.candidates}
                  ref={reply === newest ? readRow : undefined}
                />
              ))}
            </ol>
          )}
          {status.kind === 'sent' && <ReplyField item={item} delivery={delivery} />}
          {(status.kind === 'unsent' || status.kind === 'attached') && !isEditing && (
            <QueueActions threads={threads} item={item} status={status} />
          )}
        </div>
      )}
    </article>
  )
}

type Translate = ReturnType<typeof useTranslation>

/**
 * A single line gets wording of its own: 5 to 5 reads as one line, 5 to 9 as a range.
 */
const rangeLabel = (t: Translate, { startLine: start, endLine: end }: CommentRange) =>
  start === end
    ? t('changesOverlay.commentLineLabel', { line: start })
    : t('changesOverlay.commentRangeLabel', { start, end })

/**
 * Chooses like `rangeLabel`, but with the wording that is set into a longer sentence, such as the
 * card's accessible name.
 */
export const placeLabel = (t: Translate, { startLine: start, endLine: end }: CommentRange): string =>
  start === end
    ? t('changesOverlay.commentPlaceLine', { line: start })
    : t('changesOverlay.commentPlaceLines', { start, end })

/** Where an agent resolved it. */
const sessionTip = (t: Translate, status: CommentStatus) =>
  status.kind === 'resolved' && status.session
    ? t('changesOverlay.statusResolvedIn', { name: status.session.label })
    : undefined

interface CommentPartProps {
  threads: CommentThreads
  item: ReviewItem
}

/**
 * The trigger is disabled until the comment is saved, so none of the actions can run on one that
 * isn't stored yet.
 */
function CommentMenu({
  threads: { delivery, writes, savedIds, leave },
  item,
  status,
  mayEdit,
}: CommentPartProps & { status: CommentStatus; mayEdit: boolean }) {
  const t = useTranslation()
  const { id, taskId } = item
  const unread = unreadReply(item)
  const newest = newestAgentReply(item)
  // The kind 'unsent' has no session to read. For the other kinds it may still be absent, so the
  // item that opens it checks again.
  const session = status.kind === 'unsent' ? null : status.session
  const [isAsking, setAsking] = useState(false)
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            variant="ghost"
            size="xs"
            iconOnly
            aria-label={t('changesOverlay.moreActions')}
            disabled={!savedIds.has(id)}
          >
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {mayEdit && (
            <DropdownMenuItem
              handsOffFocus
              onSelect={() => {
                // The editor exists only inside an open card, so a closed one has to be opened for
                // the edit to show.
                setCardOpen(id, true)
                // Creating this entry is what switches the card to `BodyEditor`; it starts from
                // the stored text.
                commentTexts.set(`edit:${id}`, item.body)
                // The field isn't mounted yet, so the focus is asked for under the same key, and
                // the editor's effect takes it up.
                commentTexts.focusNext(`edit:${id}`)
              }}
            >
              <Pencil aria-hidden className={iconClass()} />
              {t('changesOverlay.commentEdit')}
            </DropdownMenuItem>
          )}
          {session && (
            <DropdownMenuItem handsOffFocus onSelect={() => delivery.openSession(taskId, session.id)}>
              {t('changesOverlay.openSession')}
            </DropdownMenuItem>
          )}
          {newest && unread && (
            <DropdownMenuItem
              onSelect={() =>
                void writes
                  .markRead([item], newest.createdAt)
                  .then(() => announceText(t('changesOverlay.commentMarkedReadAnnounce')))
              }
            >
              {t('changesOverlay.commentMarkRead')}
            </DropdownMenuItem>
          )}
          {newest && !unread && (
            <DropdownMenuItem onSelect={() => void writes.markUnread(item)}>
              {t('changesOverlay.commentMarkUnread')}
            </DropdownMenuItem>
          )}
          <DropdownMenuItem variant="destructive" handsOffFocus onSelect={() => setAsking(true)}>
            <Trash2 aria-hidden className={iconClass()} />
            {t('changesOverlay.commentDelete')}
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('changesOverlay.commentDelete')}
        description={clipText(item.body, longestShownBody)}
        confirmLabel={t('changesOverlay.commentDelete')}
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // Closes the dialog, starts the removal and leaves at once, without waiting for the
          // result. Cancelling does only the first of these.
          setAsking(false)
          void writes.remove([item])
          leave()
        }}
      />
    </>
  )
}

/**
 * Keeps the text in `commentTexts` on each keystroke rather than in its own state. Nothing here
 * clears it on unmounting, so closing the card in the middle of an edit doesn't drop what was
 * typed.
 */
function BodyEditor({ threads, item }: CommentPartProps) {
  const { writes, leave } = threads
  const t = useTranslation()
  const key = `edit:${item.id}` as const
  const text = useCommentText(key) ?? item.body
  // What `save` compares against to see whether anything changed; `updateBody` receives it as
  // well, beside the new text.
  const initial = commentTexts.readInitial(key) ?? item.body
  const field = useRef<HTMLTextAreaElement>(null)
  // The ref is filled only after mounting, hence an effect. It runs again only for another key, so
  // typing doesn't ask for the focus anew.
  useEffect(() => commentTexts.takeFocus(key, field.current), [key])
  const isBlank = text.trim() === ''
  // Removing the entry ends the edit: the card finds no text under this key and shows the
  // comment's body again.
  const close = () => commentTexts.set(key, undefined)
  // `text` is the one from the render in which saving began, which is what makes the comparison
  // after the wait meaningful.
  async function save() {
    // The button is disabled for blank text, but the keyboard shortcut comes here directly and
    // needs this check.
    if (isBlank) return
    // Text that equals the initial one after trimming counts as saved without a write: "Rename
    // this" with a space added just closes the editor. If the write answers false, the editor
    // stays open with its text.
    const isSaved = text.trim() === initial || (await writes.updateBody(item, initial, text.trim()))
    // What was written on meanwhile stays.
    if (isSaved && commentTexts.read(key) === text) close()
  }
  // Handles Escape and Enter with Meta or Ctrl. Any other key returns early and keeps its usual
  // effect, so Enter alone still starts a new line.
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      // Doesn't call `close`, unlike the cancel button.
      leaveCommentField()
      leave()
    } else if (event.key === 'Enter' && (event.metaKey || event.ctrlKey)) void save()
    else return
    // Reached only for the keys handled above. Stopping them here keeps handlers further up from
    // acting on the same press.
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div {...{ [commentEditAttribute]: '' }} className={styles.editor}>
      <TextArea
        {...{ [textKeyAttribute]: key }}
        ref={field}
        aria-label={t('changesOverlay.commentEdit')}
        rows={2}
        value={text}
        className={styles.field}
        onChange={({ currentTarget }) => commentTexts.set(key, currentTarget.value)}
        onKeyDown={onKeyDown}
      />
      <div className={styles.actions}>
        <Button variant="ghost" size="xs" className={styles.first} onClick={close}>
          {t('changesOverlay.commentCancel')}
        </Button>
        <Button variant="primary" size="xs" disabled={isBlank} onClick={() => void save()}>
          {t('changesOverlay.commentSubmit')}
        </Button>
      </div>
    </div>
  )
}

/** Sends a comment, or puts it among those that go with the session's next prompt. */
function QueueActions({ threads, item, status }: CommentPartProps & { status: CommentStatus }) {
  const t = useTranslation()
  const { delivery, savedIds } = threads
  const { target, queue, unqueue, sendNow } = delivery
  // While the comment is on its way there is nothing to offer, which also keeps it from being sent
  // a second time from here.
  if (status.kind === 'attached' && status.sending) return null
  // Asks for exactly one comment. The last argument can be false because the card hides these
  // actions while the comment is being edited.
  const { reason } = sendControl(1, target, false)
  // An unsaved comment is blocked whatever the target allows, and the tooltip then gives saving as
  // the reason.
  const blocked = savedIds.has(item.id) ? blockedText(t, reason) : t('changesOverlay.commentSaving')
  // Decides between the two queue buttons. Removing is blocked only while the comment is unsaved,
  // since it needs no target; adding and sending also heed the target's reason.
  const isQueued = status.kind === 'attached'
  const name = target.kind === 'session' ? target.option.label : ''

  // Announces only what succeeded. `isQueued` keeps its value from the render of the click, so the
  // words match the action even if the status has changed during the wait.
  async function toggleQueue() {
    const isDone = await (isQueued ? unqueue([item]) : queue([item]))
    if (!isDone) return
    announceText(
      isQueued ? t('changesOverlay.commentUnqueuedAnnounce') : t('changesOverlay.commentQueuedAnnounce', { name }),
    )
  }
  // Adding to the queue isn't offered for the targets 'start' and 'start-elsewhere', which leaves
  // only the send button for an unsent comment. A queued one can be removed under any target.
  return (
    <footer className={styles.actions}>
      {isQueued && (
        <BlockableButton
          variant="ghost"
          className={styles.first}
          blocked={savedIds.has(item.id) ? undefined : blocked}
          onClick={() => void toggleQueue()}
        >
          {t('changesOverlay.removeFromQueue')}
        </BlockableButton>
      )}
      {!isQueued && target.kind !== 'start' && target.kind !== 'start-elsewhere' && (
        <BlockableButton
          variant="ghost"
          className={styles.first}
          blocked={blocked}
          tip={name && t('changesOverlay.queueFor', { name })}
          onClick={() => void toggleQueue()}
        >
          {t('changesOverlay.addToQueue')}
        </BlockableButton>
      )}
      <BlockableButton
        variant="outline"
        blocked={blocked}
        tip={target.kind === 'start' ? t('changesOverlay.startSessionCardTip') : undefined}
        onClick={() => void sendNow([item])}
      >
        {t(target.kind === 'start' ? 'changesOverlay.startSession' : 'changesOverlay.sendNow')}
      </BlockableButton>
    </footer>
  )
}
