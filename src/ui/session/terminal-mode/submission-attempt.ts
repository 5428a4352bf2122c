import type { SubmissionState } from '#common/session/session-requests.ts'
import type { ComposerAttachment } from '#ui/session/composer/attachments/composer-attachment.ts'

/** A prompt on its way into an agent's terminal. It is never changed, only replaced. */
export interface SubmissionAttempt {
  /** Also the `promptId` of the send. */
  readonly id: string
  readonly text: string
  /** Only of a prompt that this page has sent. */
  readonly attachments: readonly ComposerAttachment[]
  /** Of a prompt that the back end has told of. */
  readonly attachmentSummaries?: readonly { name: string; mimeType: string; bytes: number }[]
  readonly outcome: SubmissionState
  readonly reviewItemIds?: readonly string[]
  readonly origin?: 'staged_prompt'
  readonly restored?: true
  /** Why it failed. */
  readonly reason?: string
}
