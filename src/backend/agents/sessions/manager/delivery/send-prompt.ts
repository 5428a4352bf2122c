import { randomUUID } from 'node:crypto'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { TurnRetryMark } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import type { ManagerContext } from '../manager-context.ts'
import { attachReferenceSnapshots } from '../naming/references.ts'
import { refuseResumeOnlyPrompt } from '../records/resume-only.ts'
import { requestReconnect } from '../reconnect/reconnect-session.ts'
import type { OperationKind } from '../registry/session-operations.ts'
import { handToChat } from './hand-to-chat.ts'
import { sendToTerminal } from './terminal-delivery.ts'

/** How a prompt is delivered. Whoever needs another option adds it here. */
export interface SendOptions {
  /** Nobody waits for it, so a terminal may hold it back. */
  unattended?: boolean
  /** Absent when the person wrote it. */
  origin?: SessionOrigin
  /** It comes from the person's composer. */
  composer?: boolean
  reviewItems?: readonly string[]
  /** Only points the agent at its inbox. */
  inboxOnly?: boolean
  /** `sent`: the agent was pointed at its inbox. */
  onInboxOutcome?: (outcome: 'sent' | 'skipped') => void
  limitContinue?: boolean
  limitResent?: boolean
  limitResends?: number
  turnRetry?: TurnRetryMark
  /** The session goes on by itself, so that it had stopped is no news any more. */
  acknowledge?: boolean
  /** The session has waited for this usage reset. */
  resetWait?: boolean
  /** Waits for the end of the running turn instead of going into it. */
  afterTurn?: boolean
  /** A terminal's running turn was just interrupted for it. */
  afterInterrupt?: boolean
  /** Submits the prompt that is staged in a terminal. */
  staged?: { authoredText: string; continuation?: unknown }
  /** It was held back before, and goes in front of what was held since. */
  heldReplay?: boolean
  /** A terminal holds it back. */
  onHeld?: () => void
  onAccepted?: () => void
  /** A terminal held it back and then gave it up. */
  onDropped?: (sessionId: string) => void
}

/** The agent of a session is about to be another one, or none. */
const handovers = ['stop', 'restart', 'reconnect', 'reconnect-request'] as const satisfies OperationKind[]

/**
 * Whether somebody is about to take the session's object away. Ask again after the wait, and act in the same step: a
 * reconnect that is asked for twice is one, with the prompt of the first.
 */
export const changesHands = ({ operations }: ManagerContext, id: string): boolean =>
  handovers.some((kind) => operations.has(id, kind))

export const settleHandover = ({ operations }: ManagerContext, id: string): Promise<void> =>
  operations.whenSettled(id, handovers)

/** The road that every prompt takes. A session that sleeps is started for it. */
export async function sendPrompt(
  context: ManagerContext,
  id: string,
  prompt: string,
  attachments: PromptAttachment[] = [],
  promptId: string = randomUUID(),
  options: SendOptions = {},
): Promise<void> {
  const { db, live, operations } = context
  const { composer, inboxOnly, onAccepted, onInboxOutcome } = options
  validateAttachments(attachments)
  const isInTerminal = live.terminal.has(id)
  const sent =
    composer && !isInTerminal ? await attachReferenceSnapshots(context, id, prompt, attachments, promptId) : attachments
  while (changesHands(context, id)) await settleHandover(context, id)

  const terminal = live.terminal.get(id)
  if (terminal) return sendToTerminal(context, terminal, prompt, sent, promptId, options)
  const session = live.acp.get(id)
  let isDelivered: boolean | undefined
  // One that is still being started takes prompts as well.
  if (session && (operations.has(id, 'spawn') || session.hasAgentProcess())) {
    const { delivery } = handToChat(context, session, prompt, { ...options, attachments: sent, promptId })
    if (inboxOnly) isDelivered = (await delivery).dispatched
  } else {
    const row = db.getSessionMetadata(id)
    if (composer && !session && row?.lastState === 'terminated') throw refuseResumeOnlyPrompt(context, row, 'stopped')
    const firstPrompt = { prompt, attachments: sent, promptId, options }
    const started = await requestReconnect(context, id, undefined, { lazyStart: true, firstPrompt })
    isDelivered = started.firstPromptDelivered
  }
  if (inboxOnly) onInboxOutcome?.(isDelivered ? 'sent' : 'skipped')
  onAccepted?.()
}

/** Stops the running turn. */
export async function cancel({ live }: ManagerContext, id: string, options: { by?: string } = {}): Promise<void> {
  await live.acp.get(id)?.cancel(options)
}
