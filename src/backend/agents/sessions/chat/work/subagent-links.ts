import type { SubagentLinkBeat } from '#backend/agents/sessions/acp/session-announcement.ts'
import type { AcpSessionUpdate } from '#common/session/acp.ts'

/** Knows which tool call stands for which of the sessions that an agent starts beside its own. */
export interface SubagentLinks {
  /** Answers what the transcript shows of it. */
  link(signal: SubagentLinkBeat['signal']): AcpSessionUpdate[]
  /** Where a message for the sub-agent of this tool call goes. */
  relayAddressOf(toolCallId: string): string | undefined
  /** The session to cancel when the user stops the sub-agent of this tool call. */
  cancellableChild(toolCallId: string): string | undefined
}

export const noSubagentLinks: SubagentLinks = {
  link: () => [],
  relayAddressOf: () => undefined,
  cancellableChild: () => undefined,
}
