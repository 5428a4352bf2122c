import { randomUUID } from 'node:crypto'
import type { TurnRetryMark } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'

/** A prompt with all that says how it is delivered. It travels as this one record, from its sender to the agent's queue. */
export interface OutgoingPrompt {
  text: string
  attachments?: PromptAttachment[]
  /** The prompt's id, chosen by a sender that may send it again. */
  promptId?: string
  /** Nobody waits for the prompt, so a terminal may hold it back. */
  unattended?: boolean
  /** Who wrote the prompt; absent when it was the person. */
  origin?: SessionOrigin
  /** The prompt comes from the person's composer. */
  composer?: boolean
  reviewItems?: readonly string[]
  /** The prompt only points the agent at its inbox. */
  inboxOnly?: boolean
  /** Called with what became of a pointer to the inbox. `sent`: the agent got it. */
  onInboxOutcome?: (outcome: 'sent' | 'skipped') => void
  limitContinue?: boolean
  limitResent?: boolean
  limitResends?: number
  turnRetry?: TurnRetryMark
  /** The session goes on by itself, so it is no longer news that it had stopped. */
  acknowledge?: boolean
  /** The session has waited for this usage reset. */
  resetWait?: boolean
  /** The prompt waits for the end of the running turn instead of going into it. */
  afterTurn?: boolean
  /** A terminal's running turn was just interrupted for this prompt. */
  afterInterrupt?: boolean
  /** Submits the prompt that is staged in a terminal. */
  staged?: { authoredText: string; continuation?: unknown }
  /** The prompt was held back before, and goes in front of what was held since. */
  heldReplay?: boolean
  /** Called when a terminal holds the prompt back. */
  onHeld?: () => void
  onAccepted?: () => void
  /** Called when a terminal that held the prompt back has given it up. */
  onDropped?: (sessionId: string) => void
}

/** A prompt that the manager has taken in. */
export interface AdmittedPrompt extends OutgoingPrompt {
  attachments: PromptAttachment[]
  promptId: string
}

/** Completes a prompt that was handed in. Fails for attachments that no prompt may carry. */
export function admitPrompt({ attachments = [], promptId = randomUUID(), ...prompt }: OutgoingPrompt): AdmittedPrompt {
  validateAttachments(attachments)
  return { ...prompt, attachments, promptId }
}
