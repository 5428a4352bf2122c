/*
 * Joins the functions of this folder into one service. Each takes a room as its first argument;
 * `createStream` builds that room once from its neighbours, a fresh memory and a watchdog, and
 * binds them to it. Callers therefore pass only the remaining arguments, as in `routeState(id,
 * state)`, while the functions share the same memory of last states and held reports.
 */
import { createSessionLivenessWatchdog } from '#backend/agents/sessions/chat/watchdog/liveness-watchdog.ts'
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { bindTerminalConversation } from './bind-terminal-conversation.ts'
import { handleFreshConversation, handleReplacedConversation } from './fresh-conversation.ts'
import { handleChatState, publishSession } from './handle-state.ts'
import { handleChatUpdate } from './handle-update.ts'
import { persistSession } from './persist-session.ts'
import { probeSession } from './probe-session.ts'
import { recordUpdates } from './record-updates.ts'
import { routeState, reportHeldEnd, forgetLastState } from './route-state.ts'
import { readStoredLog } from './stored-log.ts'
import { createStreamMemory, type StreamNeighbours, type StreamRoom } from './stream-room.ts'
import { handleTerminalState, ownsTerminal, registerTerminal } from './terminal-state.ts'
import { watchSession } from './watch-session.ts'

const operations = {
  bindTerminalConversation,
  handleFreshConversation,
  handleReplacedConversation,
  handleChatState,
  handleTerminalState,
  ownsTerminal,
  registerTerminal,
  publishSession,
  handleChatUpdate,
  persistSession,
  probeSession,
  recordUpdates,
  routeState,
  reportHeldEnd,
  forgetLastState,
  readStoredLog,
  watchSession,
}

/** Takes what live sessions report, their states and their updates, stores it and announces it. */
export type Stream = RoomService<typeof operations>

export function createStream(neighbours: StreamNeighbours): Stream {
  const { background, live, logger, states } = neighbours
  // The list is a function, so the watchdog can ask for the chats that are live at that moment;
  // sessions in terminals are not in it.
  const watchdog = createSessionLivenessWatchdog({ listSessions: () => live.acp.values(), logger })
  // Ties the watchdog's end to that of the background work.
  background.defer(() => watchdog.dispose())
  const room: StreamRoom = { ...neighbours, memory: createStreamMemory(states), watchdog }
  return bindRoom(room, operations)
}
