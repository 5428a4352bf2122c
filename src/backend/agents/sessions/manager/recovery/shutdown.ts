import { rmSync } from 'node:fs'
import type { SessionRecord } from '#common/session/record.ts'
import { killOrbiter } from '../stopping/direct-kill.ts'
import type { PersistOptions } from '../stream/persist-session.ts'
import type { RecoveryRoom } from './recovery-room.ts'
import { endUnattachedOrbiters } from './unattached-orbiters.ts'

/** Begins the shutdown: from here on nothing is started, and the search for agents takes up no more of them. */
export function beginShutdown({ operations }: RecoveryRoom): void {
  operations.beginShutdown()
}

/** Lets go of the agents, which run on until the next back end finds them. */
export async function detachOrbitersForShutdown(room: RecoveryRoom): Promise<void> {
  const { live, logger, memory } = room
  await memory.recoveryRun
  const hosted = [...live.acp.values()].filter((session) => session.isOrbiterManaged)
  await Promise.all(
    hosted.map(async (session) => {
      session.flagHeldTurnForShutdown()
      persistForShutdown(room, session.toRecord())
      try {
        await session.detachOrbiter()
      } catch (err) {
        logger.error('orbiter detach on shutdown failed', { sessionId: session.id, err })
      }
      live.acp.delete(session.id)
    }),
  )
}

function persistForShutdown({ logger, stream }: RecoveryRoom, record: SessionRecord, options?: PersistOptions): void {
  try {
    stream.persistSession(record, options)
  } catch (err) {
    logger.error('persistSession on shutdown failed', { sessionId: record.id, err })
  }
}

/** Ends every agent that would outlive this back end. */
export async function endOrbitersForShutdown(room: RecoveryRoom): Promise<void> {
  const { memory, operations } = room
  await endSignIns(room)
  beginShutdown(room)
  await memory.recoveryRun
  const starting = starts.flatMap((kind) => operations.sessionsWith(kind))
  await endHostedAgents(room)
  if (starting.length === 0) return
  // A start that was under way may have got its Orbiter only now.
  await Promise.all(starting.map((id) => operations.whenSettled(id, starts)))
  await endHostedAgents(room)
}

const starts = ['start', 'spawn', 'reconnect'] as const

async function endHostedAgents(room: RecoveryRoom): Promise<void> {
  const { live, logger, operations, orbiters } = room
  const hosted = [
    ...[...live.acp.values()].filter(({ id, isOrbiterManaged }) => isOrbiterManaged || operations.has(id, 'spawn')),
    ...[...live.terminal.values()].filter(({ id }) => orbiters?.getExisting(id)),
  ]
  const unattached = endUnattachedOrbiters(room, (sessionId, err) =>
    logger.warn('ending an unattached orbiter on shutdown failed', { sessionId, err }),
  )
  const ends = hosted.map(async ({ id }) => {
    const entry = live.require(id)
    const record = orbiters?.getExisting(id)
    persistForShutdown(room, entry.toCore(), { rememberState: 'terminated' })
    try {
      const chat = live.acp.get(id)
      // The queue waits for whoever resumes the session, as that of any other that ends with the back end.
      await (chat ? chat.terminate({ immediate: true, retainQueue: true }) : entry.teardown('stop'))
    } catch (err) {
      logger.warn('orbiter end-on-shutdown failed; attempting a direct kill', { sessionId: id, err })
      await killOrbiter(room, record)
    }
    live[entry.kind].delete(id)
  })
  await Promise.all([unattached, ...ends])
}

async function endSignIns({ launching, logger }: RecoveryRoom): Promise<void> {
  try {
    await launching.signIns.shutdown()
  } catch (err) {
    logger.warn('Authentication teardown failed during shutdown', { err })
  }
}

/** Saves and ends every session, without waiting for the agents. Nothing may be asked of the manager afterwards. */
export function terminateAll(room: RecoveryRoom): void {
  const { background, launching, live, logger, operations, removal, roster, states, terminals } = room
  beginShutdown(room)
  for (const adapter of launching.getAdapterMap().values()) adapter.disposeHistory?.()
  void endSignIns(room)
  launching.mcpLogins.cancelAll()
  terminals.markSessionsForShutdown()
  background.dispose()

  for (const session of live.acp.values()) {
    session.flagHeldTurnForShutdown()
    persistForShutdown(room, session.toRecord())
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
      const folder = removal.deleteStoredSession(id, operations.extra(id, 'delete')?.attachmentRoot)
      if (folder) rmSync(folder, { recursive: true, force: true })
    } catch (err) {
      logger.error('purging an interrupted session delete on shutdown failed', { sessionId: id, err })
    }
    operations.drop(id, 'delete')
  }
  live.acp.clear()
  states.clear()
  launching.quotaHolds.dispose()
  roster.emitSessionsChanged()
}
