import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { openPlacesForAgent } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import { SessionClosedError } from '../session-errors.ts'
import type { StartingRoom } from './starting-room.ts'

/**
 * Answers the agent as it is set up by the time that it may start. Until then the session says what it waits for, and a stop
 * ends the wait.
 */
export async function admitLaunch(
  room: StartingRoom,
  id: string,
  adapter: AgentAdapter,
  accountId: string | null,
): Promise<AgentAdapter> {
  const { db, launching, operations, records } = room
  const stopped = new AbortController()
  const stop = () => stopped.abort(new SessionClosedError())
  let release = operations.begin(id, 'launch-wait', { obstacles: [], stop })
  // A stop waits for the end of this start, and may have come before there was a wait to end.
  if (operations.isShuttingDown || operations.has(id, 'stop')) stop()
  let hasWaited = false
  try {
    const admitted = await launching.gate.admit(adapter, accountId, {
      signal: stopped.signal,
      onWait(obstacles) {
        hasWaited = true
        release = operations.begin(id, 'launch-wait', { obstacles, stop })
        records.broadcastSession(id)
      },
    })
    // Somebody may have checked out a stranger's code there since the start was asked for.
    if (hasWaited) await openPlacesForAgent(room, db.getSessionMetadata(id) ?? {})
    return admitted
  } finally {
    release()
  }
}
