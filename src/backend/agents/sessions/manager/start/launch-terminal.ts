import { toLaunchErrorWire } from '#backend/agents/launch/launch-error-wire.ts'
import type { TerminalAgentSession, TerminalLaunch } from '../ports/terminal-agents.ts'
import { redetect } from './launch-chat.ts'
import type { StartingRoom } from './starting-room.ts'

/**
 * Starts a session in a terminal. It is on record as the session's `spawn`, so that a stop waits for it and finds what
 * it has started.
 */
export function launchTerminal(room: StartingRoom, launch: TerminalLaunch): Promise<TerminalAgentSession> {
  const launched = start(room, launch)
  const release = room.operations.track(launch.sessionId, 'spawn', launched)
  return launched.finally(release)
}

async function start(room: StartingRoom, launch: TerminalLaunch): Promise<TerminalAgentSession> {
  const { live, logger, terminals } = room
  const { sessionId, kind, request } = launch
  const startedAt = performance.now()
  const trace = () => ({
    sessionId,
    adapterId: request.adapterId,
    mode: 'terminal',
    kind,
    ms: Math.round(performance.now() - startedAt),
  })
  try {
    const session = await terminals.launch(launch)
    live.terminal.set(sessionId, session)
    logger.info('session launched', trace())
    return session
  } catch (err) {
    logger.warn('session launch failed', { ...trace(), err })
    if (toLaunchErrorWire(err).code === 'binary_missing') await redetect(room, request.adapterId)
    throw err
  }
}
