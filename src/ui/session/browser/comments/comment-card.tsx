/*
 * Draws the form in which a comment on a picked element is written and sent. The text isn't kept
 * here but in the tab store, so each keystroke writes the whole comment back and the card draws
 * what the store then holds. Sending uploads the picture first, because the prompt names its path,
 * then sends the prompt and clears the stored comment, which removes the card.
 */
import { useMutation } from '@tanstack/react-query'
import { TextArea } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useDiscardQuestion } from '#ui/components/primitives/dialog/discard-question.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useFormPromptIds, useSendPrompt } from '#ui/session/view/actions/prompts.ts'
import { writeBrowserComment, type BrowserComment } from '../tabs.ts'
import { formatBrowserCommentPrompt } from './browser-comment.ts'
import styles from '../pane/browser-pane.module.css'

/** Stores the picture of the element as a file for the agent. The comment is sent without one when that fails. */
async function storePicture(agent: BackendClient['agent'], sessionId: string, picture: string): Promise<string | null> {
  const bytes = Uint8Array.fromBase64(picture).buffer
  const target = { kind: 'session', sessionId } as const
  const file = { target, name: 'element.png', mimeType: 'image/png', bytes }
  // A failed upload becomes null, and the prompt then has no screenshot line.
  return agent.uploadAttachment(file).then(
    ({ path }) => path,
    () => null,
  )
}

/** Lets the person write about an element of the page. The agent gets that as a prompt. */
export function CommentCard({ sessionId, comment }: { sessionId: string; comment: BrowserComment }) {
  const t = useTranslation()
  const { agent } = useBackendClient()
  const { mutateAsync: sendPrompt } = useSendPrompt()
  const promptIds = useFormPromptIds()
  const { element, box, picture, text } = comment
  const send = useMutation({
    async mutationFn() {
      // Without a picture nothing is uploaded, and the empty value goes on as the path.
      const path = picture && (await storePicture(agent, sessionId, picture))
      const prompt = formatBrowserCommentPrompt(element, text, path)
      // The whole comment is the key for the id, so sending it again unchanged after a failure
      // asks with the same key, while an edit gives another one. The ids are forgotten only after
      // the prompt was sent.
      await sendPrompt({ sessionId, prompt, promptId: promptIds.idOf(JSON.stringify(comment)) })
      promptIds.forget()
    },
    // Runs on success only. After a failure the comment stays in the store, and the person can
    // send it again.
    onSuccess: () => writeBrowserComment(sessionId, null),
    onError: (cause) => toast.error({ title: t('browser.comment.failed'), cause }),
  })
  // Spaces alone count as nothing written, both for sending and for the discard question.
  const isReady = text.trim() !== ''
  const { close, question } = useDiscardQuestion({
    edited: isReady,
    goesWithPage: false,
    description: t('browser.comment.discardBody'),
    onClose: () => writeBrowserComment(sessionId, null),
  })
  // The card's offset is in page pixels until it is scaled: a box with `y` 100 and `height` 30
  // gives 100 + 30 + 8 = 138, which is 69px at a page scale of 0.5. The outer `max` keeps it from
  // going above the pane when less than 12rem is left.
  return (
    <>
      <form
        aria-label={t('browser.comment.title')}
        className={styles.dialog}
        // The card stands below the element that it is about, as far as there is room.
        style={
          box
            ? { insetBlockStart: `max(0px, min(var(--page-scale) * ${box.y + box.height + 8}px, 100% - 12rem))` }
            : undefined
        }
        onSubmit={(event) => {
          event.preventDefault()
          // The check is needed besides the disabled button, because `requestSubmit` from the
          // keyboard doesn't go through that button.
          if (isReady) send.mutate()
        }}
        onKeyDown={(event) => {
          // While an input method is composing, Escape and Enter belong to it and must neither
          // close nor send.
          if (event.nativeEvent.isComposing) return
          if (event.key === 'Escape') close()
          if (event.key === 'Enter' && (event.ctrlKey || event.metaKey)) event.currentTarget.requestSubmit()
        }}
      >
        <p>{element.displayName}</p>
        <TextArea
          autoFocus
          aria-label={t('browser.comment.label')}
          placeholder={t('browser.comment.label')}
          disabled={send.isPending}
          value={text}
          onChange={(event) => writeBrowserComment(sessionId, { ...comment, text: event.target.value })}
        />
        <div>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button type="submit" variant="primary" disabled={!isReady} loading={send.isPending}>
            {t('browser.comment.send')}
          </Button>
        </div>
      </form>
      {question}
    </>
  )
}
