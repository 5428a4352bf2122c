/*
 * Gives the session registry two tables of operations, one for chats and one for terminals, so
 * that its callers needn't ask which kind they hold. When a session is registered, its table's
 * functions are bound to it. Both kinds keep their unseen marks in the same `memory.unseen`, but
 * make changes known and wake for the inbox in their own ways.
 */
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { deliverInboxPointer } from '../delivery/inbox-delivery.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { stopChat } from '../stopping/stop-chat.ts'
import { stopTerminal } from '../stopping/stop-terminal.ts'
import { publishSession } from '../stream/handle-state.ts'
import type { LiveKindTables } from './live-sessions.ts'

/** What the manager does with sessions of either kind. */
export function createLiveKinds(context: ManagerContext): LiveKindTables {
  const { memory, terminals } = context

  /** Reading a session takes the news from it, whatever state it is in. */
  const mark = (id: string, isUnseen: boolean, session: { markRead(): void; markUnread(): void }) => {
    // The shared set changes first, so whatever the session's own method sets off already finds
    // the new mark.
    if (isUnseen) memory.unseen.add(id)
    else memory.unseen.delete(id)
    if (isUnseen) session.markUnread()
    else session.markRead()
  }
  const markChat = (session: AcpAgentSession, isUnseen: boolean) => {
    mark(session.id, isUnseen, session)
    publishSession(context, session.id)
  }
  const markTerminal = (session: TerminalAgentSession, isUnseen: boolean) => {
    mark(session.id, isUnseen, session)
    terminals.emitStateChanged(session)
  }

  // The terminal table says `false` for the capability instead of leaving it out, because the
  // registry's `lacks` is true only for an explicit `false`.
  return {
    acp: {
      capabilities: { emptySendFlushesQueue: true },
      stop: (session, stop) => stopChat(context, session, stop),
      // The process ends at once for either reason. A `relaunch` is also silent and keeps the
      // queue; a `stop` has both flags false.
      teardown: (session, reason) =>
        session.terminate({ immediate: true, silent: reason === 'relaunch', retainQueue: reason === 'relaunch' }),
      // `lastError` alone proves nothing: it counts only while the session rests on the failed
      // turn.
      turnFailure: ({ restingOnFailedTurn, lastError }) => (restingOnFailedTurn ? lastError : undefined),
      landedQuietly: ({ quietLanding }) => quietLanding,
      conversationId: ({ acpSessionId }) => acpSessionId,
      toCore: (session) => session.toRecord(),
      markRead: (session) => markChat(session, false),
      markUnread: (session) => markChat(session, true),
      wakeForInbox: ({ id }) => deliverInboxPointer(context, id),
      // For a chat, the deliveries under way are looked up by id in the manager's memory; a
      // terminal session answers for itself.
      inboxWakeInFlight: ({ id }) => memory.inboxDeliveries.has(id),
    },
    terminal: {
      capabilities: { emptySendFlushesQueue: false },
      stop: (session, stop) => stopTerminal(context, session, stop),
      teardown: (session, reason) => terminals.teardown(session, reason),
      turnFailure: ({ turnFailure }) => turnFailure,
      landedQuietly: ({ quietLanding }) => quietLanding,
      conversationId: ({ platformSessionId }) => platformSessionId,
      toCore: (session) => session.toRecord(),
      markRead: (session) => markTerminal(session, false),
      markUnread: (session) => markTerminal(session, true),
      wakeForInbox: (session) => session.wakeForInbox(),
      inboxWakeInFlight: (session) => session.inboxWakeInFlight(),
    },
  }
}
