import type { ManagerContext } from '../manager-context.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import { unfinished } from '../unfinished.ts'

/** False when another object took the session over meanwhile. */
export async function stopChat(
  _context: ManagerContext,
  _session: AcpAgentSession,
  _stop: StopContext,
): Promise<boolean> {
  return unfinished('stopChat')
}
