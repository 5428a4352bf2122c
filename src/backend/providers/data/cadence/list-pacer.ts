/*
 * Spreads the reads of paced providers over several sweeps and fills the gaps from the former
 * list. A sweep calls `beginOpenRead`, asks `isDue` for each provider, passes its result to
 * `complete` and ends with `finish`. Sweeps may overlap, so generations and order numbers decide
 * whose result may set the pacing.
 */
import { mergeReadCoverage, namedProvidersOf, restrictReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { PullRequestSnapshot } from '../backend/pull-request-snapshot.ts'
import { withCoverage } from '../records/list-coverage.ts'
import { asCarried } from '../records/row-kinds.ts'
import { warningClassOf } from '../records/warnings.ts'
import { isDueAt, isPaced, type PacedRead } from './pacing.ts'

/** Completes a list with what the former one held of providers that weren't read because of pacing. */
export function completeWithDeferredProviders(
  result: PullRequestSnapshot,
  previous: PullRequestSnapshot,
): PullRequestSnapshot {
  const deferred = new Set(result.deferredProviderIds)
  if (deferred.size === 0) return result
  const ofDeferred = <Item extends { providerId: ProviderId }>(items: readonly Item[]) =>
    items.filter(({ providerId }) => deferred.has(providerId))
  // Only the deferred providers' part of the former coverage is taken over, since the others have
  // a new one.
  const coverage = restrictReadCoverage(previous, deferred)
  // A deferred provider counts as answered unless its former coverage names it, so an earlier gap
  // stays visible.
  const named = namedProvidersOf(coverage)
  // Former fresh rows are marked as carried now; those that were carried already are taken as they
  // are.
  return {
    ...withCoverage(result, mergeReadCoverage([result, coverage])),
    carriedPullRequests: [
      ...result.carriedPullRequests,
      ...ofDeferred(previous.pullRequests).map(asCarried),
      ...ofDeferred(previous.carriedPullRequests),
    ],
    warnings: [...result.warnings, ...ofDeferred(previous.warnings)],
    answeredProviderIds: [...result.answeredProviderIds, ...[...deferred].filter((id) => !named.includes(id))],
  }
}

/** Decides which of the paced providers are read by the next sweep of open pull requests. */
export function createPullRequestListPacer() {
  // `order` is the sweep that last set `last`, and `expiredIn` the generation in which the
  // provider was last expired.
  const providers = new Map<ProviderId, { last?: PacedRead; expiredIn: number; order: number }>()
  let [generation, floor, lastOrder] = [0, 0, 0]
  // While a forced sweep runs, any other sweep that begins reads all providers too.
  const forcedReads = new Set<number>()
  const stateOf = (id: ProviderId) => providers.getOrInsertComputed(id, () => ({ expiredIn: 0, order: 0 }))

  return {
    beginOpenRead(previous: PullRequestSnapshot | undefined, forced: boolean) {
      const [startedAt, begunIn, order] = [Date.now(), generation, ++lastOrder]
      if (forced) forcedReads.add(order)
      // Without a former list, a deferred provider would have no rows to carry, so everything is
      // read.
      const readsAll = forcedReads.size > 0 || !previous
      return {
        isDue: (id: ProviderId) => readsAll || !isPaced(id) || isDueAt(id, stateOf(id).last, startedAt),
        complete(result: PullRequestSnapshot): PullRequestSnapshot {
          const { askedProviderIds = [], failedProviderIds = [], requestCounts = {} } = result
          for (const id of new Set([...askedProviderIds, ...failedProviderIds].filter(isPaced))) {
            const state = stateOf(id)
            // Skips a sweep that began before a reset or an expiry, or that a later one has
            // overtaken. A sweep begun in generation 2 is ignored after an expiry in generation 3,
            // while one begun in 3 counts. If sweep 6 completes before sweep 5, the pacing of 6
            // stays.
            if (begunIn < floor || state.expiredIn > begunIn || state.order > order) continue
            // A throttled provider waits out its interval as well.
            const isGood = warningClassOf(result.warnings, id) === 'rateLimit' || !failedProviderIds.includes(id)
            state.order = order
            // The interval runs from the start of the sweep. After a failure other than a rate
            // limit, `last` is cleared, so no earlier read counts any more.
            state.last =
              isGood && askedProviderIds.includes(id)
                ? { readAt: startedAt, requests: requestCounts[id] ?? 0 }
                : undefined
          }
          return previous ? completeWithDeferredProviders(result, previous) : result
        },
        // Must be called after a failed sweep too, or a forced one would make all later sweeps
        // read everything.
        finish: (): void => void forcedReads.delete(order),
      }
    },
    expire: (providerIds: readonly ProviderId[]): void => {
      // Raised before it is stored, so that sweeps already running have a lower generation and
      // can't undo the expiry.
      generation++
      for (const id of providerIds.filter(isPaced))
        Object.assign(stateOf(id), { last: undefined, expiredIn: generation })
    },
    resetPacing(): void {
      // Clearing the map loses each `expiredIn`, so the floor turns away running sweeps instead.
      // `lastOrder` keeps counting, so a late `finish` can't remove the entry of a newer sweep.
      floor = ++generation
      providers.clear()
      forcedReads.clear()
    },
  }
}
