import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import { validateAttachments } from '#backend/agents/sessions/content/attachment-records.ts'
import type { ManagerContext } from '../manager-context.ts'
import { requestReconnect } from '../reconnect/reconnect-session.ts'
import { handToChat } from './hand-to-chat.ts'
import { unfinished } from '../unfinished.ts'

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
  onInboxOutcome?(outcome: string): void
  limitContinue?: boolean
  limitResent?: boolean
  limitResends?: number
  turnRetry?: { attempt: number }
  /** Waits for the end of the running turn instead of going into it. */
  afterTurn?: boolean
  onAccepted?(): void
  onDropped?(sessionId: string): void
}

/** The road that every prompt takes. A session that sleeps or was stopped is started for it. */
export async function sendPrompt(
  context: ManagerContext,
  id: string,
  prompt: string,
  attachments: PromptAttachment[] = [],
  promptId?: string,
  options: SendOptions = {},
): Promise<void> {
  const { live, operations } = context
  validateAttachments(attachments)
  // Somebody else has asked for the agent already; a second request would be taken for the same, without its prompt.
  while (operations.has(id, 'reconnect') || operations.has(id, 'reconnect-request')) {
    await operations.whenSettled(id, ['reconnect', 'reconnect-request'])
  }
  const session = live.acp.get(id)
  // One that is still being started takes prompts as well.
  if (session && (operations.has(id, 'spawn') || session.hasAgentProcess())) {
    handToChat(context, session, prompt, { ...options, attachments, promptId })
  } else {
    const firstPrompt = { prompt, attachments, promptId, options }
    await requestReconnect(context, id, undefined, { lazyStart: true, firstPrompt })
  }
  options.onAccepted?.()
}

/** Stops the running turn and sends at once. */
export async function interruptAndSend(
  _context: ManagerContext,
  _id: string,
  _prompt: string,
  _attachments?: PromptAttachment[],
  _promptId?: string,
  _reviewItemIds?: readonly string[],
): Promise<void> {
  return unfinished('interruptAndSend')
}

/** Stops the running turn. */
export async function cancel({ live }: ManagerContext, id: string, options: { by?: string } = {}): Promise<void> {
  await live.acp.get(id)?.cancel(options)
}
