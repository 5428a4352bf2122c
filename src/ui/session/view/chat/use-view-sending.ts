import type { SessionRecord } from '#common/session/record.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { PromptRequest } from '#ui/session/composer/sending/chat-sender.ts'
import { useChatSending, type ChatSending } from '#ui/session/composer/sending/use-chat-sending.ts'
import { buildReviewPrompt } from '#ui/session/transcript/requests/reviews/review-prompt.ts'
import type { HeldReviewItems } from '#ui/session/transcript/requests/reviews/use-held-review-items.ts'
import { useScrollControls } from '#ui/session/transcript/rows/scroll-controls.ts'
import { noSendFollowers } from '#ui/stand-ins.ts'
import { useInterruptAndSend, useSendPrompt } from '../actions/prompts.ts'
import { takesPrompts } from '../cards/facts-of-session.ts'
import { sendFailureMessage } from '../failures/failure-texts.ts'
import { isTurnActive } from '../status/session-facts.ts'

/** How the view's composer sends. */
export function useViewSending(
  session: SessionRecord,
  { items: comments, hold, release }: HeldReviewItems,
  onAuthRequired: ((session: SessionRecord) => void) | undefined,
): ChatSending {
  const { mutateAsync: sendPrompt } = useSendPrompt()
  const { mutateAsync: interruptAndSend } = useInterruptAndSend()
  const { scrollToBottom } = useScrollControls()
  const turnActive = isTurnActive(session)
  const send =
    (request: (prompt: PromptRequest) => Promise<unknown>, isNext: boolean) => async (prompt: PromptRequest) => {
      // Whoever has read further up sees their words, and what comes of them.
      if (isNext) scrollToBottom()
      try {
        return await request(prompt)
      } catch (err) {
        if (err instanceof CodedError && err.code === 'auth_failed') onAuthRequired?.(session)
        throw err
      }
    }
  return useChatSending({
    ...noSendFollowers,
    session,
    accepting: takesPrompts(session),
    canInterrupt: turnActive,
    sendPrompt: send(sendPrompt, !turnActive),
    interruptAndSend: send(interruptAndSend, true),
    describeFailure: (error, restored) => sendFailureMessage(error, translate, session.adapterName, restored),
    reviewComments: { hold, release, build: (text) => buildReviewPrompt(text, comments, session.worktreePath) },
  })
}
