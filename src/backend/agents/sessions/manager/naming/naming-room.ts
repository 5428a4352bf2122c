/*
 * Narrows the manager's ground to what the naming functions use. The list of names below yields
 * the type of their ground; neighbours and a memory kept in the shared session states complete the
 * room.
 */
import type { GroundPart } from '../manager-ground.ts'
import type { Records } from '../records/records.ts'
import type { SessionStates } from '../registry/session-states.ts'
import type { Starting } from '../start/starting.ts'
import type { HeldPanelLocation } from './panel-locations.ts'

/**
 * A member can be read from the room once it is listed here. `as const` keeps the literal names,
 * without which `GroundPart` could not pick by them.
 */
export const namingGround = [
  'attachmentRootOf',
  'db',
  'launching',
  'live',
  'logger',
  'observed',
  'operations',
  'panelChats',
  'resumeDiscoveredSession',
  'roster',
  'states',
  'terminals',
] as const

export interface NamingNeighbours extends GroundPart<typeof namingGround> {
  records: Pick<Records, 'broadcastSession' | 'findSessionRecord'>
  starting: Pick<Starting, 'startSession'>
}

export const createNamingMemory = (states: SessionStates) => ({
  panelLocations: states.field<HeldPanelLocation>('panelLocations'),
})

/** What the functions of this folder work with, and only they. */
export interface NamingRoom extends NamingNeighbours {
  memory: ReturnType<typeof createNamingMemory>
}
