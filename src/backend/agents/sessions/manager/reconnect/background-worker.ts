/*
 * Looks for a background worker that belongs to a terminal session and, if there is one, replaces
 * the session's terminal with a new one attached to that worker, under the same session id. The
 * swap runs inside joinReconnect, after the lookup. If the launch fails, the old session object
 * can be put back to carry the error, and the error still reaches the caller.
 */
import { isBusy } from '#common/session/state.ts'
import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { joinReconnect } from '../registry/join-reconnect.ts'
import { mayGoOn } from '../registry/ownership.ts'
import { SessionClosedError } from '../session-errors.ts'
import type { ReconnectingRoom } from './reconnecting-room.ts'

const obstacles = ['stop', 'archive', 'reconnect'] as const

/**
 * Shows the worker that an agent runs in the background, in place of a program that was to resume the same conversation
 * and has ended at once. False when there is no worker.
 */
export async function relaunchOnBackgroundWorker(
  room: ReconnectingRoom,
  session: TerminalAgentSession,
  resumeHandle: string,
): Promise<boolean> {
  const { launching, logger, operations, terminals } = room
  const { id } = session
  if (!launching.getAdapterMap().get(session.adapterId)?.backgroundAttach || operations.isShuttingDown) return false
  // A reconnect or spawn under way may replace the session, so the lookup waits until both have
  // settled.
  await operations.whenSettled(id, ['reconnect', 'spawn'])
  const worker = await terminals.findBackgroundWorker(session, resumeHandle).catch((err: unknown) => {
    logger.warn('background attach lookup failed', { sessionId: id, err })
    return undefined
  })
  // Other work could run during the two waits above, so whether the session may go on is asked
  // only now, right before the swap.
  if (!worker || !mayGoOn(room, id, session, obstacles) || operations.fence.has(id)) return false
  logger.info('relaunching a refused resume on its background worker', { sessionId: id })
  await joinReconnect(room, id, () => attach(room, session, resumeHandle, worker.attachHandle))
  return true
}

async function attach(
  { db, live, operations, records, roster, terminals }: ReconnectingRoom,
  session: TerminalAgentSession,
  resumeHandle: string,
  attachHandle: string,
): Promise<{ sessionId: string }> {
  const { id, state } = session
  const row = db.getSessionMetadata(id)
  // Checked before the teardown, so a session without a row fails with its old terminal untouched.
  if (!row) throw new SessionClosedError()
  await terminals.teardown(session, 'relaunch')
  try {
    const relaunched = await terminals.launch({
      sessionId: id,
      request: { ...row, preset: undefined },
      kind: 'attach',
      resumeHandle,
      attachHandle,
      ...(isBusy(state) && { seedState: state }),
    })
    live.terminal.set(id, relaunched)
    return { sessionId: id }
  } catch (err) {
    // A session that was deleted or closed meanwhile must not come back through the error path.
    const isOurs = !operations.isDeleted(id) && !(err instanceof SessionClosedError)
    // The old object goes back only when nothing is live under the id or it is still the owner; a
    // newer session is not overwritten.
    if (isOurs && (!live.has(id) || operations.owns(id, session))) {
      session.lastError = toLaunchErrorWire(err)
      records.rememberLaunchFailure(id, err, { wasUnseen: row.unseen })
      live.terminal.set(id, session)
      terminals.emitStateChanged(session)
      records.broadcastSession(id)
      roster.requestSessionsChanged()
    }
    throw err
  }
}
