/*
 * Reads pages of issues and publishes those of the person's own list as events. While the backend
 * is still reading, each provider's part is published as it arrives, and the whole page follows.
 * Every publication carries a stamp from the read health, whose generation tells whether the read
 * has been overtaken. Filtered lists take a shorter way and are neither recorded nor published.
 */
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { IssueListRequest } from '#common/providers/read-requests.ts'
import type { ReadIssuePage } from '../backend/item-pages.ts'
import type { ProviderBackend } from '../backend/provider-backend.ts'
import type { ReadTiming } from '../backend/timing.ts'
import { lifetimes, type ReadCache } from './read-cache.ts'
import type { ReadHealth } from './read-health.ts'

export const issuePagePrefix = 'issue-page:'

/** Reads pages of issues. Each page of the person's own issues is published, so that all windows get it. */
export function createIssuePageReads({
  backend,
  cache,
  health,
  events,
  timing,
  onWarnings,
}: {
  backend: Pick<ProviderBackend, 'listIssuesPage'>
  cache: ReadCache
  health: ReadHealth
  events: BackendEventEmitter
  timing: ReadTiming
  /** Called with the warnings of a first page, for one provider or for all. */
  onWarnings: (providerId: ProviderId | undefined, warnings: ProviderWarning[]) => void
}) {
  async function readOwn(
    { page = 1, cursor, forceSync }: IssueListRequest,
    providerIds?: [ProviderId],
  ): Promise<IssuePage> {
    const request = { page, ...(cursor && { cursor }) }
    // The generation is compared with the one in the stamp, so the stamps must be taken before the
    // backend is asked.
    const isOutdated = ({ generation }: typeof stamp) => generation !== health.get().generation
    // The whole page outranks what is told before it.
    const [early, stamp] = [health.stamp(), health.stamp()]
    const onProgress = ({ readProviderIds, ...answered }: ReadIssuePage) => {
      if (isOutdated(early)) return
      health.recordIssues(early.seq, readProviderIds, answered, answered.issues)
      const publication = { ...early, coverage: 'provider', providerIds: readProviderIds, request } as const
      events.emit('assigned-issues-page-changed', { ...answered, publication })
    }
    const { readProviderIds, ...answer } = await backend.listIssuesPage(
      { page, cursor, forceSync, providerIds },
      onProgress,
    )
    // A stale answer goes back to the caller as it is, with no effect on the health or on other
    // windows.
    if (answer.stale) return answer
    // The generation changed during the read, so these rows may belong to an earlier state. They
    // are withheld, and the answer is marked as failed so that its empty list isn't read as "no
    // issues".
    if (isOutdated(stamp)) return { ...answer, issues: [], fetchFailed: true, stale: true }
    const published = {
      ...answer,
      publication: { ...stamp, coverage: providerIds ? 'provider' : 'page', providerIds: readProviderIds, request },
    } satisfies IssuePage
    // A later page that went well says nothing of a provider whose first one failed.
    const judged = page === 1 ? readProviderIds : (answer.failedProviderIds ?? [])
    // For page 2 without failures, `judged` is empty, so no provider's health is changed by it. On
    // page 1 it holds the providers that were read.
    health.recordIssues(stamp.seq, judged, answer, answer.issues)
    if (page === 1) onWarnings(providerIds?.[0], answer.warnings)
    events.emit('assigned-issues-page-changed', published)
    return published
  }

  return {
    listAllIssues: (request: IssueListRequest = {}): Promise<IssuePage> => {
      const { filter, page = 1, cursor, forceSync = false } = request
      const operation = 'issue list'
      if (filter) {
        return timing.timed('listAllIssues (filtered)', { page, providerId: filter.providerId }, async () => {
          const { readProviderIds: _, ...answer } = await cache.current(operation, () =>
            backend.listIssuesPage(request, () => {}),
          )
          return answer
        })
      }
      // Undefined becomes null in the array, so a plain first page has the key
      // `issue-page:[1,null,false]`. `forceSync` is part of it, so that a forced read doesn't
      // share the answer of an unforced one.
      const key = issuePagePrefix + JSON.stringify([page, cursor, forceSync])
      return timing.timed('listAllIssues (coalesced)', { page }, () =>
        cache.read({ key, operation, lifetime: lifetimes.none }, () => readOwn(request)),
      )
    },
    /** Reads and publishes the first page of a single provider. */
    listIssuesForProviders: (providerIds: [ProviderId]) =>
      cache.current('issue list', () => readOwn({ forceSync: true }, providerIds)),
  }
}
