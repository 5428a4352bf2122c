import type { ManagerContext } from '../manager-context.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import { persistSession } from '../stream/persist-session.ts'

/** False when another object took the session over meanwhile. */
export async function stopChat(
  context: ManagerContext,
  session: AcpAgentSession,
  { deliberate, fence }: StopContext,
): Promise<boolean> {
  const { db, live, operations } = context
  const { id } = session
  if (!operations.owns(id, session)) return false
  if (session.state === 'spawning') operations.fence.hold(id, fence)
  persistSession(context, session.toRecord(), deliberate ? { rememberState: 'terminated' } : {})
  await session.terminate({ immediate: true })
  if (deliberate) db.setSessionStoppedAt(id, new Date().toISOString())
  if (operations.owns(id, session)) live.acp.delete(id)
  return true
}
