import type { PromptRequest } from '#ui/session/composer/sending/chat-sender.ts'
import { dropAnchoredView } from '#ui/session/transcript/stream/history/anchored-view.ts'
import { useSessionAction, type ActionContext } from './session-action.ts'

/** Whoever writes sees the prompt, also when they were reading older history. */
const showLiveEnd = ({ sessionId }: PromptRequest, { queryClient }: ActionContext) =>
  dropAnchoredView({ queryClient, sessionId })

/** The composer tells of failures: it has the prompt. */
export const useSendPrompt = () =>
  useSessionAction(
    (agent, { attachments, delivery, prompt, promptId, reviewItemIds, sessionId }: PromptRequest) =>
      agent.sendPrompt(sessionId, prompt, attachments, promptId, reviewItemIds, delivery),
    { before: showLiveEnd },
  )

export const useInterruptAndSend = () =>
  useSessionAction(
    (agent, { attachments, prompt, promptId, reviewItemIds, sessionId }: PromptRequest) =>
      agent.interruptAndSend(sessionId, prompt, attachments, promptId, reviewItemIds),
    { before: showLiveEnd },
  )
