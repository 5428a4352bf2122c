import type { PromptAttachment } from '#common/session/attachments.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { UserEntry } from '#ui/session/transcript/stream/entries.ts'
import type { ComposerAttachment } from '../attachments/composer-attachment.ts'

/** `after-turn`: the agent gets the prompt when its turn is over, and not as soon as it can take it. */
export type PromptDelivery = 'after-turn'

/** What `useSendPrompt` and `useInterruptAndSend` take. */
export interface OutgoingPrompt {
  sessionId: string
  prompt: string
  attachments?: PromptAttachment[]
  promptId: string
  reviewItemIds?: string[]
  delivery?: PromptDelivery
}

export interface ChatSendingOptions {
  session: SessionRecord
  /** False while the view takes no prompts. */
  accepting: boolean
  /** Whether the running turn can be interrupted from this view. */
  canInterrupt: boolean
  sendPrompt: (prompt: OutgoingPrompt) => Promise<unknown>
  interruptAndSend: (prompt: OutgoingPrompt) => Promise<unknown>
  /** The message of a failed send; `restored`: the person has the prompt in the composer again. */
  describeFailure: (error: unknown, restored: boolean) => string
  /** A text that the view won't send. */
  refuses?: (text: string) => boolean
  /** While it answers a function, a send or rewind is given to that one, which runs it when it may. */
  sendGate?: () => ((run: () => Promise<void>) => Promise<void>) | null
  /** The comments that go with the next prompt. */
  reviewComments?: ReviewComments
  /** The turn that runs now is about to be interrupted. */
  onInterrupt?: () => void
}

export interface ReviewComments {
  /** Puts the attached comments in front of or behind the text. */
  build: (text: string) => { prompt: string; reviewItemIds: string[] }
  hold: (ids: readonly string[]) => void
  release: (ids: readonly string[]) => void
}

/** Sends what stands in a chat's composer, and gives it back when that fails. One per chat view. */
export interface ChatSending {
  sendChatPrompt: (text: string, attachments: readonly ComposerAttachment[], delivery?: PromptDelivery) => Promise<void>
  interruptAndSendPrompt: () => Promise<void>
  /** Takes the prompts that are held back into the composer. */
  restoreHeldPromptsToDraft: () => Promise<void>
  isRestoring: boolean
  /** The prompt that is being edited, to be sent in place of what it was. */
  edit: PromptEdit | null
  beginEdit: (entry: UserEntry) => void
  cancelEdit: () => void
  rewindAndResend: (text: string, keepAttachments: boolean) => Promise<void>
}

export interface PromptEdit {
  rowId: string
  sourceSeq: number
  epoch: string | null
  sending: boolean
  error: string | null
}
