import { useState } from 'react'
import type { PromptRequest } from '#ui/session/composer/sending/chat-sender.ts'
import { dropAnchoredView } from '#ui/session/transcript/stream/history/anchored-view.ts'
import { useSessionAction, type ActionContext } from './session-action.ts'

/** Whoever writes sees the prompt, also when they were reading older history. */
const showLiveEnd = ({ sessionId }: PromptRequest, { queryClient }: ActionContext) =>
  dropAnchoredView({ queryClient, sessionId })

/**
 * Names what a form sends. What is sent again unchanged keeps its id until it has arrived for certain: an answer may have
 * been lost, and the back end takes nothing twice under one id.
 */
class FormPromptIds {
  #last: { content: string; promptId: string } | undefined

  idOf(content: string): string {
    if (this.#last?.content !== content) this.#last = { content, promptId: crypto.randomUUID() }
    return this.#last.promptId
  }

  /** It has arrived. The same words are another prompt from now on. */
  forget(): void {
    this.#last = undefined
  }
}

export const useFormPromptIds = (): FormPromptIds => useState(() => new FormPromptIds())[0]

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
