import { askedBy } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { isBusy } from '#common/session/state.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import type { OutgoingPrompt, AdmittedPrompt } from '../prompts/outgoing-prompt.ts'
import { later } from '../registry/ownership.ts'
import { TerminalPromptRejectedError } from '../session-errors.ts'
import { notePrompt } from '../prompts/begun-prompts.ts'
import type { DeliveryRoom } from './delivery-room.ts'

/** How much of a message its sender is reminded of. */
const maxQuotedChars = 200

/** Sends a prompt that was held back down the whole road again: the session may have another agent by then. */
type Resend = (prompt: OutgoingPrompt) => Promise<void>

/** Types a prompt into the agent's program. One that nobody waits for gives way to a person who writes there. */
export async function sendToTerminal(
  room: DeliveryRoom,
  session: TerminalAgentSession,
  prompt: AdmittedPrompt,
  resend: Resend,
): Promise<void> {
  const { inbox, limits, terminals } = room
  const { inboxOnly, unattended, staged, onAccepted, onInboxOutcome } = prompt
  if (inboxOnly) {
    onInboxOutcome?.((await session.wakeForInbox()) === 'released' ? 'sent' : 'skipped')
    return onAccepted?.()
  }
  if (!staged) assertNoStagedPromptAhead(room, session, unattended)
  if (unattended && terminals.isInputOccupied(session)) {
    return holdUnattendedTerminalSend(room, session, prompt, resend)
  }
  const { text, attachments, promptId, origin, afterInterrupt, resetWait, reviewItems } = prompt
  const marks = { origin, unattended, afterInterrupt, staged, resetWait, reviewItems }
  // A prompt of another agent waits for no place here: the person has the terminal at hand.
  if (askedBy([prompt]) === 'agent' && !isBusy(session.state)) inbox.turns.follow(session.id)
  await terminals.send(session, text, { attachments, promptId, ...marks })
  limits.noteAcceptedSend(session.id, prompt)
  onAccepted?.()
}

/**
 * Fails when a staged prompt is in the way. A person may pass one that doesn't block the terminal; what nobody waits
 * for never does.
 */
export function assertNoStagedPromptAhead(
  { terminals }: Pick<DeliveryRoom, 'terminals'>,
  session: TerminalAgentSession,
  isUnattended = false,
): void {
  const ahead = terminals.stagedPromptAhead(session)
  if (ahead === 'none' || (ahead !== 'blocking' && !isUnattended)) return
  const { adapterName, retainedPrompt } = session
  const reason =
    ahead !== 'blocking' && retainedPrompt?.pasteOnly
      ? `${adapterName} has not finished starting, so nothing can be sent to it yet.`
      : `An earlier prompt for ${adapterName} is still waiting to be submitted. Submit or cancel it first.`
  throw new TerminalPromptRejectedError('staged_prompt_waiting', `The prompt was not sent. ${reason}`)
}

/** Keeps the prompt until the person has cleared the input line, for as long as the program runs. */
export function holdUnattendedTerminalSend(
  room: DeliveryRoom,
  session: TerminalAgentSession,
  prompt: AdmittedPrompt,
  resend: Resend,
): void {
  const { live, logger, terminals } = room
  const { id, adapterName } = session
  const { text, attachments, origin, heldReplay = false, onHeld, onDropped } = prompt
  const sender = origin?.kind === 'session' ? live.get(origin.sessionId)?.session : undefined
  const forget = notePrompt(room, { sessionId: id, prompt: { ...prompt, heldReplay: false }, isHeld: true })
  const drop = () => {
    forget()
    onDropped?.(id)
    reportDropToSender(room, id, adapterName, prompt)
  }
  const send = async () => {
    forget()
    try {
      await resend({ ...prompt, heldReplay: true, onHeld: undefined })
    } catch (err) {
      logger.warn('a held unattended terminal send was not delivered', { sessionId: id, err })
      drop()
    }
  }
  const attachmentNames = attachments.map(({ name }) => name)
  const held = { ...(sender && { senderAgentName: sender.adapterName }), prompt: text, attachmentNames, send, drop }
  terminals.holdUnattendedSend(session, held, { atHead: heldReplay })
  onHeld?.()
}

/** Tells the sender that its message was dropped. Only an agent that sent it with its own tool expects an answer. */
export function reportDropToSender(
  room: DeliveryRoom,
  id: string,
  adapterName: string,
  { text: prompt, origin }: OutgoingPrompt,
): void {
  const { db, inbox, logger, operations } = room
  if (origin?.kind !== 'session' || origin.via !== 'session_send' || operations.isShuttingDown) return
  const row = db.getSessionMetadata(id)
  const label = row?.customLabel || row?.label || adapterName
  const text = `Your message to ${label} was not delivered: it waited for the user to clear the session's input line and was dropped before it could be sent. Send it again if it still matters. It began: "${prompt.slice(0, maxQuotedChars)}"`
  later(room, id, async () => {
    try {
      await inbox.tellSender(origin.sessionId, id, text)
    } catch (err) {
      logger.warn('the sender of a dropped held terminal send could not be told', { sessionId: origin.sessionId, err })
    }
  })
}
