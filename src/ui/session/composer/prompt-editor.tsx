/*
 * Lets the person change an earlier prompt and send it again through `rewindAndResend`. The text
 * lives in the draft that `edit` carries, while the choice of attachments is local state that
 * starts with the whole list and can only shrink. The send key and the send button share one
 * function, and `edit` also supplies the progress and the error shown here.
 */
import { useEffect, useRef, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ComposerCardFooter, ComposerCardFrame } from '#ui/work/composer/composer-card.tsx'
import { DraftAttachments } from './attachments/draft-attachments.tsx'
import styles from './composer.module.css'
import { useDraft } from './drafts/use-draft.ts'
import { PromptComposerEditor, type ComposerEditorHandle } from './editor/prompt-composer-editor.tsx'
import { useSendShortcut } from './send-menu/composer-actions.ts'
import type { PromptEdit } from './sending/prompt-edits.ts'
import type { ChatSending } from './sending/use-chat-sending.ts'

/** Replaces the composer while an earlier prompt is edited. */
export function PromptEditor({ edit, sending }: { edit: PromptEdit; sending: ChatSending }) {
  const t = useTranslation()
  const editor = useRef<ComposerEditorHandle>(null)
  const { draft, attachments } = edit
  /** The attachments that are kept, as indexes into the prompt's list. */
  const [kept, setKept] = useState(() => attachments.map((_, place) => place))
  // Blank text still counts as a prompt while an attachment is kept: "  " with `kept` at [1] can
  // be sent, and with [] it can't.
  const isEmpty = useDraft(draft, ({ text }) => text.trim() === '') && kept.length === 0
  useEffect(() => editor.current?.focus(), [])

  const send = () => {
    // The send key calls this without passing the disabled button, so emptiness is checked here
    // too.
    if (!isEmpty) void sending.rewindAndResend(draft.read().text.trim(), kept)
  }
  return (
    <ComposerCardFrame role="region" aria-label={t('composer.edit.title')} className={styles.frame}>
      <p className={styles.editNote}>
        <strong>{t('composer.edit.title')}</strong> {t('composer.edit.warning')}
      </p>
      {kept.length > 0 && (
        <DraftAttachments
          attachments={kept.map((place) => {
            // `kept` holds only places from the initial list, hence the `!`. The place also serves
            // as the id: removing "1" from [0, 1, 2] leaves [0, 2], and the last attachment is
            // still "2".
            const { name, mimeType = 'application/octet-stream' } = attachments[place]!
            return { id: `${place}`, name, mimeType }
          })}
          onRemove={(id) => setKept(kept.filter((place) => `${place}` !== id))}
        />
      )}
      <PromptComposerEditor
        ref={editor}
        draft={draft}
        label={t('composer.edit.title')}
        readOnly={edit.sending}
        keys={{
          combos: { send: useSendShortcut(), interruptAndSend: null, sendAfterTurn: null, page: [] },
          onSend: send,
          onFirstChance({ key }) {
            // Escape calls `leaveEdit`, whereas the cancel button calls `cancelEdit`. Every other
            // key returns false.
            if (key === 'Escape') sending.leaveEdit()
            return key === 'Escape'
          },
        }}
        paste={{}}
      />
      {edit.error && (
        <p role="alert" className={styles.editError}>
          {edit.error}
        </p>
      )}
      <ComposerCardFooter
        start={null}
        end={
          <>
            <Button variant="ghost" size="sm" disabled={edit.sending} onClick={sending.cancelEdit}>
              {t('common.cancel')}
            </Button>
            <Button variant="primary" size="sm" loading={edit.sending} disabled={isEmpty} onClick={send}>
              {t('composer.edit.send')}
            </Button>
          </>
        }
      />
    </ComposerCardFrame>
  )
}
