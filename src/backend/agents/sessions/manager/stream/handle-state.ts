import { isResting } from '#common/session/state.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { persistSession } from './persist-session.ts'
import { routeState } from './route-state.ts'
import type { StreamRoom } from './stream-room.ts'

/** Handles a change of a live chat: its state or another part of its record. */
export function handleChatState(room: StreamRoom, session: AcpAgentSession): void {
  const { limits, live, logger, memory } = room
  const { id, state } = session
  if (live.acp.get(id) !== session || live.isReplaced(session)) return
  for (const check of memory.sessionWatches.get(session) ?? []) check()
  if (state !== 'errored') limits.noteFailureLeft(id)
  routeState(room, id, state)
  publishSession(room, id)
  if (!isResting(state) || session.hasResolvedTitle) return
  session
    .tryFetchTitle()
    .catch((err: unknown) => logger.warn('saving the title fetched at turn end failed', { sessionId: id, err }))
}

/** Stores and announces a live session. All that changes in one step is told at once, at its end. */
export function publishSession(room: StreamRoom, id: string): void {
  const { db, live, logger, memory, operations, records } = room
  if (memory.unpublished.has(id)) return
  memory.unpublished.add(id)
  queueMicrotask(() => {
    memory.unpublished.delete(id)
    const entry = live.get(id)
    if (!entry || db.isClosed()) return
    try {
      persistSession(room, entry.toCore())
    } catch (err) {
      logger.error('persisting ACP session state failed; will retry', { sessionId: id, err })
    }
    // When a start fails for want of a sign-in, nothing of the session is left a moment later.
    if (entry.session.state === 'errored' && operations.has(id, 'start')) return
    try {
      records.broadcastSession(id)
    } catch (err) {
      logger.error('announcing a session failed', { sessionId: id, err })
    }
  })
}
