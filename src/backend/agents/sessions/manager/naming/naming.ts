/*
 * Puts together one service for naming sessions, binding them to conversations and starting docked
 * chats, by binding a table of operations to a shared room. That room holds the neighbours passed
 * in plus a memory made here.
 */
import { bindRoom, type RoomService } from '../registry/bind-room.ts'
import { continueConversation } from './bind-conversation.ts'
import { createNamingMemory, type NamingNeighbours, type NamingRoom } from './naming-room.ts'
import { startPanelSession } from './panel-chats.ts'
import { findPanelLocation, setPanelLocation, panelLocationBlock } from './panel-locations.ts'
import { renameSession } from './rename-session.ts'
import { announceSessions, drives, ownedHookEvents } from './owned-hooks.ts'

const operations = {
  announceSessions,
  drives,
  ownedHookEvents,
  continueConversation,
  startPanelSession,
  findPanelLocation,
  setPanelLocation,
  panelLocationBlock,
  renameSession,
}

/** Names sessions, binds them to conversations, and starts the chats of the docked assistant. */
export type Naming = RoomService<typeof operations>

export function createNaming(neighbours: NamingNeighbours): Naming {
  // The memory is made once per service, so a location that startPanelSession stores is the one
  // panelLocationBlock reads later.
  const room: NamingRoom = { ...neighbours, memory: createNamingMemory(neighbours.states) }
  return bindRoom(room, operations)
}
