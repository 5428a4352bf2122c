import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { readArgument, readOptionalText, requireText } from '#backend/server/handlers/request-checks.ts'
import { sendWithItems } from './carried-items.ts'
import { promptAttachments, readIds, readPrompt } from './prompt-arguments.ts'

/** What people write to running sessions. */
export const createPromptHandlers = ({ agent, reviewItems }: Pick<BackendServices, 'agent' | 'reviewItems'>) =>
  ({
    sendPrompt(...given) {
      const { sessionId, prompt, attachments, ...carried } = readPrompt(given)
      const afterTurn = given[5] === 'after-turn'
      return sendWithItems(reviewItems, { sessionId, ...carried }, (promptId) =>
        agent.sendPrompt(sessionId, prompt, attachments, promptId, {
          composer: true,
          reviewItems: carried.reviewItemIds,
          afterTurn,
        }),
      )
    },
    interruptAndSend(...given) {
      const { sessionId, prompt, attachments, ...carried } = readPrompt(given)
      return sendWithItems(reviewItems, { sessionId, ...carried }, (promptId) =>
        agent.interruptAndSend(sessionId, prompt, attachments, promptId, carried.reviewItemIds),
      )
    },
    cancel: (sessionId) => agent.cancel(requireText(sessionId, 'sessionId')),
    removeQueuedPrompt: (sessionId, promptId) =>
      agent.dropQueuedPrompts(requireText(sessionId, 'sessionId'), 'removed', [requireText(promptId, 'promptId')]),
    clearQueuedPrompts: (sessionId) => agent.dropQueuedPrompts(requireText(sessionId, 'sessionId'), 'removed'),
    restoreHeldPrompts: (sessionId) => agent.restoreHeldPrompts(requireText(sessionId, 'sessionId')),
    confirmHeldPromptRestore: (sessionId, restoreId, promptIds, draft) =>
      agent.confirmHeldPromptRestore(
        requireText(sessionId, 'sessionId'),
        requireText(restoreId, 'restoreId'),
        readIds(promptIds) ?? [],
        readArgument(composerDraft, draft),
      ),
    rewindSession: (sessionId, request) => agent.rewindSession(requireText(sessionId, 'sessionId'), request),
    pasteReference: (sessionId, text) =>
      agent.pasteReference(requireText(sessionId, 'sessionId'), requireText(text, 'text')),
    sendToSubagent: (sessionId, toolCallId, name, prompt, promptId) =>
      agent.sendToSubagent(
        requireText(sessionId, 'sessionId'),
        { toolCallId: requireText(toolCallId, 'toolCallId'), name: requireText(name, 'name') },
        requireText(prompt, 'prompt'),
        readOptionalText(promptId),
      ),
    stopSubagent: (sessionId, toolCallId, name) =>
      agent.stopSubagent(requireText(sessionId, 'sessionId'), {
        toolCallId: requireText(toolCallId, 'toolCallId'),
        name: requireText(name, 'name'),
      }),
    submitStagedTerminalPrompt: (sessionId, deliveryId) =>
      agent.submitStagedTerminalPrompt(requireText(sessionId, 'sessionId'), requireText(deliveryId, 'deliveryId')),
    readInboxNow: (sessionId) => agent.readInboxNow(requireText(sessionId, 'sessionId')),
  }) satisfies HandlerSet<'agent'>

const composerDraft = z.object({ text: z.string(), attachments: promptAttachments })
