import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssueRow } from '#common/providers/rows.ts'

/** Keeps the issues of the last successful read under each key. They are shown when the next read fails. */
export function createIssueCarryForward({ log, maxEntries = 200 }: { log: ScopedLogger; maxEntries?: number }) {
  const entries = new Map<string, { providerId: ProviderId; rows: ProviderIssueRow[] }>()
  /**
   * The generation at which rows were dropped, by provider, and by provider and origin. A read that began earlier would
   * bring them back, so it isn't recorded.
   */
  const floors = new Map<string, number>()
  let [generation, globalFloor] = [0, 0]

  function invalidatePendingWrites(): void {
    globalFloor = ++generation
    floors.clear()
  }

  return {
    invalidatePendingWrites,
    generation: () => generation,
    recall: (key: string) => entries.get(key)?.rows,
    record(key: string, rows: ProviderIssueRow[], startedIn: number, providerId: ProviderId, origin?: string): void {
      if (startedIn < Math.max(globalFloor, floors.get(providerId) ?? 0, floors.get(`${providerId}:${origin}`) ?? 0))
        return
      entries.delete(key)
      entries.set(key, { providerId, rows })
      if (entries.size > maxEntries) entries.delete(entries.keys().next().value!)
    },
    clearProvider(providerId: ProviderId): void {
      floors.set(providerId, ++generation)
      for (const [key, entry] of entries) if (entry.providerId === providerId) entries.delete(key)
    },
    clearInstallation(providerId: ProviderId, origin: string): void {
      floors.set(`${providerId}:${origin}`, ++generation)
      for (const entry of entries.values()) {
        if (entry.providerId === providerId)
          entry.rows = entry.rows.filter(({ issue }) => URL.parse(issue.url)?.origin !== origin)
      }
    },
    clear: (): void => {
      invalidatePendingWrites()
      if (entries.size === 0) return
      entries.clear()
      log.child('issue-carry-forward').info('issue carry-forward cleared')
    },
  }
}

export type IssueCarryForward = ReturnType<typeof createIssueCarryForward>
