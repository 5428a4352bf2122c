/*
 * Ends agents in three ways: one stop that keeps the session, one termination that also lets go of
 * its object, and a stop for all agents of some tasks. The first and the last go through
 * `stopSession`, which turns a stop in doubt into a conflict that the caller can show. `terminate`
 * goes through the functions for removal and is tracked as an operation, by which sessions that
 * end together share one roster update.
 */
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { assertNotOutside, suppressHooks } from '../registry/outside-conversations.ts'
import { endForDelete, endForRemoval, isUnproven, reportUnproven } from './end-for-removal.ts'
import type { RemovalRoom } from './removal-room.ts'
import { forgetSession } from './stored-session.ts'

/** Ends the agent for a person or a tool; the session stays. */
export async function stopSession(
  room: RemovalRoom,
  id: string,
  { force = false, confirmHostAgentEnded = false }: { force?: boolean; confirmHostAgentEnded?: boolean } = {},
): Promise<void> {
  const { limits, operations, stopping } = room
  assertNotOutside(room, id, 'Stop the externally managed agent from its own terminal.')
  limits.giveUpFollowUps(id)
  const fence = Symbol('stop-session')
  // A reconnect that has no agent yet would otherwise start one afterwards.
  const isReconnecting = operations.has(id, 'reconnect')
  if (isReconnecting) operations.fence.hold(id, fence)
  try {
    await stopping.stop(id, { grace: !force, deliberate: true, hostAgentConfirmedByUser: confirmHostAgentEnded })
    // The fence has to hold until the reconnect has settled, since the `finally` below releases
    // it.
    if (isReconnecting) await operations.whenSettled(id, ['reconnect'])
  } catch (err) {
    // Only an orbiter host error that leaves the process in doubt becomes `stop_unconfirmed`;
    // other failures go on as they are.
    if (!(err instanceof OrbiterHostError) || !isUnproven(err)) throw err
    const message = `The agent did not confirm its stop.${force ? '' : ' Force the stop to end it.'}`
    throw new CodedError('stop_unconfirmed', message, { kind: 'conflict', cause: err })
  } finally {
    operations.fence.release(id, fence)
  }
}

export interface TerminateOptions {
  /** The session is about to be deleted. */
  deleting?: boolean
  /** Announces the end together with those of others that end now. */
  shareClosingRoster?: boolean
}

/** Ends the process and lets go of the session's object. */
export function terminate(room: RemovalRoom, id: string, options: TerminateOptions = {}): Promise<void> {
  // The callback may use `release` before its declaration, because `finally` runs it in a later
  // microtask at the earliest, when `track` has returned.
  const termination = runTermination(room, id, options).finally(() => void release())
  const release = room.operations.track(id, 'terminate', termination)
  return termination
}

async function runTermination(
  room: RemovalRoom,
  id: string,
  { deleting = false, shareClosingRoster = !deleting }: TerminateOptions,
): Promise<void> {
  const { live, logger, operations, roster } = room
  const { fence } = operations
  const token = Symbol('terminate')
  const wasDeleted = operations.isDeleted(id)
  let endSuppression = () => {}
  if (deleting) {
    operations.markDeleted(id)
    endSuppression = suppressHooks(room, [live.terminal.get(id)])
  } else {
    operations.requestStop(id)
    fence.hold(id, token)
  }
  try {
    if (deleting) await endForDelete(room, id)
    else await endForRemoval(room, id, 'stop')
  } catch (err) {
    // A deletion passes on each failure. A plain stop passes on only doubt about the process;
    // after any other failure it logs and still updates the roster.
    if (deleting || isUnproven(err)) {
      if (deleting && !wasDeleted) operations.unmarkDeleted(id)
      endSuppression()
      throw err
    }
    logger.warn('stop on terminate failed', { sessionId: id, err })
  } finally {
    fence.release(id, token)
  }
  if (deleting) forgetSession(room, id)
  // When sessions end together, the last one emits the roster for all.
  const isLast = operations.sessionsWith('terminate').every((other) => other === id)
  // If a and b end together and a finishes first, a still sees b and only requests an update. Once
  // a is released, b sees itself alone and emits the roster for both.
  if (shareClosingRoster && isLast) roster.emitSessionsChanged()
  else roster.requestSessionsChanged()
}

/** Stops the agents that run for these tasks. One that doesn't stop keeps none of the others from it. */
export async function stopTaskAgents(
  room: RemovalRoom,
  taskIds: readonly string[],
  { exceptSessionId }: { exceptSessionId?: string } = {},
): Promise<void> {
  const { db, live, logger, operations, roster } = room
  const sessions = taskIds.flatMap((taskId) => {
    const stored = db.getSessionsForTask(taskId).filter(({ id }) => {
      const record = db.getOrbiterSession(id)
      // A stored session counts while its orbiter isn't marked stopped, or while it is in
      // admission and may have no record yet.
      return (record && !isStopped(record)) || operations.has(id, 'admission')
    })
    const running = live.values().filter((session) => session.taskId === taskId)
    // A running session is often stored too: running [a] and stored [a, b] give one stop each for
    // a and b.
    const ids = new Set([...running, ...stored].map(({ id }) => id))
    return [...ids].filter((id) => id !== exceptSessionId).map((sessionId) => ({ taskId, sessionId }))
  })
  // All stops begin before the first is awaited. `allSettled` keeps their order, so the index
  // below leads back to the right session.
  const stops = roster.withRosterHeld(() => sessions.map(({ sessionId }) => stopSession(room, sessionId)))
  for (const [index, outcome] of (await Promise.allSettled(stops)).entries()) {
    if (outcome.status === 'fulfilled') continue
    const session = sessions[index]!
    logger.warn('failed to stop a task agent', { ...session, err: outcome.reason })
    reportUnproven(room, session.sessionId, outcome.reason)
  }
}
