import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { lastAgentReply } from '#backend/agents/sessions/tracking/agent-replies.ts'

/** How much of a session's log is read to find the end of the last reply. */
const replyBudgetBytes = 256 * 1024

export const createReplyReader =
  (agent: Pick<AgentSessionManager, 'getSessionHistory'>) =>
  async (sessionId: string): Promise<string> => {
    const { updates } = await agent.getSessionHistory(sessionId, undefined, { budgetBytes: replyBudgetBytes })
    const end = updates.findLastIndex(({ update }) => update.type === 'session_update')
    return lastAgentReply(updates, end + 1)
  }
