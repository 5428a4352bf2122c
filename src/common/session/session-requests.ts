import type { PromptAttachment } from './attachments.ts'

// What pages send and hear when they steer a session.

export interface ComposerDraft {
  text: string
  attachments: PromptAttachment[]
}

/** The prompts that are held back because sending them failed, joined into one draft. */
export interface HeldPrompts extends ComposerDraft {
  /** Another one for every batch that is held back. */
  restoreId: string
  promptIds: string[]
}

export interface RewindRequest {
  /** The epoch in which the edited prompt was shown; `beforeSeq` is its place there. Null is refused. */
  epoch: string | null
  beforeSeq: number
  /** The id of the new prompt. The same id again is the same rewind. */
  promptId: string
  text: string
  /** Places in the edited prompt's list. */
  keepAttachments: readonly number[]
}

export interface ReconnectResult {
  sessionId: string
  firstPromptDelivered?: boolean
}

export interface AffectedSession {
  id: string
  taskId: string | null
  archived: boolean
  lastActiveAt: string
  live: boolean
}

/** Which sessions outlive the removal of an account, and which go with it. */
export interface AccountRemovalImpact {
  keep: AffectedSession[]
  purge: AffectedSession[]
}

export type OpenedArtifact = { status: 'refused' | 'missing' } | { status: 'ok'; capability: string; fileName: string }

export const submissionStates = ['sending', 'uncertain', 'rejected'] as const
export type SubmissionState = (typeof submissionStates)[number]

/** A prompt that a page typed into an agent's terminal, and wants kept until its fate is known. */
export interface NewSubmissionAttempt {
  attemptId: string
  text: string
  attachments?: PromptAttachment[]
  outcome: SubmissionState
  origin?: string
  restored?: boolean
  reviewItemIds?: string[]
  rejectionReason?: string
}

/** An attempt as pages see it. */
export interface ShownSubmissionAttempt {
  attemptId: string
  text: string
  attachments?: { name: string; mimeType: string; bytes: number }[]
  outcome: SubmissionState
  origin?: 'staged_prompt'
  restored?: true
  reviewItemIds?: string[]
}
