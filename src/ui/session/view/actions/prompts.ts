import { useState } from 'react'
import type { PromptRequest } from '#ui/session/composer/sending/chat-sender.ts'
import { dropAnchoredView } from '#ui/session/transcript/stream/history/anchored-view.ts'
import { useSessionAction, type ActionContext } from './session-action.ts'

/**
 * Returns to the end of the conversation, so that the person sees their prompt when they were reading older history.
 */
const showLiveEnd = ({ sessionId }: PromptRequest, { queryClient }: ActionContext) =>
  dropAnchoredView({ queryClient, sessionId })

/**
 * The ids of a form's prompts. The same content keeps its id until it has surely arrived: an answer may have been lost,
 * and the back end takes each id only once.
 */
class FormPromptIds {
  #last: { content: string; promptId: string } | undefined

  idOf(content: string): string {
    if (this.#last?.content !== content) this.#last = { content, promptId: crypto.randomUUID() }
    return this.#last.promptId
  }

  /** The prompt has arrived. The same text is a new prompt from now on. */
  forget(): void {
    this.#last = undefined
  }
}

export const useFormPromptIds = (): FormPromptIds => useState(() => new FormPromptIds())[0]

/** Sends a prompt. The composer reports a failure, because it has the prompt. */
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
