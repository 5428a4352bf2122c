import { isResting } from '#backend/agents/sessions/chat/stream.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { noteFailureLeft } from '../limits/turn-retries.ts'
import type { ManagerContext } from '../manager-context.ts'
import { broadcastSession } from './broadcast-state.ts'
import { persistSession } from './persist-session.ts'
import { routeState } from './route-state.ts'

/** A live chat session shows something new, its state or another part of its record. */
export function handleChatState(context: ManagerContext, session: AcpAgentSession): void {
  const { live, logger, memory } = context
  const { id, state } = session
  if (live.acp.get(id) !== session || memory.replaced.has(session)) return
  for (const check of memory.sessionWatches.get(session) ?? []) check()
  if (state !== 'errored') noteFailureLeft(context, id)
  routeState(context, id, state)
  publishSession(context, id)
  if (!isResting(state) || session.hasResolvedTitle) return
  session
    .tryFetchTitle()
    .catch((err: unknown) => logger.warn('saving the title fetched at turn end failed', { sessionId: id, err }))
}

/** Stores and announces a live session. All that changes in one step is told at once, at its end. */
export function publishSession(context: ManagerContext, id: string): void {
  const { db, live, logger, memory } = context
  if (memory.unpublished.has(id)) return
  memory.unpublished.add(id)
  queueMicrotask(() => {
    memory.unpublished.delete(id)
    const entry = live.get(id)
    if (!entry || db.isClosed()) return
    try {
      persistSession(context, entry.toCore())
    } catch (err) {
      logger.error('persisting ACP session state failed; will retry', { sessionId: id, err })
    }
    try {
      broadcastSession(context, id)
    } catch (err) {
      logger.error('announcing a session failed', { sessionId: id, err })
    }
  })
}
