import type { LaunchOverrides } from '#common/session/start-request.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { StopWatch } from '../registry/session-operations.ts'
import { assertNotOutside } from '../removal/outside-conversations.ts'
import { SessionClosedError, SessionNotFoundError } from '../session-errors.ts'
import { hasConversation } from '../start/resume-account.ts'
import { stop } from '../stopping/stop-session.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { reconnectNow, type ReconnectOptions } from './reconnect-session.ts'
import { runsInTerminal } from './resumable.ts'

/** Ends the agent and starts it again. The session keeps its queue, and its conversation where there is one. */
export async function restartSession(
  context: ManagerContext,
  id: string,
  { reloadEnv = false }: { reloadEnv?: boolean } = {},
  overrides?: LaunchOverrides,
): Promise<void> {
  const { db, launching } = context
  assertNotOutside(context, id, 'Restart the externally managed agent from its own terminal.')
  await holdForRestart(context, id, async (stops) => {
    const row = db.getSessionMetadata(id)
    if (!row) throw new SessionNotFoundError(id)
    const { adapterId, strategy, accountId } = row
    await launching.prepareAgent(adapterId, { strategy, overrides: overrides ?? row.overrides, accountId })
    const startFresh = runsInTerminal(context, row) && !(await hasConversation(context, row))
    if (reloadEnv) await launching.loginShell.captureLoginShellPath({ again: true })
    await stopAndReconnect(context, id, overrides, { startFresh, stops })
  })
}

/** The same for changes that only a new agent takes. */
export async function restartChat(context: ManagerContext, id: string, overrides?: LaunchOverrides): Promise<void> {
  await holdForRestart(context, id, (stops) => stopAndReconnect(context, id, overrides, { stops }))
}

/**
 * Runs what gives a session another agent. Until that is over prompts wait for the new one, and nothing else starts or
 * ends the session's agent.
 */
export async function holdForRestart<T>(
  context: ManagerContext,
  id: string,
  job: (stops: StopWatch) => Promise<T>,
): Promise<T> {
  const { operations } = context
  const stops = operations.watchStops(id)
  const restart = operations.gate.run(id, 'restart', () => job(stops))
  const release = operations.track(id, 'restart', restart)
  try {
    return await restart
  } finally {
    stops.release()
    if (release()) broadcastSession(context, id)
  }
}

export async function stopAndReconnect(
  context: ManagerContext,
  id: string,
  overrides: LaunchOverrides | undefined,
  options: ReconnectOptions & { stops: StopWatch },
): Promise<void> {
  if (!(await endAgent(context, id, options.stops))) throw new SessionClosedError()
  await reconnectNow(context, id, overrides, options)
}

/** Makes room for another agent. False when somebody wants the session itself to end, and nothing is to follow. */
export async function endAgent(context: ManagerContext, id: string, stops: StopWatch): Promise<boolean> {
  const { db } = context
  await stop(context, id, { announce: false })
  if (!stops.stopped()) return true
  // The wish to end it may have joined this stop, which was not meant to last.
  if (db.getSessionMetadata(id)) {
    db.updateSessionMetadata(id, { lastState: 'terminated', stoppedAt: new Date().toISOString() })
  }
  return false
}
