/*
 * Offers one button that sends the comments that are ready together, and beside it a menu to
 * choose the session, open sessions with waiting comments, queue those whose session is gone, and
 * discard the unsent ones. Saved comments pass through `groupQueued`, and its groups, along with
 * the delivery target, decide what the button sends and which menu items appear. Sending, queueing
 * and removing are left to the `delivery` and `writes` that `useCommentThreads` returns.
 */
import { ChevronDown, MessageSquareText, Send, Trash2 } from 'lucide-react'
import { useMemo, useState } from 'react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#ui/components/menus/dropdown-menu.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { blockedText, sendControl } from '../comments/comment-status.ts'
import type { DeliveryOptions } from '../comments/use-comment-delivery.ts'
import { useEditedComment } from '../comments/comment-texts.ts'
import { BlockableButton } from '../thread/blockable-button.tsx'
import { SessionItems } from '../thread/session-picker.tsx'
import { useCommentThreads } from '../thread/use-comment-threads.ts'
import { groupQueued } from './queued-groups.ts'
import styles from './review-menu.module.css'

/**
 * The other options go unchanged to `useCommentThreads`.
 */
interface ReviewMenuProps extends DeliveryOptions {
  /** Shows the list of comments; absent in the list itself. */
  onOpenPanel: (() => void) | undefined
}

/**
 * Stands in for both callbacks that the threads hook takes, as this menu neither selects lines nor
 * leaves a field. Being a constant, it has the same identity on each render.
 */
const doNothing = () => {}

/** Sends the comments of a place together. Nothing while there is none to send. `home`: the same object each time. */
export function ReviewMenu({ onOpenPanel, ...options }: ReviewMenuProps) {
  const t = useTranslation()
  const threads = useCommentThreads({ ...options, selectLines: doNothing, leave: doNothing })
  const [isAsking, setAsking] = useState(false)
  const { comments, savedIds, delivery, writes } = threads
  const { target, candidates, choose, sendNow, queue, openSession } = delivery
  // Comments that aren't saved yet are left out here, so they are neither counted, sent nor
  // discarded from this menu.
  const { unsent, queued, missing } = useMemo(() => {
    // This is an iterator that can be walked only once; `groupQueued` spreads it into an array
    // before doing anything else.
    const saved = comments.values().filter(({ id }) => savedIds.has(id))
    return groupQueued(saved, candidates)
  }, [comments, savedIds, candidates])

  // Only a target of kind 'session' carries a session. With another kind this is undefined, no
  // group matches, and `own` stays empty.
  const session = target.kind === 'session' ? target.option : undefined
  const own = queued.find((group) => group.session.id === session?.id)?.items ?? []
  // Comments queued for another open session aren't included. With 2 unsent, 3 queued for the
  // chosen session, 4 for another open one and 1 for a closed one, this holds 2 + 3 + 1 = 6, and
  // the 4 appear only as a menu item.
  const ready = [...unsent, ...own, ...missing]
  // Looks only among the comments that the button would send, so editing one that waits for
  // another session has no bearing on it.
  const editedId = useEditedComment(ready.map(({ id }) => id))
  const control = sendControl(ready.length, target, editedId !== undefined)
  const editedPath = editedId === undefined ? '' : comments.get(editedId)?.path
  // When nothing is ready, the first group queued for another session still supplies the task, so
  // the menu remains without the send button.
  const taskId = ready[0]?.taskId ?? queued[0]?.items[0]?.taskId
  // Must stay below the hooks, which have to run in the same order on each render.
  if (taskId === undefined) return null

  const startsSession = target.kind === 'start'
  return (
    <span className={styles.menu}>
      {ready.length > 0 && (
        <BlockableButton
          variant="brand-outline"
          blocked={blockedText(t, control.reason, editedPath)}
          tip={
            startsSession
              ? t('changesOverlay.startSessionTip')
              : session && t('changesOverlay.commentTargetTo', { name: session.label })
          }
          onClick={() => void sendNow(ready)}
        >
          <Send aria-hidden />
          {startsSession ? t('changesOverlay.startSession') : t('changesOverlay.sendComments', { count: ready.length })}
        </BlockableButton>
      )}
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="xs" iconOnly={ready.length > 0} aria-label={t('changesOverlay.reviewMenu')}>
            {ready.length === 0 && <MessageSquareText aria-hidden />}
            <ChevronDown aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {candidates.length > 0 && (
            <>
              <DropdownMenuLabel>{t('changesOverlay.chooseSession')}</DropdownMenuLabel>
              <SessionItems candidates={candidates} chosenId={session?.id} onChoose={({ id }) => choose(id)} />
              <DropdownMenuSeparator />
            </>
          )}
          {queued.map((group) => (
            <DropdownMenuItem
              key={group.session.id}
              handsOffFocus
              onSelect={() => openSession(taskId, group.session.id)}
            >
              {t('changesOverlay.commentsWaitingIn', { count: group.items.length, name: group.session.label })}
            </DropdownMenuItem>
          ))}
          {missing.length > 0 && (
            <DropdownMenuItem disabled={!session} onSelect={() => void queue(missing)}>
              {t('changesOverlay.commentsSessionGone')}
            </DropdownMenuItem>
          )}
          {onOpenPanel && (
            <DropdownMenuItem handsOffFocus onSelect={onOpenPanel}>
              {t('changesOverlay.commentsOpenInPanel')}
            </DropdownMenuItem>
          )}
          {unsent.length > 0 && (
            <DropdownMenuItem variant="destructive" handsOffFocus onSelect={() => setAsking(true)}>
              <Trash2 aria-hidden className={iconClass()} />
              {t('changesOverlay.discardUnsentComments')}
            </DropdownMenuItem>
          )}
        </DropdownMenuContent>
      </DropdownMenu>
      <ConfirmDialog
        open={isAsking}
        destructive
        title={t('changesOverlay.discardUnsentComments')}
        description={t('changesOverlay.modeCommentsCount', { count: unsent.length })}
        confirmLabel={t('changesOverlay.commentDraftDiscard')}
        onClose={() => setAsking(false)}
        onConfirm={() => {
          // Closes the dialog at once and doesn't wait for the removal. Only `unsent` goes; queued
          // comments and those of closed sessions stay.
          setAsking(false)
          void writes.remove(unsent)
        }}
      />
    </span>
  )
}
