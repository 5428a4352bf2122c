import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { ManagerContext } from '../manager-context.ts'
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
  _context: ManagerContext,
  _id: string,
  _prompt: string,
  _attachments?: PromptAttachment[],
  _promptId?: string,
  _options: SendOptions = {},
): Promise<void> {
  return unfinished('sendPrompt')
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
export async function cancel(_context: ManagerContext, _id: string, _options: { by?: string } = {}): Promise<void> {
  return unfinished('cancel')
}
