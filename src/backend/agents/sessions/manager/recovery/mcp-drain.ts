import type { McpParking } from '#backend/agents/sessions/chat/orbiter/mcp-forwarder.ts'
import type { RecoveryRoom } from './recovery-room.ts'

/** Parks the workspace tools of all chats before a restart: the agents' calls wait in their Orbiters from now on. */
export async function parkMcpForDrain({ live }: RecoveryRoom): Promise<McpParking[]> {
  const parked = await Promise.all([...live.acp.values()].map((session) => session.parkMcpForDrain()))
  return parked.filter((parking) => parking !== undefined)
}

/** Lets the calls through again, because the restart is off. Without an id, for every chat. */
export async function resumeMcpAfterDrain({ live }: RecoveryRoom, sessionId?: string): Promise<void> {
  const sessions = [...live.acp.values()].filter(({ id }) => id === (sessionId ?? id))
  await Promise.all(sessions.map((session) => session.resumeMcpAfterDrain()))
}
