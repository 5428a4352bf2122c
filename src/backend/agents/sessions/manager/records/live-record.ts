/*
 * Builds the record of a session that has an object in memory. The object's own core is the base,
 * the stored row adds what only it knows, and the projection completes the result as live. A
 * caller that builds many records passes one listing so that they share its reads; without one, a
 * new listing looks up the starter of this session alone.
 */
import type { SessionRecord } from '#common/session/record.ts'
import type { LiveSessionEntry } from '../registry/live-sessions.ts'
import { openListing, type Listing } from './listing.ts'
import type { RecordsRoom } from './records-room.ts'
import { lastUsageOf, resumeCopyOf } from './stored-record.ts'

export function liveSessionRecord(
  room: RecordsRoom,
  entry: LiveSessionEntry,
  listing: Listing = openListing(room, 'some'),
): SessionRecord {
  const { db, projection, promptCacheOf } = room
  const core = entry.toCore()
  const row = db.getSessionMetadata(core.id)
  // The core's own overrides are dropped and only `mcpServers` from the row goes back in, so a
  // session without a row shows none.
  const { overrides: _, ...base } = core
  const { overrides, sourceSessionId } = row ?? {}
  const mcpServers = overrides?.mcpServers
  const promptCache = promptCacheOf(core)
  return projection.compose(
    {
      ...base,
      // An agent in a terminal tells only what its program calls the conversation.
      ...(row?.customLabel && { label: row.customLabel }),
      archived: row?.archived ?? false,
      ...(sourceSessionId && { sourceSessionId }),
      ...(mcpServers && { overrides: { mcpServers } }),
    },
    {
      row,
      live: true,
      adapterMap: listing.adapterMap,
      starter: listing.starterOf(core.id),
      ...(promptCache !== undefined && { promptCache }),
      ...(core.usage === undefined && { lastUsage: lastUsageOf(room, core.id) }),
      resumeCopy: row && core.process === null ? resumeCopyOf(row, listing) : { selectable: false, switchable: false },
      heldLimitContinues: listing.heldLimitContinues,
    },
  )
}
