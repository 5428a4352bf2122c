/*
 * Gathers the functions that give a session an agent again into one table and hands it to bindRoom
 * with a single room. That room is the neighbours' services plus the reconnecting memory.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { relaunchOnBackgroundWorker } from './background-worker.ts'
import { requestReconnect, reconnectNow, noteSignInRecovered } from './reconnect-session.ts'
import { createReconnectingMemory, type ReconnectingNeighbours, type ReconnectingRoom } from './reconnecting-room.ts'
import { restartSession, replaceOutdatedAgent, restartChat, endAgent } from './restart-session.ts'
import { rewindSession } from './rewind-session.ts'
import { switchSessionStrategy } from './switch-strategy.ts'

const operations = {
  relaunchOnBackgroundWorker,
  requestReconnect,
  reconnectNow,
  noteSignInRecovered,
  restartSession,
  replaceOutdatedAgent,
  restartChat,
  endAgent,
  rewindSession,
  switchSessionStrategy,
}

/** Gives a stored session an agent again: reconnect, restart, rewind, and the switch between chat and terminal. */
export type Reconnecting = RoomService<typeof operations>

export function createReconnecting(neighbours: ReconnectingNeighbours): Reconnecting {
  // The memory is made once per room. replaceOutdatedAgent and rewindSession look there for work
  // already running on a session, so calls can only join each other through the same room.
  const room: ReconnectingRoom = { ...neighbours, memory: createReconnectingMemory(neighbours.states) }
  return bindRoom(room, operations)
}
