import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import { isBusy } from '#backend/agents/sessions/chat/stream.ts'
import type { ManagerContext } from '../manager-context.ts'
import { mayGoOn } from '../ownership.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { SessionClosedError } from '../session-errors.ts'
import { rememberLaunchFailure } from '../start/launch-failure.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { joinReconnect } from './reconnect-session.ts'

const obstacles = ['stop', 'archive', 'reconnect'] as const

/**
 * An agent program that was to resume a conversation has ended at once: the agent may run that conversation in the
 * background. Shows the worker in its place; false when there is none.
 */
export async function relaunchOnBackgroundWorker(
  context: ManagerContext,
  session: TerminalAgentSession,
  resumeHandle: string,
): Promise<boolean> {
  const { launching, logger, memory, operations, terminals } = context
  const { id } = session
  if (!launching.getAdapterMap().get(session.adapterId)?.backgroundAttach || memory.isShuttingDown) return false
  await operations.whenSettled(id, ['reconnect', 'spawn'])
  const worker = await terminals.findBackgroundWorker(session, resumeHandle).catch((err: unknown) => {
    logger.warn('background attach lookup failed', { sessionId: id, err })
    return undefined
  })
  if (!worker || !mayGoOn(context, id, session, obstacles) || operations.fence.has(id)) return false
  logger.info('relaunching a refused resume on its background worker', { sessionId: id })
  await joinReconnect(context, id, () => attach(context, session, resumeHandle, worker.attachHandle))
  return true
}

async function attach(
  context: ManagerContext,
  session: TerminalAgentSession,
  resumeHandle: string,
  attachHandle: string,
): Promise<{ sessionId: string }> {
  const { db, live, operations, roster, terminals } = context
  const { id, state } = session
  const row = db.getSessionMetadata(id)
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
    const isOurs = !operations.isDeleted(id) && !(err instanceof SessionClosedError)
    if (isOurs && (!live.has(id) || operations.owns(id, session))) {
      session.lastError = toLaunchErrorWire(err)
      rememberLaunchFailure(context, id, err, { wasUnseen: row.unseen })
      live.terminal.set(id, session)
      terminals.emitStateChanged(session)
      broadcastSession(context, id)
      roster.requestSessionsChanged()
    }
    throw err
  }
}
