/*
 * Keeps track of agents that run in terminals: which object stands for a session id, and what
 * follows when its state changes. A change goes through `routeState`, is published, and, if a turn
 * has landed, is passed on to search and insights.
 */
import type { TerminalAgentSession } from '../ports/terminal-agents.ts'
import { publishSession } from './handle-state.ts'
import { forgetLastState, routeState } from './route-state.ts'
import type { StreamRoom } from './stream-room.ts'

export function registerTerminal(room: StreamRoom, session: TerminalAgentSession): void {
  room.live.terminal.set(session.id, session)
  // Otherwise a new object that starts in the state last reported for this id would be taken for a
  // repeat.
  forgetLastState(room, session.id)
}

/**
 * Compares the objects and not their ids, so one that was replaced under the same id no longer
 * counts.
 */
export const ownsTerminal = ({ live }: StreamRoom, session: TerminalAgentSession): boolean =>
  live.terminal.get(session.id) === session

/** Handles a change of a session in a terminal: its state or another part of its record. */
export function handleTerminalState(room: StreamRoom, { id, state }: TerminalAgentSession, landed: boolean): void {
  const { insights, logger, search } = room
  routeState(room, id, state)
  publishSession(room, id)
  if (!landed) return
  try {
    search.terminalTurnLanded(id)
    insights.turnCompleted(id)
  } catch (err) {
    logger.warn('the end of a terminal turn was not passed on', { sessionId: id, err })
  }
}
