import { assertTrusted } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import { askedBy } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { admitPrompt, type OutgoingPrompt } from '../prompts/outgoing-prompt.ts'
import { refuseResumeOnlyPrompt } from '../records/resume-only.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import { whileNoted } from '../prompts/begun-prompts.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { assertMayInterrupt } from './interrupt-guard.ts'
import { sendToTerminal } from './terminal-delivery.ts'

/** Operations after which the session has another agent, or none. */
const handovers = ['stop', 'restart', 'reconnect', 'reconnect-request'] as const satisfies OperationKind[]

/**
 * Operations that a prompt waits for. A program in a terminal has no object before it runs, so its start is among them:
 * what is sent meanwhile must not start another one.
 */
const awaitedFor = ({ live }: DeliveryRoom, id: string): readonly OperationKind[] =>
  live.has(id) ? handovers : [...handovers, 'spawn']

/**
 * Whether the session's object is about to be taken away or replaced. Ask again after each wait, and act in the same
 * step: a reconnect that is asked for twice is one, with the prompt of the first. An agent that can't start for long
 * counts as in its place already.
 */
export function changesHands(room: DeliveryRoom, id: string): boolean {
  const { operations } = room
  if (operations.has(id, 'stop')) return true
  return !operations.has(id, 'launch-wait') && awaitedFor(room, id).some((kind) => operations.has(id, kind))
}

export async function settleHandover(room: DeliveryRoom, id: string): Promise<void> {
  const { operations } = room
  if (operations.has(id, 'stop')) return operations.whenSettled(id, ['stop'])
  await operations.unlessItWaits(id, operations.whenSettled(id, awaitedFor(room, id)))
}

const isFromPerson = ({ composer, inboxOnly, origin }: OutgoingPrompt) =>
  inboxOnly ? composer === true : askedBy([{ origin }]) === 'person'

/**
 * Sends a prompt; every one goes through here. A session that sleeps is started for it. Where its agent can't start
 * yet, the prompt is kept with the session, and nobody waits any longer.
 */
export async function sendPrompt(room: DeliveryRoom, id: string, outgoing: OutgoingPrompt): Promise<void> {
  const { db, limits, live, operations, prompts, reconnecting, terminals } = room
  if (isFromPerson(outgoing)) operations.extra(id, 'admission')?.goOn()
  if (operations.has(id, 'admission')) await operations.unlessItWaits(id, operations.whenSettled(id, ['admission']))
  assertTrusted(room, db.getSessionMetadata(id) ?? {})
  let prompt = admitPrompt(outgoing)
  const { composer, inboxOnly, onAccepted, onInboxOutcome } = prompt
  if (composer && !live.terminal.has(id)) {
    prompt = { ...prompt, attachments: await prompts.attachReferenceSnapshots(id, prompt) }
  }
  await reconnecting.replaceOutdatedAgent(id)
  while (changesHands(room, id)) await settleHandover(room, id)
  if (operations.has(id, 'launch-wait') && (inboxOnly || !live.acp.has(id))) {
    if (inboxOnly) onInboxOutcome?.('skipped')
    else {
      terminals.keepForStart(id, prompt)
      limits.noteAcceptedSend(id, prompt)
    }
    return onAccepted?.()
  }

  const terminal = live.terminal.get(id)
  if (terminal) return sendToTerminal(room, terminal, prompt, (held) => sendPrompt(room, id, held))
  const session = live.acp.get(id)
  let isDelivered: boolean | undefined
  // One that is still being started takes prompts as well.
  if (session && (operations.has(id, 'spawn') || session.hasAgentProcess())) {
    const { delivery } = prompts.handToChat(session, prompt)
    if (inboxOnly) isDelivered = (await delivery).dispatched
  } else {
    const row = db.getSessionMetadata(id)
    if (composer && !session && row?.lastState === 'terminated') throw refuseResumeOnlyPrompt(room, row, 'stopped')
    const options = { lazyStart: true, firstPrompt: prompt }
    try {
      const start = whileNoted(room, { sessionId: id, prompt }, () =>
        reconnecting.requestReconnect(id, undefined, options),
      )
      const started = await operations.unlessItWaits(id, start)
      isDelivered = started !== 'launch-wait' && started.firstPromptDelivered
    } catch (err) {
      // The stored prompt waits for the next start, with all that it carries.
      if (db.getSessionPendingPrompts(id).some(({ promptId }) => promptId === prompt.promptId)) onAccepted?.()
      throw err
    }
  }
  if (inboxOnly) onInboxOutcome?.(isDelivered ? 'sent' : 'skipped')
  onAccepted?.()
}

/** Stops the running turn. */
export async function cancel(room: DeliveryRoom, id: string, options: { by?: string } = {}): Promise<void> {
  const { inbox, live, terminals } = room
  const terminal = live.terminal.get(id)
  const isInterrupted = terminal && assertMayInterrupt(room, terminal, 'cancel')
  if (options.by === undefined) inbox.noteStopped(id)
  if (isInterrupted) await terminals.interrupt(terminal)
  await live.acp.get(id)?.cancel(options)
}
