/*
 * Gives chat sessions and terminal sessions one common table of operations, so that callers can
 * treat both alike. The entries keep no state of their own: they read the session, or pass the
 * call to the stopping, delivery, terminal and stream parts handed in. Marking as read or unread
 * goes through one shared step for both kinds, after which each kind announces the change in its
 * own way.
 */
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import type { Delivery } from './delivery/delivery.ts'
import type { ManagerGround } from './manager-ground.ts'
import type { TerminalAgentSession } from './ports/terminal-agents.ts'
import type { LiveKindTables } from './registry/live-sessions.ts'
import type { Stopping } from './stopping/stopping.ts'
import type { Stream } from './stream/stream.ts'

interface LiveKindNeighbours extends Pick<ManagerGround, 'operations' | 'terminals' | 'unseen'> {
  stream: Pick<Stream, 'publishSession'>
  /**
   * Both go into the tables as bare functions, so they must work without their `this`.
   */
  stopping: Pick<Stopping, 'stopChat' | 'stopTerminal'>
  delivery: Pick<Delivery, 'deliverInboxPointer'>
}

/** What the manager does with sessions of either kind. */
export function createLiveKinds(neighbours: LiveKindNeighbours): LiveKindTables {
  const { delivery, operations, stopping, stream, terminals, unseen } = neighbours

  /** Marks a session as read or unread. Reading it takes the news from it, whatever state it is in. */
  const mark = (id: string, isUnseen: boolean, session: { markRead(): void; markUnread(): void }) => {
    if (isUnseen) unseen.add(id)
    else unseen.delete(id)
    if (isUnseen) session.markUnread()
    else session.markRead()
  }
  const markChat = (session: AcpAgentSession, isUnseen: boolean) => {
    // The marks change before the session is published, or the old state would be sent out.
    mark(session.id, isUnseen, session)
    stream.publishSession(session.id)
  }
  const markTerminal = (session: TerminalAgentSession, isUnseen: boolean) => {
    mark(session.id, isUnseen, session)
    terminals.emitStateChanged(session)
  }

  return {
    acp: {
      capabilities: { emptySendFlushesQueue: true },
      stop: stopping.stopChat,
      // On a relaunch the session goes on with a new agent, so the end stays silent and the queue
      // is kept. For another reason neither holds.
      teardown: (session, reason) =>
        session.terminate({ immediate: true, silent: reason === 'relaunch', retainQueue: reason === 'relaunch' }),
      // A last error counts only while the session rests on the failed turn.
      turnFailure: ({ restingOnFailedTurn, lastError }) => (restingOnFailedTurn ? lastError : undefined),
      // What it has to tell is complete only when the agents that it left at work have ended.
      landedQuietly: ({ quietLanding, tracker }) => quietLanding || tracker.unreadHeld,
      conversationId: ({ conversationId }) => conversationId,
      toCore: (session) => session.toRecord(),
      markRead: (session) => markChat(session, false),
      markUnread: (session) => markChat(session, true),
      wakeForInbox: ({ id }) => delivery.deliverInboxPointer(id),
      // For a chat the running delivery is looked up among the manager's operations, while a
      // terminal session answers this itself.
      inboxWakeInFlight: ({ id }) => operations.has(id, 'inbox-delivery'),
    },
    terminal: {
      capabilities: { emptySendFlushesQueue: false },
      stop: stopping.stopTerminal,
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
