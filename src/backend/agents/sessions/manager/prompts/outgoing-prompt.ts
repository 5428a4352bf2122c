import { randomUUID } from 'node:crypto'
import type { TurnRetryMark } from '#backend/agents/sessions/chat/queue/queued-prompt.ts'
import { validateAttachments } from '#backend/storage/attachments/attachment-records.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'

/** A prompt with all that says how it is delivered. It travels as this one record, from its sender to the agent's queue. */
export interface OutgoingPrompt {
  text: string
  attachments?: PromptAttachment[]
  /** Chosen by a sender that may send it again. */
  promptId?: string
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

/** A prompt that the manager has taken in. */
export interface AdmittedPrompt extends OutgoingPrompt {
  attachments: PromptAttachment[]
  promptId: string
}

/** Fails for attachments that no prompt may carry. */
export function admitPrompt({ attachments = [], promptId = randomUUID(), ...prompt }: OutgoingPrompt): AdmittedPrompt {
  validateAttachments(attachments)
  return { ...prompt, attachments, promptId }
}
