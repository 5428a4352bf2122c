/*
 * Reads the pull request lists of one or more git hosts concurrently and merges them into a single
 * answer. The options are first resolved to targets; each target is then read page by page into a
 * slice with its own items, report and outcome. Targets that had nothing to read and nothing to
 * report are left out of the merge. The merged answer names the providers and targets that failed
 * or stayed incomplete, so that a gap can be told from an empty list.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import {
  integrationIds,
  isSelfHostedIntegration,
  isTrackerIntegration,
  type IntegrationId,
} from '#common/providers/integration-ids.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { openPullRequestList, type PullRequestListRequest } from './pull-request-lists.ts'
import { openGitHostRead, type ReadContext } from './read-context.ts'
import { mergeWarnings, type ReadAnswer, type ReadReport } from './read-report.ts'
import type { ReadOrigin } from './read-warnings.ts'
import { addViewers } from './viewers.ts'

export interface SweepTarget extends ReadOrigin, Pick<PullRequestListRequest, 'repos' | 'filters'> {}

export interface SweepTargetReport extends ReadOrigin {
  /**
   * The rows left after duplicates were dropped.
   */
  count: number
  durationMs: number
  /**
   * How long the target waited for a free place among the concurrent reads, from the start of the
   * sweep. `durationMs` doesn't include it.
   */
  queueWaitMs: number
  /**
   * Without a first page a target has 'failed' if its report holds a warning, and is 'skipped' if
   * not. With one it is 'incomplete' after a failed fetch or a truncation, otherwise 'ok'.
   */
  outcome: 'ok' | 'incomplete' | 'failed' | 'skipped'
  truncated: boolean
}

export interface SweepOptions extends PullRequestListRequest {
  targets?: readonly SweepTarget[]
  providerIds?: readonly IntegrationId[]
  /** The connection to read; only for a sweep of a single provider. */
  connectionId?: string
  /**
   * Holds for each target by itself, not for the sweep. The default of 100 pages of 100 rows comes
   * to about 10,000 rows for one target.
   */
  maxPages?: number
  forceSync?: boolean
  /**
   * Called for skipped targets too, although these don't appear in the answer. An error it throws
   * is logged and doesn't stop the sweep.
   */
  onTargetSettled?(report: SweepTargetReport): void
}

export interface SweepAnswer extends ReadAnswer<PullRequest> {
  page: { currentPage: 1; itemsPerPage: number; allPages: boolean; truncated: boolean }
  hasMore: false
  /** The providers of which every target has failed. */
  failedProviderIds: IntegrationId[]
  /**
   * Providers with a gap that have not failed altogether: with one target failed and another ok, a
   * provider is listed here and not among the failed ones.
   */
  incompleteProviderIds: IntegrationId[]
  failedTargets: ReadOrigin[]
  incompleteTargets: ReadOrigin[]
}

interface Slice {
  items: PullRequest[]
  report: ReadReport
  outcome: SweepTargetReport['outcome']
}

const defaultPageBudget = 100
const sweepPageSize = 100

/**
 * Reads every pull request that concerns the person, on all hosts at once. A host that fails doesn't affect the others.
 */
export async function sweepPullRequests(context: ReadContext, options: SweepOptions = {}): Promise<SweepAnswer> {
  const targets = resolveTargets(options)
  // True when the caller named targets or providers, even with an empty list; false when the sweep
  // chose the providers itself.
  const isAttributed = (options.targets ?? options.providerIds) !== undefined
  const sweepStart = performance.now()
  const slices = await mapWithConcurrency(targets, providerConcurrency, async (target) => {
    // Taken inside the callback, so the difference from `sweepStart` is the time spent in the
    // queue.
    const start = performance.now()
    const slice = await readTarget(context, target, options, isAttributed)
    const { items, report, outcome } = slice
    const timing = { durationMs: performance.now() - start, queueWaitMs: start - sweepStart }
    try {
      options.onTargetSettled?.({
        ...report.origin,
        ...timing,
        count: items.length,
        outcome,
        truncated: report.truncated,
      })
    } catch (error) {
      Logger.error(error, 'An observer of the pull request sweep failed')
    }
    return slice
  })
  return mergeSlices(slices.filter(({ outcome }) => outcome !== 'skipped'))
}

/**
 * `states` comes after the spread, so it wins over a value that slips past the type.
 */
export const sweepClosedPullRequests = (context: ReadContext, options: Omit<SweepOptions, 'states'> = {}) =>
  sweepPullRequests(context, { ...options, states: ['closed', 'merged'] })

