import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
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
  const { db, launching, operations, records, times } = room
  const stopped = new AbortController()
  const stop = () => stopped.abort(new SessionClosedError())
  const admission = { stop, obstacles: [] as readonly LaunchObstacle[] }
  const release = operations.begin(id, 'admission', admission)
  // A stop waits for the end of this start, and may have come before there was a wait to end.
  if (operations.isShuttingDown || operations.has(id, 'stop')) stop()
  let patience: NodeJS.Timeout | undefined
  try {
    const admitted = await launching.gate.admit(adapter, accountId, {
      signal: stopped.signal,
      onWait(obstacles) {
        // The login shell is mostly there within a second.
        patience ??= setTimeout(() => operations.begin(id, 'launch-wait'), times.launchPatienceMs)
        admission.obstacles = obstacles
        records.broadcastSession(id)
      },
    })
    // Somebody may have checked out a stranger's code there since the start was asked for.
    if (patience) await openPlacesForAgent(room, db.getSessionMetadata(id) ?? {})
    return admitted
  } finally {
    clearTimeout(patience)
    operations.drop(id, 'launch-wait')
    release()
  }
}
