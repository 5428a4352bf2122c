/*
 * Lets a person write to a running subagent and shows what became of the messages. The text lives
 * in a draft outside the component, goes out through a mutation, and is cleared once that
 * succeeds. Messages still in the queue are listed above the form, and a dropped one is reported.
 * If the subagent ends first, unsent text moves to the session's own draft.
 */
import { useQuery } from '@tanstack/react-query'
import { SendHorizontal } from 'lucide-react'
import { useEffect, type FormEvent } from 'react'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { addToDraft, sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useDraft } from '#ui/session/composer/drafts/use-draft.ts'
import type { QueuedPrompt } from '#ui/session/transcript/stream/stream-state.ts'
import { useFormPromptIds } from '../actions/prompts.ts'
import { useSendToSubagent } from '../actions/turns.ts'
import styles from './subagent-pane.module.css'

interface SubagentMessagesProps {
  session: SessionRecord
  toolCallId: string
  name: string
  isRunning: boolean
  queuedPrompts: readonly QueuedPrompt[]
  droppedPromptReasons: ReadonlyMap<string, string>
}

/** The composer for messages to a subagent. The agent that started it passes them on. */
export function SubagentMessages({
  session,
  toolCallId,
  name,
  isRunning,
  queuedPrompts,
  droppedPromptReasons,
}: SubagentMessagesProps) {
  const t = useTranslation()
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  // The key joins session and tool call, so each subagent has a draft apart from the session's
  // own.
  const draft = sessionDrafts.draftOf(`${session.id}/subagent/${toolCallId}`)
  const text = useDraft(draft, (content) => content.text)
  const { data: lastId, isPending, mutateAsync } = useSendToSubagent()
  const promptIds = useFormPromptIds()
  // The subagent ended while the person wrote to it. The words go to the draft for the agent that started it.
  const isLate = !isRunning && !isPending && text.trim() !== ''
  // The text must be copied before the draft is cleared. Clearing makes `isLate` false, which
  // keeps the same words from being added twice. While a message is being sent nothing moves,
  // since success clears the draft and a failure leaves the text to be moved then.
  useEffect(() => {
    if (!isLate) return
    addToDraft(session.id, draft.read().text)
    draft.clear()
  }, [isLate, session.id, draft])
  const isForThis = (origin: SessionOrigin | undefined) =>
    origin?.kind === 'subagent' && origin.action === 'message' && origin.toolCallId === toolCallId
  const waiting = queuedPrompts.filter(({ origin }) => isForThis(origin))
  // `lastId` is what the last successful send answered, so only the loss of that message is
  // reported.
  const isLost = lastId !== undefined && droppedPromptReasons.get(lastId) === 'subagent-gone'
  // Until the list of agents has loaded this is undefined, and the form stays hidden.
  const canWrite = isRunning && agents?.find(({ id }) => id === session.adapterId)?.supportsSubagentMessages
  // A queued or lost message keeps the footer in place after the subagent has ended. This return
  // has to stay below the hooks, which must run on every render.
  if (!canWrite && !isLost && waiting.length === 0) return null

  const submit = (event: FormEvent) => {
    event.preventDefault()
    const prompt = text.trim()
    // Keeps a second submit from sending the message again while the first is under way.
    if (prompt === '' || isPending) return
    const message = { sessionId: session.id, toolCallId, name, prompt, promptId: promptIds.idOf(prompt) }
    // `mutateAsync` settles also when the pane is gone. The mutation itself tells of a failure.
    void mutateAsync(message).then(
      () => {
        // The id is dropped only after a success, so a failed message does not lose it.
        promptIds.forget()
        // Clears only what was sent. If the draft has changed from "go on" to "go on now" in the
        // meantime, it stays.
        if (draft.read().text.trim() === prompt) draft.clear()
      },
      () => {},
    )
  }
  return (
    <footer className={styles.messages}>
      {waiting.map((prompt) => (
        <p key={prompt.promptId}>
          {t('composer.waiting.queued')} <span>{prompt.text}</span>
        </p>
      ))}
      {isLost && <p role="alert">{t('chat.subagentPane.notDelivered', { name })}</p>}
      {canWrite && (
        <form onSubmit={submit}>
          <Input
            aria-label={t('chat.subagentPane.message')}
            placeholder={t('chat.subagentPane.message')}
            value={text}
            readOnly={isPending}
            onChange={({ currentTarget }) => draft.setText(currentTarget.value)}
          />
          <IconButton
            type="submit"
            label={t('chat.subagentPane.send')}
            disabled={text.trim() === ''}
            loading={isPending}
          >
            <SendHorizontal aria-hidden />
          </IconButton>
        </form>
      )}
    </footer>
  )
}
