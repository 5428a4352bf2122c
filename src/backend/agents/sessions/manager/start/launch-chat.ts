import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type {
  ChatLaunchOptions,
  RestoredSession,
  SessionLaunchDescriptor,
} from '#backend/agents/sessions/chat/session-launch.ts'
import type { ManagerContext } from '../manager-context.ts'
import { unfinished } from '../unfinished.ts'

export interface ChatLaunch extends ChatLaunchOptions {
  /** The session to launch; a new one when absent. */
  existingId?: string
  restored?: RestoredSession
  /** Learns the session's id as soon as there is one. */
  onSessionCreated?(id: string): void
}

/** Two launches of one session never run at once: the second one gets the first. */
export async function launchChat(
  _context: ManagerContext,
  _descriptor: SessionLaunchDescriptor,
  _launch: ChatLaunch = {},
): Promise<AcpAgentSession> {
  return unfinished('launchChat')
}
