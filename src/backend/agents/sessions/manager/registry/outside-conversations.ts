import type { ManagerGround } from '../manager-ground.ts'
import type { ObservedConversation } from '../ports/observed-conversations.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { ExternalSessionError } from '../session-errors.ts'

/** Fails while an agent program outside of Orvane runs the conversation. */
export function assertNotOutside(
  { observed }: Pick<ManagerGround, 'observed'>,
  id: string,
  message: string,
): ObservedConversation | undefined {
  const conversation = observed.getSessionByOrvaneId(id)
  if (conversation && conversation.state !== 'terminated') throw new ExternalSessionError(message)
  return conversation
}

/** Keeps the last hook events of ending agents from listing their conversations as outside ones. The result undoes it. */
export function suppressHooks(
  { observed }: Pick<ManagerGround, 'observed'>,
  sessions: readonly (TerminalAgentSession | undefined)[],
): () => void {
  const entries = sessions.flatMap((session) => {
    if (!session?.platformSessionId) return []
    const { adapterId, platformSessionId: conversationId, conversationScope, nativeHookRunId, process } = session
    const earlier = session.priorPlatformIds ?? []
    return [
      { adapterId, conversationId, conversationScope, nativeHookRunId, pid: process?.pid },
      ...earlier.map((id) => ({ adapterId, conversationId: id })),
    ]
  })
  return entries.length > 0 ? observed.suppress(entries) : () => {}
}
