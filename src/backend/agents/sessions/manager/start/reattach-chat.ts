import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { ManagerContext } from '../manager-context.ts'
import { mayGoOn } from '../ownership.ts'
import { joinReconnect } from '../reconnect/reconnect-session.ts'
import { SessionNotFoundError } from '../session-errors.ts'
import { hasRunningOrbiter } from '../stopping/left-over.ts'
import { broadcastSession } from '../stream/broadcast-state.ts'
import { launchChat } from './launch-chat.ts'
import { buildLaunchDescriptor } from './launch-descriptor.ts'
import { forgetLaunchFailure, rememberLaunchFailure } from './launch-failure.ts'
import { readRestoredSession, resumeHandleOf } from './restored-session.ts'

export interface ReattachOptions {
  /** The agent never wrote the conversation. */
  isUnwritten?: boolean
}

/** Gives a session whose agent runs on in its Orbiter a new object. */
export async function reattachChatToOrbiter(
  context: ManagerContext,
  id: string,
  { isUnwritten = false }: ReattachOptions = {},
): Promise<{ sessionId: string }> {
  const { db, live, memory } = context
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  const before = live.acp.get(id)
  if (before) {
    memory.replaced.add(before)
    await before.detachOrbiter()
    if (live.acp.get(id) === before) live.acp.delete(id)
  }
  if (row.unseen) memory.unseen.add(id)
  const restored = await readRestoredSession(context, id)
  await launchChat(context, buildLaunchDescriptor(context, row), {
    existingId: id,
    resumeHandle: isUnwritten ? undefined : resumeHandleOf(row),
    ...(isUnwritten && { unwrittenConversation: true }),
    ...(row.forkPending && { resumeMode: 'fork' }),
    overrides: row.overrides,
    orbiterReattach: true,
    restored: { ...restored, ...(before && { launchedAtGeneration: before.launchedAtGeneration }) },
  })
  forgetLaunchFailure(context, id)
  return { sessionId: id }
}

/** The connection broke: an agent that is still there is taken up again at once. */
export async function reattachAfterLostLink(context: ManagerContext, session: AcpAgentSession): Promise<void> {
  const { logger, memory, operations } = context
  const { id } = session
  const isWanted = () => mayGoOn(context, id, session, ['stop', 'reconnect', 'restart']) && !operations.fence.has(id)
  if (!isWanted()) return
  const wasUnseen = memory.unseen.has(id)
  try {
    const isThere = await hasRunningOrbiter(context, id)
    if (isThere && isWanted()) await joinReconnect(context, id, () => reattachChatToOrbiter(context, id))
  } catch (err) {
    logger.warn('the agent of a lost link could not be taken up again', { sessionId: id, err })
    if (operations.isDeleted(id) || memory.isShuttingDown) return
    rememberLaunchFailure(context, id, err, { wasUnseen })
    broadcastSession(context, id)
  }
}
