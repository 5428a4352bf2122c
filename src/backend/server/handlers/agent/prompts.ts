/*
 * Turns requests about prompts, subagents and queued or held text into calls on `agent`. A normal
 * send passes through three layers: `sendAttempt` receives the session, the prompt id and a
 * function, that function calls `sendWithItems`, and its callback sends what the items carry
 * together with the attachments. `interruptAndSend` skips the first layer. Both share the leading
 * arguments in `promptArguments`, so their order must match the parameters here; a normal send
 * adds the delivery as a sixth.
 */
import { z } from 'zod'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optionalText } from '../checked.ts'
import type { HandlerSet } from '#backend/server/handlers/handler-sets.ts'
import { createAttemptSends } from './attempt-sends.ts'
import { sendWithItems } from './carried-items.ts'
import { distinctIds, promptArguments, promptAttachments } from './prompt-arguments.ts'

/** Requests with what people write to running sessions. */
export function createPromptHandlers({
  agent,
  reviewItems,
  commentLines,
  submissions,
}: Pick<BackendServices, 'agent' | 'reviewItems' | 'commentLines' | 'submissions'>) {
  // Both ways of sending use these same services to carry review items along with the text.
  const parts = { agent, reviewItems, commentLines }
  // Created once for this set of handlers, not per request, so all normal sends go through the
  // same instance. For the delivery, just the exact text `after-turn` makes a prompt wait for the
  // turn; other text, or none, gives `afterTurn: false`.
  const sendAttempt = createAttemptSends(submissions)
  return {
    sendPrompt: checked(
      [...promptArguments, optionalText],
      (sessionId, prompt, attachments, givenId, reviewItemIds, delivery) =>
        sendAttempt(sessionId, givenId, () =>
          sendWithItems(parts, { sessionId, text: prompt, promptId: givenId, reviewItemIds }, (carrying) =>
            agent.sendPrompt(sessionId, {
              ...carrying,
              attachments,
              composer: true,
              afterTurn: delivery === 'after-turn',
            }),
          ),
        ),
    ),
    interruptAndSend: checked([...promptArguments], (sessionId, prompt, attachments, givenId, reviewItemIds) =>
      sendWithItems(parts, { sessionId, text: prompt, promptId: givenId, reviewItemIds }, (carrying) =>
        agent.interruptAndSend(sessionId, { ...carrying, attachments }),
      ),
    ),
    cancel: checked([id], (sessionId) => agent.cancel(sessionId)),
    removeQueuedPrompt: checked([id, id], (sessionId, promptId) =>
      agent.dropQueuedPrompts(sessionId, 'removed', [promptId]),
    ),
    clearQueuedPrompts: checked([id], (sessionId) => agent.dropQueuedPrompts(sessionId, 'removed')),
    restoreHeldPrompts: checked([id], (sessionId) => agent.restoreHeldPrompts(sessionId)),
    confirmHeldPromptRestore: checked([id, id, distinctIds, composerDraft], (sessionId, restoreId, promptIds, draft) =>
      agent.confirmHeldPromptRestore(sessionId, restoreId, promptIds ?? [], draft),
    ),
    rewindSession: checked([id, z.unknown()], (sessionId, request) => agent.rewindSession(sessionId, request)),
    pasteReference: checked([id, z.string().min(1)], (sessionId, text) => agent.pasteReference(sessionId, text)),
    sendToSubagent: checked(
      [id, id, id, z.string().min(1), optionalText],
      (sessionId, toolCallId, name, prompt, promptId) =>
        agent.sendToSubagent(sessionId, { toolCallId, name }, prompt, promptId),
    ),
    stopSubagent: checked([id, id, id], (sessionId, toolCallId, name) =>
      agent.stopSubagent(sessionId, { toolCallId, name }),
    ),
    submitStagedTerminalPrompt: checked([id, id], (sessionId, deliveryId) =>
      agent.submitStagedTerminalPrompt(sessionId, deliveryId),
    ),
    stopBackgroundTask: checked([id, id], (sessionId, taskId) => agent.stopBackgroundTask(sessionId, taskId)),
    readInboxNow: checked([id], (sessionId) => agent.readInboxNow(sessionId)),
  } satisfies HandlerSet<'agent'>
}

/**
 * The draft as the page has it when it confirms a restore, which may differ from the held text.
 * Both fields are required, though either may be empty.
 */
const composerDraft = z.object({ text: z.string(), attachments: promptAttachments })
