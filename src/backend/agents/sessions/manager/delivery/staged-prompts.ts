import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import { sendPrompt } from './send-prompt.ts'

/** Sends the prompt that is staged in a terminal. False when there was nothing to submit. */
export async function submitStagedTerminalPrompt(
  context: ManagerContext,
  id: string,
  expectedDeliveryId: string,
): Promise<boolean> {
  const { memory, terminals } = context
  const claim = terminals.claimStagedTerminalPrompt(id, expectedDeliveryId)
  if (!claim || claim === 'released') return claim === 'released'
  const { session, payload, authoredPrompt, pasteOnly, continuation } = claim
  let isSubmitted = false
  try {
    if (pasteOnly) {
      isSubmitted = await memory.terminalInputs.run(id, 'paste', () => terminals.pasteStagedInput(session, payload))
    } else {
      const staged = { authoredText: payload.prompt, ...(continuation !== undefined && { continuation }) }
      await sendPrompt(context, id, authoredPrompt, payload.attachments, undefined, { staged })
      isSubmitted = true
    }
    return isSubmitted
  } finally {
    terminals.settleStagedSubmission(session, isSubmitted)
  }
}

/** Brings the first prompt to a terminal session that was just started. The start counts, whatever comes of it. */
export async function holdFirstTerminalTurn(
  context: ManagerContext,
  started: StartSessionResult,
  prompt: string,
  options: { attachments?: PromptAttachment[]; origin?: SessionOrigin; reviewItems?: readonly string[] },
): Promise<StartSessionResult> {
  const { logger, terminals } = context
  const { sessionId } = started
  const { attachments, origin, reviewItems } = options
  try {
    await sendPrompt(context, sessionId, prompt, attachments, undefined, { unattended: true, origin, reviewItems })
    const isDelivered = terminals.firstTurnHold(sessionId) === 'delivered'
    return { ...started, ...(isDelivered ? { promptDelivered: true } : { promptRetained: true }) }
  } catch (err) {
    logger.warn('first turn could not be held for a started terminal session', { sessionId, err })
    return terminals.firstTurnHold(sessionId) === 'held' ? { ...started, promptRetained: true } : started
  }
}
