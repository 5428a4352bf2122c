import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { resolveLinkProvider } from '#common/providers/addresses/classify-link.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { IdentityUnavailableError } from '#backend/providers/data/reads/point-reads.ts'
import type { ProviderReads } from '#backend/providers/data/reads/provider-reads.ts'
import { rateLimitWaitOf } from '#backend/providers/data/records/read-failures.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { LinkRecord } from '#backend/storage/tables/links.ts'
import { createCooldownTracker } from '../lookups/cooldowns.ts'
import type { LinkSnapshotService } from '../snapshots/link-snapshots.ts'

/** How recent the facts must be. `standard` accepts a read of the last minute; `full` asks the host. */
export type LinkReadScope = 'standard' | 'full'

export interface LinksRead {
  /** The tasks whose links look different now. */
  touchedTaskIds: string[]
  changedLinks: number
  /** Links for which the host has answered, also when it said that there is no such item. */
  readLinkIds: string[]
  failedLinkIds: string[]
  rateLimitedProviderIds: ProviderId[]
}

/** Reads links again and stores what their hosts say. Links without a connection are skipped. */
export interface LinkReader {
  /** Reads links for a caller that announces the changed tasks itself. */
  readLinks(links: readonly LinkRecord[], scope: LinkReadScope): Promise<LinksRead>
  refreshLinks(links: readonly LinkRecord[], scope: LinkReadScope): Promise<LinksRead>
  /** Stops asking a provider for a while when `err` says that its rate limit was reached. Answers whether it does. */
  noteFailure(providerId: ProviderId, err: unknown, startedAt: number): boolean
  cooldownMs(providerId: ProviderId): number
}

/**
 * How many links are read at once. Pull requests that are requested together share a request; each issue needs its own.
 */
const concurrency = { pr: 100, issue: 4 }

export function createLinkReader({
  db,
  provider,
  snapshots,
  logger,
}: {
  db: AppDatabase
  provider: Pick<ProviderReads, 'listProviders'>
  snapshots: LinkSnapshotService
  logger: ScopedLogger
}): LinkReader {
  const cooldowns = createCooldownTracker({ now: Date.now, baseCooldownMs: 60_000, maxCooldownMs: 3_600_000 })

  const noteFailure: LinkReader['noteFailure'] = (providerId, err, startedAt) => {
    const minCooldownMs = rateLimitWaitOf(err)
    if (minCooldownMs !== undefined) cooldowns.trip(providerId, { minCooldownMs, startedAt })
    return minCooldownMs !== undefined
  }

  async function readLinks(links: readonly LinkRecord[], scope: LinkReadScope): Promise<LinksRead> {
    const [touched, limited] = [new Set<string>(), new Set<ProviderId>()]
    const read = { changedLinks: 0, readLinkIds: [] as string[], failedLinkIds: [] as string[] }
    const providers = links.length > 0 ? await provider.listProviders() : []

    async function readGroup(providerId: ProviderId, kind: 'pr' | 'issue', group: LinkRecord[]): Promise<void> {
      if (group.length === 0) return
      if (cooldowns.remainingMs(providerId) > 0) return void limited.add(providerId)
      const startedAt = cooldowns.now()
      const outcomes = await mapSettledWithConcurrency(group, concurrency[kind], ({ url }) =>
        snapshots.captureLinkSnapshot(providerId, kind, url, { forceRefresh: scope === 'full' }),
      )
      if (db.isClosed()) return
      db.transaction(() => {
        for (const [index, link] of group.entries()) {
          const outcome = outcomes[index]!
          if (outcome.status === 'fulfilled') {
            const taskIds = outcome.value ? snapshots.store(link, outcome.value) : []
            for (const taskId of taskIds) touched.add(taskId)
            read.changedLinks += Math.min(taskIds.length, 1)
            read.readLinkIds.push(link.id)
          } else if (!(outcome.reason instanceof IdentityUnavailableError)) {
            if (noteFailure(providerId, outcome.reason, startedAt)) limited.add(providerId)
            read.failedLinkIds.push(link.id)
            logger.debug('a link could not be read', { url: link.url, err: outcome.reason })
          }
        }
      })
    }

    const distinct = new Map(links.map((link) => [link.id, link])).values()
    const byProvider = Map.groupBy(distinct, (link) => resolveLinkProvider(link, providers))
    const reading = providers.flatMap(({ id, connected }) =>
      (['pr', 'issue'] as const).map((kind) =>
        readGroup(id, kind, (connected && byProvider.get(id)?.filter((link) => link.kind === kind)) || []),
      ),
    )
    await Promise.all(reading)
    return { ...read, touchedTaskIds: [...touched], rateLimitedProviderIds: [...limited] }
  }

  return {
    readLinks,
    noteFailure,
    cooldownMs: (providerId) => cooldowns.remainingMs(providerId),
    async refreshLinks(links, scope) {
      const read = await readLinks(links, scope)
      snapshots.announce(read.touchedTaskIds)
      return read
    },
  }
}
