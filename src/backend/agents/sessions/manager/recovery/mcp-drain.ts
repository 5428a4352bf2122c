import type { McpParking } from '#backend/agents/sessions/chat/orbiter/mcp-forwarder.ts'
import type { RecoveryRoom } from './recovery-room.ts'

/** Before a restart: what chats ask of the workspace tools from now on waits in their Orbiters. */
export async function parkMcpForDrain({ live }: RecoveryRoom): Promise<McpParking[]> {
  const parked = await Promise.all([...live.acp.values()].map((session) => session.parkMcpForDrain()))
  return parked.filter((parking) => parking !== undefined)
}

/** The restart is off. Without an id, for every chat. */
export async function resumeMcpAfterDrain({ live }: RecoveryRoom, sessionId?: string): Promise<void> {
  const sessions = [...live.acp.values()].filter(({ id }) => id === (sessionId ?? id))
  await Promise.all(sessions.map((session) => session.resumeMcpAfterDrain()))
}
