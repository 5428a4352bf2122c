import type { SubmissionState } from '#common/session/session-requests.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'

/** A prompt that is being sent to an agent's terminal. The record is never changed, only replaced. */
export interface SubmissionAttempt {
  /** The attempt's id, which is also the `promptId` of the request. */
  readonly id: string
  readonly text: string
  /** The attachments; only for prompts that this page has sent. */
  readonly attachments: readonly ComposerAttachment[]
  /** The names and sizes of the attachments, for prompts that the back end has listed. */
  readonly attachmentSummaries?: readonly { name: string; mimeType: string; bytes: number }[]
  readonly outcome: SubmissionState
  readonly reviewItemIds?: readonly string[]
  readonly origin?: 'staged_prompt'
  readonly restored?: true
  /** Why the attempt has failed. */
  readonly reason?: string
}
