import { rmSync } from 'node:fs'
import type { SessionRecord } from '#common/session/record.ts'
import type { ManagerContext } from '../manager-context.ts'
import { deleteStoredSession } from '../removal/stored-session.ts'
import { persistSession, type PersistOptions } from '../stream/persist-session.ts'
import { killOrbiter } from './direct-kill.ts'
import { endUnattachedOrbiters } from './unattached-orbiters.ts'

/** From here on nothing is started, and the search for agents takes up no more of them. */
export function beginShutdown({ memory }: ManagerContext): void {
  memory.isShuttingDown = true
}

/** The agents run on, and the next back end finds them. */
export async function detachOrbitersForShutdown(context: ManagerContext): Promise<void> {
  const { live, logger, memory } = context
  await memory.recoveryRun
  const hosted = [...live.acp.values()].filter((session) => session.isOrbiterManaged)
  await Promise.all(
    hosted.map(async (session) => {
      session.flagHeldTurnForShutdown()
      persistForShutdown(context, session.toRecord())
      try {
        await session.detachOrbiter()
      } catch (err) {
        logger.error('orbiter detach on shutdown failed', { sessionId: session.id, err })
      }
      live.acp.delete(session.id)
    }),
  )
}

function persistForShutdown(context: ManagerContext, record: SessionRecord, options?: PersistOptions): void {
  try {
    persistSession(context, record, options)
  } catch (err) {
    context.logger.error('persistSession on shutdown failed', { sessionId: record.id, err })
  }
}

/** Ends every agent that would outlive this back end. */
export async function endOrbitersForShutdown(context: ManagerContext): Promise<void> {
  const { live, logger, memory, orbiters } = context
  await endSignIns(context)
  beginShutdown(context)
  await memory.recoveryRun
  const hosted = [...live.acp.values(), ...live.terminal.values()].filter((session) =>
    'isOrbiterManaged' in session ? session.isOrbiterManaged : orbiters?.getExisting(session.id),
  )
  const unattached = endUnattachedOrbiters(context, (sessionId, err) =>
    logger.warn('ending an unattached orbiter on shutdown failed', { sessionId, err }),
  )
  const ends = hosted.map(async ({ id }) => {
    const entry = live.require(id)
    const record = orbiters?.getExisting(id)
    persistForShutdown(context, entry.toCore(), { rememberState: 'terminated' })
    try {
      const chat = live.acp.get(id)
      // The queue waits for whoever resumes the session, as that of any other that ends with the back end.
      await (chat ? chat.terminate({ immediate: true, retainQueue: true }) : entry.teardown('stop'))
    } catch (err) {
      logger.warn('orbiter end-on-shutdown failed; attempting a direct kill', { sessionId: id, err })
      await killOrbiter(context, record)
    }
    live[entry.kind].delete(id)
  })
  await Promise.all([unattached, ...ends])
}

async function endSignIns({ launching, logger }: ManagerContext): Promise<void> {
  try {
    await launching.signIns.shutdown()
  } catch (err) {
    logger.warn('Authentication teardown failed during shutdown', { err })
  }
}

/** Saves and ends every session, without waiting for the agents. Nothing may be asked of the manager afterwards. */
export function terminateAll(context: ManagerContext): void {
  const { background, launching, live, logger, memory, operations, roster, terminals } = context
  beginShutdown(context)
  for (const adapter of launching.getAdapterMap().values()) adapter.disposeHistory?.()
  void endSignIns(context)
  launching.launchMcp.cancelLogins()
  terminals.quiesceLabelTimers()
  terminals.markSessionsForShutdown()
  background.dispose()

  for (const session of live.acp.values()) {
    session.flagHeldTurnForShutdown()
    persistForShutdown(context, session.toRecord())
    session
      .terminate({
        silent: true,
        retainQueue: true,
        processExiting: true,
        asDisconnected: session.isOrbiterManaged,
      })
      .catch((err: unknown) => logger.warn('a session did not end with the back end', { sessionId: session.id, err }))
  }
  for (const id of operations.sessionsWith('delete')) {
    try {
      const folder = deleteStoredSession(context, id, operations.extra(id, 'delete')?.attachmentRoot)
      if (folder) rmSync(folder, { recursive: true, force: true })
    } catch (err) {
      logger.error('purging an interrupted session delete on shutdown failed', { sessionId: id, err })
    }
    operations.drop(id, 'delete')
  }
  live.acp.clear()
  memory.lastStates.clear()
  memory.unseen.clear()
  launching.quotaHolds.dispose()
  roster.emitSessionsChanged()
}
