import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { SessionClosedError } from '../session-errors.ts'
import type { StartingRoom } from './starting-room.ts'

/**
 * Answers the agent as it is set up by the time that it may start. Until then the session says what it waits for, and a stop
 * ends the wait.
 */
export async function admitLaunch(
  { launching, operations, records }: StartingRoom,
  id: string,
  adapter: AgentAdapter,
  accountId: string | null,
): Promise<AgentAdapter> {
  const stopped = new AbortController()
  const stop = () => stopped.abort(new SessionClosedError())
  let release = operations.begin(id, 'launch-wait', { obstacles: [], stop })
  if (operations.isShuttingDown) stop()
  try {
    return await launching.gate.admit(adapter, accountId, {
      signal: stopped.signal,
      onWait(obstacles) {
        release = operations.begin(id, 'launch-wait', { obstacles, stop })
        records.broadcastSession(id)
      },
    })
  } finally {
    release()
  }
}
