/*
 * Submits a prompt that is staged in a terminal, and brings the first prompt to a terminal session
 * that has just started. Both rely on `sendPrompt` for the delivery and on the terminals port for
 * what is staged or held. A claimed submission must be settled afterwards, whether it worked or
 * threw.
 */
import type { StartSessionResult } from '#common/session/start-request.ts'
import type { OutgoingPrompt } from '../prompts/outgoing-prompt.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { sendPrompt } from './send-prompt.ts'

/** Sends the prompt that is staged in a terminal. False when there was nothing to submit. */
export async function submitStagedTerminalPrompt(
  room: DeliveryRoom,
  id: string,
  expectedDeliveryId: string,
): Promise<boolean> {
  const { memory, terminals } = room
  const claim = terminals.claimStagedTerminalPrompt(id, expectedDeliveryId)
  // A `released` claim counts as submitted with nothing more to do. Both early returns come before
  // the `try`, so nothing is settled without a claim.
  if (!claim || claim === 'released') return claim === 'released'
  const { session, payload, authoredPrompt, pasteOnly, continuation } = claim
  let isSubmitted = false
  try {
    if (pasteOnly) {
      isSubmitted = await memory.terminalInputs.run(id, 'paste', () => terminals.pasteStagedInput(session, payload))
    } else {
      // `staged` lets this send pass the check for a staged prompt ahead, which would otherwise
      // refuse it because of itself.
      const staged = { authoredText: payload.prompt, ...(continuation !== undefined && { continuation }) }
      await sendPrompt(room, id, { text: authoredPrompt, attachments: payload.attachments, staged })
      isSubmitted = true
    }
    return isSubmitted
  } finally {
    terminals.settleStagedSubmission(session, isSubmitted)
  }
}

/** Brings the first prompt to a terminal session that was just started. The start counts, whatever comes of it. */
export async function holdFirstTerminalTurn(
  room: DeliveryRoom,
  started: StartSessionResult,
  { text, attachments, origin, reviewItems }: OutgoingPrompt,
): Promise<StartSessionResult> {
  const { logger, terminals } = room
  const { sessionId } = started
  try {
    // A first turn that is already delivered or held must not be sent a second time.
    const isTaken = ['delivered', 'held'].includes(terminals.firstTurnHold(sessionId))
    if (!isTaken) await sendPrompt(room, sessionId, { text, attachments, origin, reviewItems, unattended: true })
    const isDelivered = terminals.firstTurnHold(sessionId) === 'delivered'
    return { ...started, ...(isDelivered ? { promptDelivered: true } : { promptRetained: true }) }
  } catch (err) {
    logger.warn('first turn could not be held for a started terminal session', { sessionId, err })
    return terminals.firstTurnHold(sessionId) === 'held' ? { ...started, promptRetained: true } : started
  }
}
