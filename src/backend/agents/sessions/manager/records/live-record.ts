import type { SessionRecord } from '#common/session/record.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { LiveSessionEntry } from '../registry/live-sessions.ts'
import type { Listing } from './listing.ts'
import { lastUsageOf, resumeCopyOf } from './stored-record.ts'

export function liveSessionRecord(context: ManagerContext, entry: LiveSessionEntry, listing: Listing): SessionRecord {
  const { db, projection, promptCacheOf } = context
  const core = entry.toCore()
  const row = db.getSessionMetadata(core.id)
  const { overrides: _, ...base } = core
  const mcpServers = row?.overrides?.mcpServers
  const promptCache = promptCacheOf?.(core)
  return projection.compose(
    { ...base, archived: row?.archived ?? false, ...(mcpServers && { overrides: { mcpServers } }) },
    {
      row,
      live: true,
      adapterMap: listing.adapterMap,
      starter: listing.starterOf(core.id),
      ...(promptCache !== undefined && { promptCache }),
      ...(core.usage === undefined && { lastUsage: lastUsageOf(context, core.id) }),
      resumeCopy: row && core.process === null ? resumeCopyOf(row, listing) : { selectable: false, switchable: false },
      heldLimitContinues: listing.heldLimitContinues,
    },
  )
}
