import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ManagerContext } from '../manager-context.ts'
import { later } from '../ownership.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { TerminalPromptRejectedError } from '../session-errors.ts'
import { noteAcceptedSend } from './accepted-send.ts'
import { sendPrompt, type SendOptions } from './send-prompt.ts'

/** As much of a message as its sender is reminded of. */
const maxQuotedChars = 200

/** Types a prompt into the agent's program. One that nobody waits for gives way to a person who writes there. */
export async function sendToTerminal(
  context: ManagerContext,
  session: TerminalAgentSession,
  prompt: string,
  attachments: PromptAttachment[],
  promptId: string,
  options: SendOptions,
): Promise<void> {
  const { terminals } = context
  const { inboxOnly, unattended, staged, onAccepted, onInboxOutcome } = options
  if (inboxOnly) {
    onInboxOutcome?.((await session.wakeForInbox()) === 'released' ? 'sent' : 'skipped')
    return onAccepted?.()
  }
  if (!staged) assertNoStagedPromptAhead(context, session, unattended)
  if (unattended && terminals.isInputOccupied(session)) {
    return holdUnattendedTerminalSend(context, session, prompt, attachments, promptId, options)
  }
  const { origin, afterInterrupt, resetWait, reviewItems } = options
  const marks = { origin, unattended, afterInterrupt, staged, resetWait, reviewItems }
  await terminals.send(session, prompt, { attachments, promptId, ...marks })
  noteAcceptedSend(context, session.id, options)
  onAccepted?.()
}

/** A person may pass a prompt that doesn't block the terminal; what nobody waits for never does. */
export function assertNoStagedPromptAhead(
  { terminals }: ManagerContext,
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

/** Keeps the prompt until the person has cleared the input line. */
export function holdUnattendedTerminalSend(
  context: ManagerContext,
  session: TerminalAgentSession,
  prompt: string,
  attachments: PromptAttachment[],
  promptId: string,
  options: SendOptions,
): void {
  const { live, logger, terminals } = context
  const { id, adapterName } = session
  const { origin, heldReplay = false, onHeld, onDropped } = options
  const sender = origin?.kind === 'session' ? live.get(origin.sessionId)?.session : undefined
  const drop = () => {
    onDropped?.(id)
    tellDroppedSender(context, id, adapterName, prompt, options)
  }
  const send = async () => {
    try {
      await sendPrompt(context, id, prompt, attachments, promptId, { ...options, heldReplay: true, onHeld: undefined })
    } catch (err) {
      logger.warn('a held unattended terminal send was not delivered', { sessionId: id, err })
      drop()
    }
  }
  const attachmentNames = attachments.map(({ name }) => name)
  const held = { ...(sender && { senderAgentName: sender.adapterName }), prompt, attachmentNames, send, drop }
  terminals.holdUnattendedSend(session, held, { atHead: heldReplay })
  onHeld?.()
}

/** Only an agent that sent the message with its own tool expects an answer. */
function tellDroppedSender(
  context: ManagerContext,
  id: string,
  adapterName: string,
  prompt: string,
  { origin }: SendOptions,
): void {
  const { db, inbox, logger, memory } = context
  if (origin?.kind !== 'session' || origin.via !== 'session_send' || !inbox.tellSender || memory.isShuttingDown) return
  const row = db.getSessionMetadata(id)
  const label = row?.customLabel || row?.label || adapterName
  const text = `Your message to ${label} was not delivered: it waited for the user to clear the session's input line and was dropped before it could be sent. Send it again if it still matters. It began: "${prompt.slice(0, maxQuotedChars)}"`
  later(context, id, async () => {
    try {
      await inbox.tellSender?.(origin.sessionId, id, text)
    } catch (err) {
      logger.warn('the sender of a dropped held terminal send could not be told', { sessionId: origin.sessionId, err })
    }
  })
}
