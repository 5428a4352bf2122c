import type { ManagerContext } from '../manager-context.ts'
import { persistSession } from '../stream/persist-session.ts'

/** From here on nothing is started. */
export function beginShutdown({ memory }: ManagerContext): void {
  memory.isShuttingDown = true
}

/** The agents run on, and the next back end finds them. */
export async function detachOrbitersForShutdown(context: ManagerContext): Promise<void> {
  const { live, logger } = context
  const hosted = [...live.acp.values()].filter((session) => session.isOrbiterManaged)
  await Promise.all(
    hosted.map(async (session) => {
      const { id: sessionId } = session
      try {
        persistSession(context, session.toRecord())
        await session.detachOrbiter()
      } catch (err) {
        logger.error('orbiter detach on shutdown failed', { sessionId, err })
      }
      live.acp.delete(sessionId)
    }),
  )
}

export async function endOrbitersForShutdown({ live, logger }: ManagerContext): Promise<void> {
  await Promise.all(
    [...live.acp.values()].map(async (session) => {
      const { id: sessionId } = session
      await session
        .terminate({ immediate: true, retainQueue: true })
        .catch((err: unknown) => logger.warn('orbiter end-on-shutdown failed', { sessionId, err }))
    }),
  )
}

/** Saves and ends every session, without waiting for the agents. */
export function terminateAll(context: ManagerContext): void {
  const { background, live, logger } = context
  beginShutdown(context)
  background.dispose()
  for (const session of live.acp.values()) {
    persistSession(context, session.toRecord())
    session
      .terminate({ silent: true, retainQueue: true, asDisconnected: true, processExiting: true })
      .catch((err: unknown) => logger.warn('a session did not end with the back end', { sessionId: session.id, err }))
  }
  live.acp.clear()
}
