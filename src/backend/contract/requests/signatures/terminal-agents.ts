import type { PromptAttachment } from '#common/session/attachments.ts'
import type { StagedPromptState, StagedTerminalPrompt } from '#common/session/terminal-prompt.ts'

/** How pages reach an agent program in a terminal. The calls answer false when nothing was done. */
export interface TerminalAgentSignatures {
  'agent.getStagedTerminalPrompt': (sessionId: string) => StagedTerminalPrompt | null
  'agent.cancelStagedTerminalPrompt': (
    sessionId: string,
    expectedDeliveryId?: string,
    expectedStatus?: StagedPromptState['status'],
  ) => boolean
  'agent.sendHeldTerminalMessages': (sessionId: string) => boolean
  'agent.attachToTerminal': (sessionId: string, attachments: PromptAttachment[]) => boolean
  'agent.dictateToTerminal': (sessionId: string, text: string) => boolean
  'agent.submitTerminalInput': (sessionId: string) => boolean
}
