import type { StreamRoom } from './stream-room.ts'

/** Looks whether the agent of a chat is still there, and marks the session as disconnected when it isn't. */
export async function probeSession({ live, watchdog }: StreamRoom, id: string): Promise<'alive' | 'dead' | 'unknown'> {
  const session = live.acp.get(id)
  return session ? watchdog.probe(session) : 'unknown'
}
