import type { PromptAttachment } from './attachments.ts'

/** The code by which a page learns that a prompt may have been typed already. */
export const deliveryUncertainCode = 'delivery_uncertain'

/** Why a prompt has not reached the agent program in a terminal. */
export type StagedPromptState =
  | {
      status: 'waiting_for_user'
      reason: 'readiness_unverified' | 'version_unreadable' | 'input_line_not_empty' | 'dialog_open'
    }
  | { status: 'uncertain'; reason: 'confirmation_missing' }

/** What waits to be typed into an agent's terminal, as pages show it. */
export type TerminalPromptDelivery = StagedPromptState & {
  promptPreview: string
  promptTruncated: boolean
  attachmentNames: string[]
  canSubmit: boolean
  canCancel: boolean
  /** Another one after every change. Absent for held messages. */
  deliveryId?: string
  /** The agent that sent the first held message. */
  heldSenderName?: string
  heldCount?: number
}

export interface StagedTerminalPrompt {
  deliveryId: string
  prompt: string
  attachments: PromptAttachment[]
}
