import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { askedBy } from '#backend/agents/sessions/messages/prompt-origins.ts'
import { openPlacesForAgent } from '#backend/agents/sessions/chat/places/trusted-place.ts'
import { SessionClosedError } from '../session-errors.ts'
import type { StartingRoom } from './starting-room.ts'

export interface LaunchAsk {
  accountId: string | null
  /** Who wants the prompts that wait for the agent. */
  asker: ReturnType<typeof askedBy>
}

/**
 * Waits until an agent may start, and answers it as it is set up by then. Meanwhile the session says what it waits for,
 * and a stop ends the wait.
 */
export async function admitLaunch(
  room: StartingRoom,
  id: string,
  adapter: AgentAdapter,
  { accountId, asker }: LaunchAsk,
): Promise<AgentAdapter> {
  const { db, inbox, launching, operations, records, times } = room
  const stopped = new AbortController()
  const wanted = Promise.withResolvers<void>()
  function stop(): void {
    stopped.abort(new SessionClosedError())
    wanted.resolve()
  }
  const admission = { stop, goOn: wanted.resolve, obstacles: [] as readonly LaunchObstacle[] }
  const release = operations.begin(id, 'admission', admission)
  // A stop waits for the end of this start, and may have come before there was a wait to end.
  if (operations.isShuttingDown || operations.has(id, 'stop')) stop()
  let patience: NodeJS.Timeout | undefined
  function onWait(obstacles: readonly LaunchObstacle[]): void {
    // The login shell is mostly there within a second.
    patience ??= setTimeout(() => operations.begin(id, 'launch-wait'), times.launchPatienceMs)
    admission.obstacles = obstacles
    records.broadcastSession(id)
  }
  /** Waits until there is room for one more agent that works by itself, or a person wants this one. */
  async function awaitRoom(): Promise<void> {
    let hasRoom = false
    function ask(): void {
      hasRoom = inbox.turns.begin(id, 'prompt', ask)
      if (hasRoom) wanted.resolve()
    }
    ask()
    if (!hasRoom) onWait([])
    await wanted.promise
    if (!hasRoom) inbox.turns.letGo(id)
    stopped.signal.throwIfAborted()
  }
  try {
    if (asker === 'agent') await awaitRoom()
    const admitted = await launching.gate.admit(adapter, accountId, { signal: stopped.signal, onWait })
    // Somebody may have checked out a stranger's code there since the start was asked for.
    if (patience) await openPlacesForAgent(room, db.getSessionMetadata(id) ?? {})
    return admitted
  } finally {
    clearTimeout(patience)
    operations.drop(id, 'launch-wait')
    release()
  }
}
