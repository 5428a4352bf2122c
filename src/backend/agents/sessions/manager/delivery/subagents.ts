import { backgroundTaskStopMethod } from '#common/agents/claude-bridge.ts'
import { recordOf } from '#common/json/read.ts'
import { rpcCodes } from '#common/json/rpc-codes.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { sendPrompt } from './send-prompt.ts'

/** Sends the user's message to a sub-agent, through the agent that started it. */
export async function sendToSubagent(
  room: DeliveryRoom,
  id: string,
  { toolCallId, name }: { toolCallId: string; name: string },
  text: string,
  promptId?: string,
): Promise<void> {
  const origin = { kind: 'subagent', action: 'message', toolCallId, name } as const
  await sendPrompt(room, id, { text, promptId, origin })
}

export async function stopSubagent(
  { db, live, prompts }: DeliveryRoom,
  id: string,
  { toolCallId, name }: { toolCallId: string; name: string },
): Promise<{ outcome: 'requested' | 'stopped' | 'not-running' }> {
  const session = live.acp.get(id)
  if (!session) {
    if (!db.getSessionMetadata(id)) throw new SessionNotFoundError(id)
    return { outcome: 'not-running' }
  }
  return session.runSubagentStop(toolCallId, () => {
    const origin = { kind: 'subagent', action: 'stop', toolCallId, name } as const
    prompts.handToChat(session, { text: `Stop ${name}.`, origin })
  })
}

/**
 * Stops a task that runs in the background. False when the agent did not stop it: a program in a terminal has its own
 * keys for that.
 */
export async function stopBackgroundTask({ db, live }: DeliveryRoom, id: string, taskId: string): Promise<boolean> {
  if (!db.getSessionMetadata(id)) throw new SessionNotFoundError(id)
  const session = live.acp.get(id)
  if (!session?.ready || !session.hasAgentProcess()) return false
  try {
    const answer = await session.extMethod(backgroundTaskStopMethod, {
      sessionId: session.acpSessionId,
      asyncTaskId: taskId,
    })
    if (recordOf(answer)?.stopped !== true) return false
  } catch (err) {
    if (recordOf(err)?.code === rpcCodes.methodNotFound) return false
    throw err
  }
  session.tracker.taskEnded(taskId)
  return true
}
