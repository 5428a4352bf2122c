import { setTimeout as sleep } from 'node:timers/promises'
import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { resumeHandleOf } from '../records/stored-conversation.ts'
import { joinReconnect } from '../registry/join-reconnect.ts'
import { mayGoOn } from '../registry/ownership.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { launchChat } from './launch-chat.ts'
import { buildStoredDescriptor } from './launch-descriptor.ts'
import { readRestoredSession } from './restored-session.ts'
import type { StartingRoom } from './starting-room.ts'

export interface ReattachOptions {
  /** The agent never stored the conversation. */
  isUnwritten?: boolean
}

/** Gives a session whose agent runs on in its Orbiter a new object. */
export async function reattachChatToOrbiter(
  room: StartingRoom,
  id: string,
  { isUnwritten = false }: ReattachOptions = {},
): Promise<{ sessionId: string }> {
  const { db, live, records, unseen } = room
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  const before = live.acp.get(id)
  if (before) {
    live.markReplaced(before)
    await before.detachOrbiter()
    if (live.acp.get(id) === before) live.acp.delete(id)
  }
  if (row.unseen) unseen.add(id)
  const restored = await readRestoredSession(room, id)
  await launchChat(room, buildStoredDescriptor(room, row), {
    existingId: id,
    resumeHandle: isUnwritten ? undefined : resumeHandleOf(row),
    ...(isUnwritten && { unwrittenConversation: true }),
    ...(row.forkPending && { resumeMode: 'fork' }),
    overrides: row.overrides,
    orbiterReattach: true,
    restored: { ...restored, ...(before && { launchedAtGeneration: before.launchedAtGeneration }) },
  })
  records.forgetLaunchFailure(id)
  return { sessionId: id }
}

/**
 * Handles a broken connection. An agent that is still there is taken up again at once; while nothing can be saved, that
 * is tried again and again, and the Orbiter keeps what the agent says meanwhile. Of an agent that is gone, only what is
 * stored remains.
 */
export async function reattachAfterLostLink(room: StartingRoom, lost: AcpAgentSession): Promise<void> {
  const { events, live, logger, operations, records, stopping, times, unseen } = room
  const { id } = lost
  let session: AcpAgentSession | undefined = lost
  const wasUnseen = unseen.has(id)
  const stops = operations.watchStops(id)
  const isWanted = () =>
    mayGoOn(room, id, session, ['stop', 'reconnect', 'restart']) && !operations.fence.has(id) && !stops.stopped()
  try {
    for (let tries = 0; isWanted(); tries++) {
      try {
        const isThere = await stopping.hasRunningOrbiter(id)
        if (!isWanted()) return
        if (isThere) {
          await joinReconnect(room, id, () => reattachChatToOrbiter(room, id))
        } else {
          live.acp.delete(id)
          records.broadcastSession(id)
          events.emit('session-history-changed', { sessionId: id })
        }
        return
      } catch (err) {
        if (tries === 0) logger.warn('the agent of a lost link could not be taken up again', { sessionId: id, err })
        if (operations.isDeleted(id) || operations.isShuttingDown || stops.stopped()) return
        const unsaved = explainUnsaved(err) ?? explainUnsaved(live.acp.get(id)?.orbiterRecoveryInvalidated)
        records.rememberLaunchFailure(id, unsaved ?? err, { wasUnseen })
        records.broadcastSession(id)
        if (!unsaved) return
      }
      const waits = times.unsavedWaitsMs
      await sleep(waits[Math.min(tries, waits.length - 1)], undefined, { ref: false })
      // Somebody may have tried meanwhile. Only an object that reaches the agent makes this needless.
      await operations.whenSettled(id, ['reconnect'])
      session = live.acp.get(id)
      if (session?.isOrbiterManaged) return
    }
  } finally {
    stops.release()
  }
}
