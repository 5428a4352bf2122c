import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { InlineAttachment, PromptAttachment } from './attachments.ts'

/** A prompt waits until an agent's usage limit resets. */
export interface QuotaHold {
  /** Milliseconds; null when no reset time is known. */
  releaseAt: number | null
  /** The hold came from usage readings, not from a refusal by the agent. */
  fromUsage?: boolean
}

/** A queued prompt as it is stored, and as it moves to another session. */
export interface PendingPromptRow {
  promptId: string
  /** Place in the session's queue, from 0. */
  position: number
  text: string
  attachments?: PromptAttachment[]
  quotaHold?: QuotaHold
  origin?: SessionOrigin
  limitResends?: number
  limitContinue?: true
  limitResent?: true
  afterTurn?: true
  turnRetry?: { attempt: number }
}

/** What reading the stored rows gives: attachments that no longer parse are left out and said so. */
export interface StoredPendingPrompt extends PendingPromptRow {
  /** Stored in the older form; whoever takes the prompt up makes files of them. */
  inlineAttachments?: InlineAttachment[]
  invalidAttachments?: true
}
