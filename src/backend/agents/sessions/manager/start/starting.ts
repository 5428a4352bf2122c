/*
 * Binds the launch functions of this folder to one shared room and hands them out as a service.
 * The service's type is derived from the table of functions, so an entry added there shows up in
 * the type as well.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { admitLaunch } from './admit-launch.ts'
import { createChatCallbacks } from './chat-callbacks.ts'
import { launchChat } from './launch-chat.ts'
import { launchTerminal } from './launch-terminal.ts'
import { reattachChatToOrbiter } from './reattach-chat.ts'
import { readRestoredSession } from './restored-session.ts'
import { startSession } from './start-session.ts'
import type { StartingNeighbours, StartingRoom } from './starting-room.ts'

const operations = {
  admitLaunch,
  launchChat,
  launchTerminal,
  reattachChatToOrbiter,
  readRestoredSession,
  startSession,
}

/** Starts new sessions, and gives every chat its live object. */
export type Starting = RoomService<typeof operations>

export function createStarting(neighbours: StartingNeighbours): Starting {
  // The arrow function may name `room` inside its own initializer because it runs only when
  // called, after the constant is set. Each call builds the callbacks anew.
  const room: StartingRoom = { ...neighbours, chatCallbacks: () => createChatCallbacks(room) }
  return bindRoom(room, operations)
}
