import type { ClaudeAcpAgent } from '@agentclientprotocol/claude-agent-acp'
import { claudeBridgeMethods } from '#common/agents/claude-bridge.ts'

export type BridgeSession = ClaudeAcpAgent['sessions'][string]

const taskOf = ({ liveBackgroundTasks }: BridgeSession, toolCallId: string) =>
  [...liveBackgroundTasks].find(([, task]) => task.isSubagent && task.parentToolUseId === toolCallId)?.[0]

/** What Orvane asks of a conversation, and the public bridge has no request for. */
export const ownRequests = new Map<string, (session: BridgeSession, toolCallId: string) => Promise<unknown>>([
  [
    claudeBridgeMethods.usage,
    async ({ query }) => {
      const usage = await query.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET()
      return { rateLimitsAvailable: usage.rate_limits_available, rateLimits: usage.rate_limits }
    },
  ],
  [
    claudeBridgeMethods.effort,
    // The program answers this request, though its library doesn't declare it.
    async ({ query }) =>
      (await (query as unknown as { getSettings(): Promise<{ applied?: object }> }).getSettings()).applied ?? {},
  ],
  [
    claudeBridgeMethods.subagentAddress,
    async (session, toolCallId) => {
      // Without an id, the program would send everything that runs to the background.
      const wasMoved = toolCallId !== '' && (await session.query.backgroundTasks(toolCallId))
      const agentId = taskOf(session, toolCallId)
      return { backgrounded: wasMoved || agentId !== undefined, agentId }
    },
  ],
  [
    claudeBridgeMethods.subagentStop,
    async (session, toolCallId) => {
      const taskId = taskOf(session, toolCallId)
      if (taskId) await session.query.stopTask(taskId)
      return { stopped: taskId !== undefined }
    },
  ],
])
