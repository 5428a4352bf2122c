import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { resumeHandleOf } from '../records/stored-conversation.ts'
import { joinReconnect } from '../registry/join-reconnect.ts'
import { mayGoOn } from '../registry/ownership.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { launchChat } from './launch-chat.ts'
import { buildLaunchDescriptor } from './launch-descriptor.ts'
import { readRestoredSession } from './restored-session.ts'
import type { StartingRoom } from './starting-room.ts'

export interface ReattachOptions {
  /** The agent never wrote the conversation. */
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
  await launchChat(room, buildLaunchDescriptor(room, row), {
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

/** The connection broke: an agent that is still there is taken up again at once. */
export async function reattachAfterLostLink(room: StartingRoom, session: AcpAgentSession): Promise<void> {
  const { logger, operations, records, stopping, unseen } = room
  const { id } = session
  const isWanted = () => mayGoOn(room, id, session, ['stop', 'reconnect', 'restart']) && !operations.fence.has(id)
  if (!isWanted()) return
  const wasUnseen = unseen.has(id)
  try {
    const isThere = await stopping.hasRunningOrbiter(id)
    if (isThere && isWanted()) await joinReconnect(room, id, () => reattachChatToOrbiter(room, id))
  } catch (err) {
    logger.warn('the agent of a lost link could not be taken up again', { sessionId: id, err })
    if (operations.isDeleted(id) || operations.isShuttingDown) return
    records.rememberLaunchFailure(id, err, { wasUnseen })
    records.broadcastSession(id)
  }
}
