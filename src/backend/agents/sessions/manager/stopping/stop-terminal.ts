import { isBusy } from '#common/session/state.ts'
import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import { allow } from './grace.ts'
import { noteStopTime } from './stop-times.ts'
import type { StoppingRoom } from './stopping-room.ts'

const interruptKey = '\u001b'

/** Stops a session in a terminal. False when another object took it over meanwhile. */
export async function stopTerminal(
  room: StoppingRoom,
  session: TerminalAgentSession,
  stop: StopContext,
): Promise<boolean> {
  const { agentTerminals, db, live, logger, operations, stream, terminals, times } = room
  const { grace, hurried, deliberate, fence } = stop
  const { id } = session
  const persist = (when: string) => {
    try {
      stream.persistSession(session.toRecord(), deliberate ? { rememberState: 'terminated' } : {})
    } catch (err) {
      logger.error(`persistSession ${when} failed`, { sessionId: id, err })
    }
  }

  if (grace && isBusy(session.state) && !session.isBackgroundAttached) {
    session.lastStopReason = 'cancelled'
    const typed = Promise.try(() => agentTerminals.sendInput(session.terminalId, interruptKey))
    typed.catch((err: unknown) => logger.warn('cancel (ESC) before stop failed', { sessionId: id, err }))
    await allow(times.cancelGraceMs, hurried, agentTerminals.waitForTerminalExit(session.terminalId))
  }
  if (!operations.owns(id, session)) return false

  if (session.state === 'spawning') operations.fence.hold(id, fence)
  session.expectedExit = 'stop'
  session.stoppingToSleep = operations.has(id, 'sleep')
  if (deliberate) persist('before terminal stop')
  try {
    if (grace) await typeQuitKeys(room, session, hurried)
    await terminals.closeOwnedTerminals(session, { force: stop.forceRequested() })
  } catch (err) {
    session.expectedExit = undefined
    session.stoppingToSleep = false
    throw err
  }
  session.lastError = undefined
  db.setSessionTerminalError(id, null)
  persist('on terminal stop')
  noteStopTime(room, id, deliberate)
  if (operations.owns(id, session)) live.terminal.delete(id)
  return true
}

/**
 * Types the keys by which the program quits: most programs save their conversation when they are asked in their own
 * way.
 */
async function typeQuitKeys(
  { agentTerminals, launching, logger, times }: StoppingRoom,
  session: TerminalAgentSession,
  hurried: Promise<void>,
): Promise<void> {
  const keys = launching.getAdapterMap().get(session.adapterId)?.terminalQuitInput ?? []
  if (session.isBackgroundAttached || keys.length === 0) return
  const { terminalId } = session
  const endSuppression = session.suppressInputObserver()
  try {
    for (const [index, key] of keys.entries()) {
      if (index > 0) await sleep(times.quitKeyPauseMs)
      await agentTerminals.sendInput(terminalId, key)
    }
  } catch (err) {
    logger.warn('quit keys before stop failed', { sessionId: session.id, err })
    return
  } finally {
    endSuppression()
  }
  await allow(times.quitWaitMs, hurried, agentTerminals.waitForTerminalExit(terminalId))
}
