import type { ComposerAttachment } from '../attachments/composer-attachment.ts'

export interface DraftContent {
  readonly text: string
  readonly attachments: readonly ComposerAttachment[]
}

/** The prompt that a person is writing in one place. What is written here survives the page. */
export interface PromptDraft {
  read(): DraftContent
  /** Hears of every change, whoever made it. */
  subscribe(listener: () => void): () => void
  setText(text: string): void
  write(content: DraftContent): void
  clear(): void
  /** Negative while the back end lacks the last changes. */
  revision(): number
  /** The last changes are on their way; answers their revision. */
  beginPendingWrite(): number
  /** Has no effect once the draft was changed again. */
  markWritten(revision: number): void
}

/** One draft per session. A form without a session takes a name of its own in place of the id. */
export interface SessionDraftStore {
  draftOf(sessionId: string): PromptDraft
}