function resolveTargets({ targets, providerIds, connectionId }: SweepOptions): readonly SweepTarget[] {
  if (!targets) {
    const ids = [...new Set(providerIds ?? integrationIds.filter((id) => !isTrackerIntegration(id)))]
    // A connection belongs to one provider, so its id is passed on only when a single provider is
    // left after duplicates are removed.
    return ids.map((providerId) => ({ providerId, connectionId: ids.length === 1 ? connectionId : undefined }))
  }
  if (providerIds || connectionId !== undefined) {
    throw new TypeError("Pull request sweep 'targets' cannot be combined with 'providerIds' or 'connectionId'")
  }
  for (const [providerId, group] of Map.groupBy(targets, (target) => target.providerId)) {
    const names = group.map(({ connectionId, domain }) => {
      // A domain tells targets apart only on a self-hosted integration. Two targets of another
      // provider that differ just in their domain get the same name and count as duplicates.
      const host = isSelfHostedIntegration(providerId) && domain && normalizeDomain(domain)
      return [connectionId && `connection '${connectionId}'`, host && `domain '${host}'`].filter(Boolean).join(', ')
    })
    // Finds the second occurrence: in a, b, a the last has index 2 while `indexOf` gives 0. The
    // test below is against undefined because an unnamed target has the empty name, which is
    // falsy.
    const repeated = names.find((name, index) => names.indexOf(name) !== index)
    if (repeated !== undefined) {
      throw new TypeError(
        `Pull request sweep targets must be unique; duplicate '${providerId}' target (${repeated || 'the primary connection'})`,
      )
    }
    // An unnamed target reads the primary connection, which may be the very one that another
    // target names. Its rows would then be read twice.
    if (names.length > 1 && names.includes('')) {
      throw new TypeError(
        `Pull request sweep targets for '${providerId}' must each name a connectionId or domain when there is more than one (a domain only on a self-managed host); an unnamed target reads the primary connection`,
      )
    }
  }
  return targets
}

async function readTarget(
  context: ReadContext,
  target: SweepTarget,
  options: SweepOptions,
  isAttributed: boolean,
): Promise<Slice> {
  const { forceSync, maxPages = defaultPageBudget } = options
  const { integration, report } = await openGitHostRead(
    context,
    { ...target, forceSync },
    'pull request sweeps',
    isAttributed,
  )
  // A target's own repositories and filters replace the shared ones and are not merged with them.
  // An empty list counts as given.
  const request = { ...options, repos: target.repos ?? options.repos, filters: target.filters ?? options.filters }
  const readPage = integration && openPullRequestList(integration, report, request, sweepPageSize)
  // Read ahead of the rest, so that a target without even a first page can be told from one whose
  // later pages fail.
  const first = await readPage?.(undefined)
  if (!integration || !readPage || !first)
    return { items: [], report, outcome: report.warnings.length > 0 ? 'failed' : 'skipped' }

  // The first page is handed over as already read; a request is made only from the second page on.
  const read = await drainPages(
    (cursor) => (cursor === undefined ? Promise.resolve(first) : readPage(cursor)),
    maxPages,
  )
  report.addMetadata(read.metadata)
  // Paging that is left over means that the page budget ended the read. Without it, the list
  // itself stopped short.
  if (read.truncated) report.truncate('Pull request', read.paging ? 'page-budget' : 'exhausted')
  // A row moves to another page when it is updated during the read, and lists by filter overlap.
  const items = [...new Map(read.values.map((row) => [row.url || row, row])).values()]
  // Comes after duplicates are dropped, so that the rows which are kept are the ones that get
  // viewers.
  await addViewers(integration, target.connectionId, items)
  return { items, report, outcome: report.fetchFailed || report.truncated ? 'incomplete' : 'ok' }
}

function mergeSlices(slices: Slice[]): SweepAnswer {
  const items = slices.flatMap((slice) => slice.items)
  const reports = slices.map(({ report }) => report)
  const targetsWith = (wanted: Slice['outcome']) =>
    slices.filter(({ outcome }) => outcome === wanted).map(({ report }) => report.origin)
  const failedProviderIds: IntegrationId[] = []
  const incompleteProviderIds: IntegrationId[] = []
  for (const [providerId, group] of Map.groupBy(slices, ({ report }) => report.origin.providerId)) {
    if (group.every(({ outcome }) => outcome === 'failed')) failedProviderIds.push(providerId)
    else if (group.some(({ outcome }) => outcome !== 'ok')) incompleteProviderIds.push(providerId)
  }
  const truncated = reports.some((report) => report.truncated)
  // A failed slice counts even if its report has no failed fetch, since a warning without a first
  // page is enough for that outcome.
  const fetchFailed = slices.some(({ report, outcome }) => report.fetchFailed || outcome === 'failed')
  return {
    items,
    warnings: mergeWarnings(reports),
    page: { currentPage: 1, itemsPerPage: items.length, allPages: !truncated && !fetchFailed, truncated },
    hasMore: false,
    ...(fetchFailed && { fetchFailed }),
    failedProviderIds,
    incompleteProviderIds,
    failedTargets: targetsWith('failed'),
    incompleteTargets: targetsWith('incomplete'),
  }
}
