import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { requireText } from '#backend/server/handlers/request-checks.ts'
import { readPrompt } from './prompt-arguments.ts'

/** What people write to running sessions. */
export const createPromptHandlers = ({ agent }: Pick<BackendServices, 'agent'>) =>
  ({
    sendPrompt(...given) {
      const { sessionId, prompt, attachments, promptId, reviewItemIds } = readPrompt(given)
      const afterTurn = given[5] === 'after-turn'
      return agent.sendPrompt(sessionId, prompt, attachments, promptId, {
        composer: true,
        ...(reviewItemIds && { reviewItems: reviewItemIds }),
        ...(afterTurn && { afterTurn }),
      })
    },
    interruptAndSend(...given) {
      const { sessionId, prompt, attachments, promptId, reviewItemIds } = readPrompt(given)
      return agent.interruptAndSend(sessionId, prompt, attachments, promptId, reviewItemIds)
    },
    cancel: (sessionId) => agent.cancel(requireText(sessionId, 'sessionId')),
    rewindSession: (sessionId, request) => agent.rewindSession(requireText(sessionId, 'sessionId'), request),
    pasteReference: (sessionId, text) =>
      agent.pasteReference(requireText(sessionId, 'sessionId'), requireText(text, 'text')),
  }) satisfies HandlerSet<'agent'>
