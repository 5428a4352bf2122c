import type { ClaudeAcpAgent } from '@agentclientprotocol/claude-agent-acp'
import { backgroundTaskStopMethod, claudeBridgeMethods } from '#common/agents/claude-bridge.ts'

export type BridgeSession = ClaudeAcpAgent['sessions'][string]

const taskOf = ({ liveBackgroundTasks }: BridgeSession, toolCallId: string) =>
  [...liveBackgroundTasks].find(([, task]) => task.isSubagent && task.parentToolUseId === toolCallId)?.[0]

interface OwnParams {
  toolCallId: string
  asyncTaskId: string
  models: string[]
}

/**
 * The efforts of each model. Reading them switches the conversation from model to model, so only a probe asks for it.
 */
async function readEfforts({ query }: BridgeSession, models: string[]) {
  // The program answers this request, though its library doesn't declare it.
  const settings = query as unknown as { getSettings(): Promise<{ applied?: { effort?: unknown } }> }
  const effortByModel: Record<string, unknown> = {}
  for (const model of models) {
    try {
      await query.setModel(model)
    } catch {
      // The account may not use this one, which says nothing of the others.
      continue
    }
    effortByModel[model] = (await settings.getSettings()).applied?.effort ?? null
  }
  return { effortByModel }
}

/** What Orvane asks of a conversation, and the public bridge has no request for. */
export const ownRequests = new Map<string, (session: BridgeSession, params: OwnParams) => Promise<unknown>>([
  [
    claudeBridgeMethods.usage,
    async ({ query }) => {
      const usage = await query.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET()
      return { rateLimitsAvailable: usage.rate_limits_available, rateLimits: usage.rate_limits }
    },
  ],
  [claudeBridgeMethods.effort, (session, { models }) => readEfforts(session, models)],
  [
    claudeBridgeMethods.subagentAddress,
    async (session, { toolCallId }) => {
      // Without an id, the program would send everything that runs to the background.
      const wasMoved = toolCallId !== '' && (await session.query.backgroundTasks(toolCallId))
      const agentId = taskOf(session, toolCallId)
      return { backgrounded: wasMoved || agentId !== undefined, agentId }
    },
  ],
  [
    claudeBridgeMethods.subagentStop,
    async (session, { toolCallId }) => {
      const taskId = taskOf(session, toolCallId)
      if (taskId) await session.query.stopTask(taskId)
      return { stopped: taskId !== undefined }
    },
  ],
  // The public bridge takes this request only from clients that follow background work in a form of its own.
  [
    backgroundTaskStopMethod,
    async ({ liveBackgroundTasks, query }, { asyncTaskId }) => {
      const stopped = liveBackgroundTasks.has(asyncTaskId)
      if (stopped) await query.stopTask(asyncTaskId)
      return { stopped }
    },
  ],
])
