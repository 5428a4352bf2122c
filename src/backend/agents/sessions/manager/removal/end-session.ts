import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import { abortAccountMove } from '../limits/account-moves.ts'
import { clearLimitDecision } from '../limits/limit-decisions.ts'
import { forgetResetWait } from '../limits/reset-waits.ts'
import { endTurnRetry } from '../limits/turn-retries.ts'
import type { ManagerContext } from '../manager-context.ts'
import { stop } from '../stopping/stop-session.ts'
import { endForDelete, endForRemoval, isUnproven } from './end-for-removal.ts'
import { assertNotOutside, suppressHooks } from './outside-conversations.ts'
import { forgetSession } from './stored-session.ts'

/** What a person or a tool asks for: the agent ends, and the session stays. */
export async function stopSession(
  context: ManagerContext,
  id: string,
  { force = false, confirmHostAgentEnded = false }: { force?: boolean; confirmHostAgentEnded?: boolean } = {},
): Promise<void> {
  assertNotOutside(context, id, 'Stop the externally managed agent from its own terminal.')
  giveUpFollowUps(context, id)
  const { operations } = context
  const fence = Symbol('stop-session')
  // A reconnect that has no agent yet would otherwise start one afterwards.
  const isReconnecting = operations.has(id, 'reconnect')
  if (isReconnecting) operations.fence.hold(id, fence)
  try {
    await stop(context, id, { grace: !force, deliberate: true, hostAgentConfirmedByUser: confirmHostAgentEnded })
    if (isReconnecting) await operations.whenSettled(id, ['reconnect'])
  } finally {
    operations.fence.release(id, fence)
  }
}

/** Nothing that Orvane would do for the session by itself outlives a wish to end it. */
export function giveUpFollowUps(context: ManagerContext, id: string): void {
  context.operations.requestStop(id)
  endTurnRetry(context, id, 'stopped')
  clearLimitDecision(context, id)
  abortAccountMove(context, id)
  forgetResetWait(context, id)
}

export interface TerminateOptions {
  /** The session is about to be deleted. */
  deleting?: boolean
  /** Announces the end together with that of others that end now. */
  shareClosingRoster?: boolean
}

/** Ends the process and lets go of the session's object. */
export function terminate(context: ManagerContext, id: string, options: TerminateOptions = {}): Promise<void> {
  const { memory } = context
  const termination = runTermination(context, id, options).finally(() => {
    if (memory.terminations.get(id) === termination) memory.terminations.delete(id)
  })
  memory.terminations.set(id, termination)
  return termination
}

async function runTermination(
  context: ManagerContext,
  id: string,
  { deleting = false, shareClosingRoster = !deleting }: TerminateOptions,
): Promise<void> {
  const { live, logger, memory, operations, roster } = context
  const { fence } = operations
  const token = Symbol('terminate')
  const wasDeleted = operations.isDeleted(id)
  let endSuppression = () => {}
  if (deleting) {
    operations.markDeleted(id)
    endSuppression = suppressHooks(context, [live.terminal.get(id)])
  } else {
    operations.requestStop(id)
    fence.hold(id, token)
  }
  try {
    if (deleting) await endForDelete(context, id)
    else await endForRemoval(context, id, 'stop')
  } catch (err) {
    if (deleting || isUnproven(err)) {
      if (deleting && !wasDeleted) operations.unmarkDeleted(id)
      endSuppression()
      throw err
    }
    logger.warn('stop on terminate failed', { sessionId: id, err })
  } finally {
    fence.release(id, token)
  }
  if (deleting) forgetSession(context, id)
  // Of those that end together, the last one tells of all.
  const isLast = [...memory.terminations.keys()].every((other) => other === id)
  if (shareClosingRoster && isLast) roster.emitSessionsChanged()
  else roster.requestSessionsChanged()
}

/** Stops the agents that run for these tasks. One that doesn't stop keeps none of the others. */
export async function stopTaskAgents(
  context: ManagerContext,
  taskIds: readonly string[],
  { exceptSessionId }: { exceptSessionId?: string } = {},
): Promise<void> {
  const { db, live, logger, roster } = context
  const sessions = taskIds.flatMap((taskId) => {
    const stored = db.getSessionsForTask(taskId).filter(({ id }) => {
      const record = db.getOrbiterSession(id)
      return record && !isStopped(record)
    })
    const running = live.values().filter((session) => session.taskId === taskId)
    const ids = new Set([...running, ...stored].map(({ id }) => id))
    return [...ids].filter((id) => id !== exceptSessionId).map((sessionId) => ({ taskId, sessionId }))
  })
  const stops = roster.withRosterHeld(() => sessions.map(({ sessionId }) => stopSession(context, sessionId)))
  for (const [index, { status, ...outcome }] of (await Promise.allSettled(stops)).entries()) {
    if (status === 'rejected') {
      logger.warn('failed to stop a task agent', { ...sessions[index], err: (outcome as PromiseRejectedResult).reason })
    }
  }
}
