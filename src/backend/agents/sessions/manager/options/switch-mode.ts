import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { findModeOption } from '#common/agents/selection/config-options.ts'

/** Sets the mode of a running chat. Some agents take it as such, others as one of their options. */
export function switchMode(session: AcpAgentSession, modeId: string): Promise<void> {
  const option = findModeOption(session.configOptions)
  return option ? session.setConfigOption(option.id, modeId) : session.setMode(modeId)
}
