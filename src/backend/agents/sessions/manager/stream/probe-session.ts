import type { ManagerContext } from '../manager-context.ts'

/** Looks whether the agent of a chat is still there, and marks the session as disconnected when it isn't. */
export async function probeSession(
  { live, watchdog }: ManagerContext,
  id: string,
): Promise<'alive' | 'dead' | 'unknown'> {
  const session = live.acp.get(id)
  return session ? watchdog.probe(session) : 'unknown'
}
