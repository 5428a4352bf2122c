import type { ManagerContext } from '../manager-context.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { handToChat } from './hand-to-chat.ts'
import { sendPrompt } from './send-prompt.ts'

/** What the user writes to a sub-agent goes through the agent that started it. */
export async function sendToSubagent(
  context: ManagerContext,
  id: string,
  { toolCallId, name }: { toolCallId: string; name: string },
  prompt: string,
  promptId?: string,
): Promise<void> {
  const origin = { kind: 'subagent', action: 'message', toolCallId, name } as const
  await sendPrompt(context, id, prompt, [], promptId, { origin })
}

export async function stopSubagent(
  context: ManagerContext,
  id: string,
  { toolCallId, name }: { toolCallId: string; name: string },
): Promise<{ outcome: 'requested' | 'stopped' | 'not-running' }> {
  const session = context.live.acp.get(id)
  if (!session) {
    if (!context.db.getSessionMetadata(id)) throw new SessionNotFoundError(id)
    return { outcome: 'not-running' }
  }
  return session.runSubagentStop(toolCallId, () => {
    const origin = { kind: 'subagent', action: 'stop', toolCallId, name } as const
    handToChat(context, session, `Stop ${name}.`, { origin })
  })
}
