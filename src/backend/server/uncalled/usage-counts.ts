/*
 * Gathers counts from the database, the session list and the desktop app list into one record,
 * reading everything anew on each call and writing nothing. Settings hold JSON of unknown shape,
 * so their parts are checked before they are counted. Missing actions count as 0, but a missing
 * provider list gives null in the integration fields, so that unknown is not mistaken for none.
 */
import { isRecord, recordOf } from '#common/json/read.ts'
import { promptPresets } from '#contract/prompts/presets.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { providerListCacheKey } from '../accounts/active-organisation.ts'

const actionsKey = 'actions'

/** Counts how much of everything there is, for people who agreed to that. */
export function collectUsageCounts({
  db,
  listSessions,
  installedDesktopApps,
}: {
  db: AppDatabase
  listSessions: () => readonly unknown[]
  /** The desktop programs of agents that were found on this machine. */
  installedDesktopApps: () => readonly string[]
}) {
  // A setting that is absent or no record becomes {}, which leaves both parts undefined and their
  // counts at 0.
  const { custom, overrides } = recordOf(db.getSettingParsed(actionsKey)) ?? {}
  const customActionCount = Array.isArray(custom) ? custom.length : 0
  const stored = recordOf(db.getSettingParsed(providerListCacheKey))?.providers
  // An empty stored list stays [] and gives an integrationCount of 0; only a value that is no
  // array gives null. Entries that are no records are dropped here, so the reads of their members
  // below cannot throw.
  const providers = Array.isArray(stored) ? stored.filter(isRecord) : null
  // Only a literal true counts as connected, not a truthy value such as 1 or 'yes'.
  const connected = providers?.filter((provider) => provider.connected === true).map(({ id }) => String(id))
  // Repeats are kept on purpose: one entry per account row is what countEach needs to add up the
  // slots of an adapter.
  const slots = db.listAccountRows().map(({ baseAdapterId }) => baseAdapterId)
  return {
    activeTaskCount: db.countActiveTasks(),
    activeSessionCount: listSessions().length,
    worktreeCount: db.countActiveWorktrees(),
    projectCount: db.listProjects().length,
    repoCount: db.getRepos().length,
    actionCount: promptPresets.length + customActionCount,
    customActionCount,
    overriddenActionCount: Object.keys(recordOf(overrides) ?? {}).length,
    connectedIntegrations: connected?.toSorted() ?? null,
    integrationCount: connected?.length ?? null,
    integrationConnections:
      providers &&
      Object.fromEntries(
        providers.map(({ id, connections }) => [String(id), Array.isArray(connections) ? connections.length : 0]),
      ),
    agentAccountSlots: countEach(slots),
    installedDesktopApps: installedDesktopApps(),
  }
}

/**
 * Turns ['a', 'b', 'a'] into { a: 2, b: 1 }. The Map makes a name such as 'constructor' start at
 * 0, where a plain object would find an inherited member.
 */
function countEach(names: readonly string[]): Record<string, number> {
  const counts = new Map<string, number>()
  for (const name of names) counts.set(name, (counts.get(name) ?? 0) + 1)
  return Object.fromEntries(counts)
}
