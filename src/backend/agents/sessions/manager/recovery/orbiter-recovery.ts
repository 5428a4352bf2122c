import type { ManagerContext } from '../manager-context.ts'
import { joinReconnect } from '../reconnect/reconnect-session.ts'
import { reattachChatToOrbiter } from '../start/reattach-chat.ts'

/** Finds the agents that outlived the last back end. Calls during a run share it; false once the back end shuts down. */
export async function recoverOrbiterSessions(context: ManagerContext): Promise<boolean> {
  const { db, live, logger, memory, orbiters } = context
  if (!orbiters || memory.isShuttingDown) return false
  for (const id of db.listRecoverableOrbiterSessionIds(orbiters.installId)) {
    if (memory.isShuttingDown) return false
    try {
      if ((await orbiters.retireIfDead(id)) !== 'running' || live.has(id)) continue
      await joinReconnect(context, id, () => reattachChatToOrbiter(context, id))
    } catch (err) {
      logger.warn('orbiter recovery failed; agent was not restarted', { sessionId: id, err })
    }
  }
  return true
}

/** The session's agent runs on and is about to be found again. */
export function awaitsReattach(_context: ManagerContext, _id: string): boolean {
  return false
}

export function forgetReattachHistory(_context: ManagerContext, _id: string): void {}
