import { SessionNotFoundError } from '../session-errors.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { sendPrompt } from './send-prompt.ts'

/** What the user writes to a sub-agent goes through the agent that started it. */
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
