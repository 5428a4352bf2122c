/*
 * Narrows what the option functions can reach: the named parts of the manager's ground and one
 * method each of three neighbours. `as const` keeps the names literal for `GroundPart`.
 */
import type { GroundPart } from '../manager-ground.ts'
import type { Reconnecting } from '../reconnect/reconnecting.ts'
import type { Records } from '../records/records.ts'
import type { Stream } from '../stream/stream.ts'

export const optionsGround = ['db', 'launching', 'live', 'logger', 'operations', 'orbiters', 'terminals'] as const

/** What the functions of this folder work with, and only they. */
export interface OptionsRoom extends GroundPart<typeof optionsGround> {
  records: Pick<Records, 'broadcastSession'>
  stream: Pick<Stream, 'watchSession'>
  reconnecting: Pick<Reconnecting, 'restartChat'>
}
