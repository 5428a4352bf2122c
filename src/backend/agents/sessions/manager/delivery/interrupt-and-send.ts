/*
 * Interrupts what an agent is doing and sends a prompt in its place, by one path for terminals and
 * another for chats. Trust, admission and the terminal guard are checked before the session is
 * marked with 'prompt-admission', so a refusal there leaves no mark behind. The chat path first
 * waits for any change of hands, then finds the session anew. If its agent process has ended, a
 * prompt with content goes through the ordinary sendPrompt.
 */
import { assertTrusted } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { hasPrompt } from '../prompts/hand-to-chat.ts'
import { admitPrompt, type OutgoingPrompt, type AdmittedPrompt } from '../prompts/outgoing-prompt.ts'
import { refuseResumeOnlyPrompt } from '../records/resume-only.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { assertMayInterrupt } from './interrupt-guard.ts'
import { changesHands, settleHandover, sendPrompt } from './send-prompt.ts'
import { sendToTerminal } from './terminal-delivery.ts'

/** Stops the running turn and sends at once; without text, what waits already. */
export async function interruptAndSend(room: DeliveryRoom, id: string, outgoing: OutgoingPrompt): Promise<void> {
  const { db, live, operations } = room
  assertTrusted(room, db.getSessionMetadata(id) ?? {})
  // Counts as coming from the composer unless the caller's own composer field says otherwise,
  // since outgoing is spread last.
  const prompt = admitPrompt({ composer: true, ...outgoing })
  const terminal = live.terminal.get(id)
  if (terminal) assertMayInterrupt(room, terminal, 'interrupt-and-send')
  const isEmpty = prompt.text === '' && prompt.attachments.length === 0
  if (isEmpty && live.lacks(id, 'emptySendFlushesQueue')) return
  // Others see that a prompt is on its way as long as no queue shows it.
  const admitted = operations.begin(id, 'prompt-admission')
  try {
    if (terminal) return await interruptTerminal(room, terminal, prompt)
    await interruptChat(room, id, prompt, admitted)
  } finally {
    // Runs a second time after a chat send that went through, because interruptChat ends the mark
    // early. Ending it twice must stay harmless.
    admitted()
  }
}

async function interruptTerminal(
  room: DeliveryRoom,
  session: TerminalAgentSession,
  prompt: AdmittedPrompt,
): Promise<void> {
  // False means that the prompt waits behind a staged one: no interrupt is sent, and
  // sendToTerminal is told so.
  const afterInterrupt = assertMayInterrupt(room, session, 'interrupt-and-send')
  if (afterInterrupt) await room.terminals.interrupt(session)
  await sendToTerminal(room, session, { ...prompt, afterInterrupt }, (held) => sendPrompt(room, session.id, held))
}

async function interruptChat(
  room: DeliveryRoom,
  id: string,
  prompt: AdmittedPrompt,
  admitted: () => unknown,
): Promise<void> {
  const { db, limits, live, logger, operations, prompts } = room
  const { text, attachments, promptId, composer, origin, onAccepted } = prompt
  const sent = composer ? await prompts.attachReferenceSnapshots(id, prompt) : attachments
  // A loop, because another handover may have begun while the last one settled. The session is
  // looked up only afterwards, so that it isn't an outdated one.
  while (changesHands(room, id)) await settleHandover(room, id)
  const session = live.acp.get(id)
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  // Nothing is there to be interrupted, and nobody asked for a start.
  if (!session) throw refuseResumeOnlyPrompt(room, row, 'not running')
  // The chat already has a prompt with this id, so a repeated send is only acknowledged and not
  // queued twice.
  if (hasPrompt(session, promptId)) return onAccepted?.()
  const isEmpty = text === '' && sent.length === 0
  // An agent that has ended leaves nothing to interrupt, and is started again as for any other prompt.
  if (!isEmpty && !operations.has(id, 'spawn') && !session.hasAgentProcess()) {
    // The composer flag is cleared because the reference snapshots are already in the attachments
    // and would otherwise be attached again.
    return sendPrompt(room, id, { ...prompt, attachments: sent, composer: false })
  }
  const sending = session.interruptAndSend(text, sent, {
    ...prompts.promptContextOf(id),
    promptId,
    origin,
    onAccepted() {
      limits.noteAcceptedSend(id, prompt)
      onAccepted?.()
    },
    onFailed: (err) => logger.error('interrupt-and-send: parked draft failed', { sessionId: id, err }),
  })
  // The prompt is now with the session, so the mark needn't last until the send is over.
  admitted()
  await sending
}
