/*
 * Draws the card in which a new comment is written, and hands it to the queue or to a session. The
 * words live in `commentTexts` under `draft:` plus the store key, not in the component, so they
 * are still there when the lines are drawn anew. Typing writes to that store, and the hook brings
 * the text back. Buttons and shortcuts both end in `submit`, which looks for what blocks it,
 * starts the write and gives the focus back.
 */
import { ChevronDown } from 'lucide-react'
import { useEffect, useRef, type KeyboardEvent } from 'react'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { Translator } from '#contract/messages/translator.ts'
import { commentHomes } from '../comments/comment-homes.ts'
import { blockedText, sendControl } from '../comments/comment-status.ts'
import { commentTexts, useCommentText } from '../comments/comment-texts.ts'
import { discardCommentDraft } from '../comments/discard-comment-draft.ts'
import type { SubmitMode } from '../comments/use-comment-writes.ts'
import type { CommentDraft, CommentRange } from '../comment-placement.ts'
import { BlockableButton } from './blockable-button.tsx'
import { draftAttribute, type CommentThreads } from './comment-threads.ts'
import { textKeyAttribute } from './keep-writing.ts'
import { SessionPicker } from './session-picker.tsx'
import styles from './thread.module.css'

export const commentTitle = (t: Translator, { startLine: start, endLine: end }: CommentRange): string =>
  start === end
    ? t('changesOverlay.commentOnLine', { line: start })
    : t('changesOverlay.commentOnLines', { start, end })

/** Writes a new comment, below the lines that it is about. */
export function DraftComposer({ threads, draft }: { threads: CommentThreads; draft: CommentDraft }) {
  const t = useTranslation()
  const { storeKey, delivery, writes, leave } = threads
  const { target, candidates, choose } = delivery
  const text = useCommentText(`draft:${storeKey}`) ?? ''
  const isBlank = text.trim() === ''
  // Stays undefined both when a new session would be started and when there is no target;
  // `startsSession` tells the two apart.
  const session = target.kind === 'session' ? target.option : undefined
  const startsSession = target.kind === 'start'
  const send = sendControl(1, target, false)
  // Without words, only the lines go along, for which there has to be a session.
  const needsNote = isBlank && !session ? t('changesOverlay.addCommentNeedsNote') : undefined
  // A missing note is named first, even if something else blocks the sending too. Only the send
  // button takes this; the queue button is blocked by `needsNote` alone.
  const sendBlocked = needsNote ?? blockedText(t, send.reason)

  const field = useRef<HTMLTextAreaElement>(null)
  // Runs again for each new draft object, not just on mount. `openDraft` in the controller asks
  // for the focus with `focusNext` under the same key before it sets the draft, so the two keys
  // have to match.
  useEffect(() => commentTexts.takeFocus(`draft:${storeKey}`, field.current), [storeKey, draft])

  function submit(mode: SubmitMode) {
    // The shortcuts come here without passing the buttons, so the blocks are looked at again. A
    // missing note stops both modes, any other reason only `send`. With a session and a blank
    // text, `queue` goes on, and the lines are written without words.
    if (needsNote ?? (mode === 'send' ? sendBlocked : undefined)) return
    // Not waited for: the focus goes back to the code at once, while the write may still be under
    // way.
    void writes.submit(draft, text, mode)
    leave()
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      event.preventDefault()
      event.stopPropagation()
      // Escape drops a draft only when it is blank. One with words stays in the store, and just
      // the focus leaves.
      if (isBlank) commentHomes.discardDraft(storeKey)
      return leave()
    }
    // Enter alone stays a line break. With Ctrl or Meta it queues, with Shift as well it sends,
    // and with Alt nothing is done here.
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey) || event.altKey) return
    event.preventDefault()
    event.stopPropagation()
    submit(event.shiftKey ? 'send' : 'queue')
  }
  const modifier = { modifier: modifierKeyLabel }
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- keys of the field that it holds
    <section
      {...{ [draftAttribute]: '' }}
      aria-label={commentTitle(t, draft)}
      className={styles.card}
      onKeyDown={onKeyDown}
    >
      <TextArea
        {...{ [textKeyAttribute]: `draft:${storeKey}` }}
        ref={field}
        aria-label={commentTitle(t, draft)}
        placeholder={commentTitle(t, draft)}
        rows={2}
        value={text}
        className={styles.field}
        onChange={({ currentTarget }) => commentTexts.set(`draft:${storeKey}`, currentTarget.value)}
      />
      <footer className={styles.actions}>
        {(session || startsSession) && (
          <SessionPicker candidates={candidates} chosenId={session?.id} onChoose={({ id }) => choose(id)}>
            <Button variant="ghost" size="xs" className={styles.target} disabled={candidates.length === 0}>
              <span>
                {session
                  ? t('changesOverlay.commentTargetTo', { name: session.label })
                  : t('changesOverlay.commentTargetNewSession')}
              </span>
              {candidates.length > 0 && <ChevronDown aria-hidden className={iconClass('sm')} />}
            </Button>
          </SessionPicker>
        )}
        <Button
          variant="ghost"
          size="xs"
          className={styles.first}
          onClick={() => {
            // Unlike Escape, this discards the draft whether or not something has been typed.
            discardCommentDraft(storeKey)
            leave()
          }}
        >
          {t('changesOverlay.commentCancel')}
        </Button>
        <BlockableButton
          variant="outline"
          blocked={sendBlocked}
          tip={startsSession ? t('changesOverlay.startSessionCardTip') : t('changesOverlay.sendNowShortcut', modifier)}
          onClick={() => submit('send')}
        >
          {t(startsSession ? 'changesOverlay.startSession' : 'changesOverlay.sendNow')}
        </BlockableButton>
        <BlockableButton
          variant="primary"
          blocked={needsNote}
          tip={session && t('changesOverlay.addCommentShortcut', modifier)}
          onClick={() => submit('queue')}
        >
          {t(session ? 'changesOverlay.addToQueue' : 'changesOverlay.addComment')}
        </BlockableButton>
      </footer>
    </section>
  )
}
