/*
 * Reads the person's pull requests from all connected git hosts and joins them into one snapshot.
 * Each target is swept through its gate, and the answers are kept in the order of the targets
 * asked, because counts and coverage are matched by index. For providers with cadence filters,
 * repositories are also read one by one: either within a forced sweep, or in the background after
 * it, in which case new rows go to `onTrackedPullRequests` and the outcome is added to the next
 * background sweep. The cadence and the map of last outcomes outlive a sweep and must be reset
 * together.
 */
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ListAnswer } from '#common/providers/read-answers.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { PullRequestFilter } from '#common/providers/search-criteria.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { SweepTargetReport } from '#backend/providers/integrations/reads/sweep.ts'
import { createRepositoryReadCadence, type RepositoryRead } from '../cadence/repository-cadence.ts'
import { settleListCoverage } from '../records/list-coverage.ts'
import { toPullRequestRows } from '../records/pull-request-rows.ts'
import { asCarried, joinRows, pullRequestKind } from '../records/row-kinds.ts'
import { appendReadGapWarnings, toProviderWarnings } from '../records/warnings.ts'
import { readPullRequestChunk } from '../search/repository-kinds.ts'
import { readEach, type BackendCore } from './core.ts'
import { emptySnapshot, withRows, type PullRequestSnapshot } from './pull-request-snapshot.ts'
import { coverageOfTarget, scopeOf, targetKey, type ConnectionTarget } from './read-targets.ts'
import { toRepositoryInput, type TrackedRepository } from './repo-connections.ts'
import { joinAnswers, staleList } from './row-pages.ts'

/** Pull requests that a read of the repositories has found after the sweep had answered. */
export interface TrackedUpdate {
  /**
   * False if nothing was removed and all rows are carried ones; the update is sent even then.
   */
  changed: boolean
  /**
   * Filled only after a read with outcome 'ok'. After any other, an absent pull request may simply
   * not have been read.
   */
  removedUrls: string[]
  pullRequests: ProviderPullRequestRow[]
}

export interface SweepNeighbours {
  /** Lists the repositories in which reviews must be looked for one by one. */
  listReviewRepos: (target: ConnectionTarget) => Promise<TrackedRepository[]>
  onTrackedPullRequests: (update: TrackedUpdate) => void
}

/**
 * What one sweep reads. `providerIds` decides which providers take part at all, while `admits`
 * holds some of them back, which the snapshot then lists as deferred. `maxPages` makes a shortened
 * list the caller's own choice. With `repoReads` 'forced' the sweep waits for the repositories,
 * with 'background' it uses the rows kept so far, and without it they aren't read.
 */
interface SweepRequest {
  feature: string
  force: boolean
  providerIds?: readonly ProviderId[]
  admits?: (providerId: ProviderId) => boolean
  isClosed?: boolean
  maxPages?: number
  repoReads?: 'forced' | 'background'
  /** Called with what the others have answered, while a slow host delays the sweep. */
  onProgress?: (soFar: PullRequestSnapshot) => void
}

/**
 * The answer of one target. `requests` is added only after the gate, when the counter has
 * finished.
 */
type TargetSweep = ListAnswer & {
  rows: ProviderPullRequestRow[]
  truncated?: boolean
  selfBounded?: boolean
  requests?: number
}

/** Filters that are read by repository. Bitbucket can list requested reviews only for one repository at a time. */
const cadenceFilters: Partial<Record<ProviderId, PullRequestFilter[]>> = { bitbucket: ['review-requested'] }

/** How many pages of closed pull requests are read. The newest are enough to show what became of the open ones. */
const closedPageBound = 2

/** How often a slow sweep reports what it has so far, if hosts have answered meanwhile. */
const progressIntervalMs = 2000

const idsOf = (targets: readonly ConnectionTarget[]) => [...new Set(targets.map(({ providerId }) => providerId))]

/** Makes a snapshot. `answers` are those of the targets in `asked`; the others were held back by pacing. */
function toSnapshot(
  targets: ConnectionTarget[],
  asked: readonly ConnectionTarget[],
  answers: readonly TargetSweep[],
  isPaced = true,
): PullRequestSnapshot {
  // `groupBy` leaves out a group that has no rows, hence the empty defaults.
  const { fresh = [], carried = [] } = Object.groupBy(
    answers.flatMap(({ rows }) => rows),
    (row) => (row.carried ? 'carried' : 'fresh'),
  )
  const requestCounts: PullRequestSnapshot['requestCounts'] = {}
  // `answers` and `asked` must have the same order, since the provider is found by index. Two
  // connections of one provider with 12 and 30 requests give 30, not 42.
  for (const [index, { requests = 0 }] of answers.entries()) {
    const { providerId } = asked[index]!
    // Each connection has an allowance of its own.
    requestCounts[providerId] = Math.max(requestCounts[providerId] ?? 0, requests)
  }
  // A provider counts as answered as soon as one of its connections did, so it can be there
  // although another connection failed. The pacing fields are left out entirely for an unpaced
  // sweep, which has held nothing back.
  const snapshot = {
    ...emptySnapshot,
    ...joinAnswers(answers),
    page: { ...emptySnapshot.page, ...(answers.some((own) => own.truncated) && { truncated: true }) },
    hasMore: answers.some((own) => own.selfBounded),
    targets,
    answeredProviderIds: idsOf(asked.filter((_, index) => !answers[index]?.failedProviderIds)),
    ...(isPaced && {
      askedProviderIds: idsOf(asked),
      requestCounts,
      deferredProviderIds: idsOf(targets.filter((target) => !asked.includes(target))),
    }),
  }
  // Drops carried rows whose URL is among the fresh ones, and sets the item count to what remains.
  return withRows(snapshot, fresh, carried)
}

export function createPullRequestSweeps(
  core: BackendCore,
  { listReviewRepos, onTrackedPullRequests }: SweepNeighbours,
) {
  const cadence = createRepositoryReadCadence<PullRequest>({ kind: 'pr', lane: 'reviews', log: core.log })
  /**
   * The outcome of each target's last read of its repositories. That read runs in the background, so the next sweep
   * reports it.
   */
  let lastRepositoryReads = new Map<string, Pick<RepositoryRead<PullRequest>, 'warnings' | 'outcome'>>()

  // Sweeps one target for open or closed pull requests and turns the result into rows with
  // coverage. Reviews are requested only for open ones.
  async function sweepTarget(
    manager: IntegrationService,
    target: ConnectionTarget,
    { feature, isClosed, maxPages }: SweepRequest,
  ): Promise<TargetSweep> {
    const { providerId } = target
    const onTargetSettled = ({ queueWaitMs, durationMs: inFlightMs, outcome, count }: SweepTargetReport) =>
      core.timing.record(providerId, { feature, queueWaitMs, inFlightMs, outcome, count })
    const options = { targets: [scopeOf(target)], includeReviews: !isClosed, maxPages, onTargetSettled }
    const read = await (isClosed ? manager.sweepClosedPullRequests(options) : manager.sweepPullRequests(options))
    // Items that can't become rows are counted in `dropped`. One is enough to add a warning and to
    // force a failure below, so that the list doesn't pass for complete.
    const { rows, dropped } = toPullRequestRows(read.items, providerId)
    const warnings = appendReadGapWarnings(toProviderWarnings(read.warnings), providerId, {
      readFailed: false,
      unexpectedGap: false,
      hasDroppedItems: dropped > 0,
    })
    // With a page bound, a list that ends at the bound is treated as cut by the request itself and
    // not as a gap of the host.
    const settled = settleListCoverage(read, warnings, {
      selfBounded: maxPages !== undefined,
      askedProviderIds: [providerId],
      forceFailure: dropped > 0,
    })
    // The order matters: failed providers are checked first, and a mere fetch failure means that
    // part of the list is there.
    const outcome = settled.failedProviderIds ? 'failed' : settled.fetchFailed ? 'incomplete' : 'ok'
    return {
      rows,
      warnings: settled.warnings,
      truncated: read.page.truncated,
      selfBounded: settled.selfBoundedTruncation,
      ...coverageOfTarget(target, outcome),
    }
  }

  // Reads the target's repositories as the cadence allows, and notes the outcome for the next
  // sweep. The requests run in the quota scope of the target, whose deferral also tells the
  // cadence when it must wait.
  async function readRepositories(manager: IntegrationService, target: ConnectionTarget, force: boolean) {
    // A reset puts a new map in place. A read begun before it still writes to the old one, so its
    // outcome can't show up in sweeps after the reset.
    const begunWith = lastRepositoryReads
    const read = await core.quota.withScope(targetKey(target), () =>
      cadence.read(target, {
        force,
        listRepos: () => listReviewRepos(target),
        readRepository: (repository) =>
          readPullRequestChunk(manager, target, [toRepositoryInput(repository)], cadenceFilters[target.providerId]),
        mustWait: () => core.quota.deferral(targetKey(target), force) !== undefined,
      }),
    )
    // Without one whole read to fall back on, a bad outcome is noted as 'failed'. Otherwise it is
    // noted as it came. The caller gets the read with its own outcome in both cases.
    const hasReadNone = read.outcome !== 'ok' && !cadence.hasWholeRead(target)
    begunWith.set(targetKey(target), { warnings: read.warnings, outcome: hasReadNone ? 'failed' : read.outcome })
    return read
  }

  /**
   * Adds that outcome to a sweep. A single repository that can't be read causes only a warning, because a gap in the
   * coverage would keep all closed pull requests as carried rows.
   */
  function withLastRepositoryRead(target: ConnectionTarget, swept: TargetSweep): TargetSweep {
    const last = lastRepositoryReads.get(targetKey(target))
    // A sweep that has failed already stays as it is, since the repositories can't make its
    // coverage any worse.
    if (!last || last.outcome === 'ok' || swept.failedProviderIds) return swept
    // A noted 'failed' makes the coverage incomplete. An 'incomplete' one adds its warnings but
    // counts as 'ok' for the coverage.
    const gap = {
      warnings: last.warnings,
      ...coverageOfTarget(target, last.outcome === 'failed' ? 'incomplete' : 'ok'),
    }
    return { ...swept, ...joinAnswers([swept, gap]) }
  }

  const rowsOfRepositories = ({ providerId }: ConnectionTarget, items: PullRequest[], carried: PullRequest[]) => [
    ...toPullRequestRows(items, providerId).rows,
    ...toPullRequestRows(carried, providerId).rows.map(asCarried),
  ]

  // Adds the rows found by repository to those of the sweep. When forced it reads them now;
  // otherwise it makes no request and takes the rows the cadence has kept, marked as carried.
  async function withRepositories(
    manager: IntegrationService,
    target: ConnectionTarget,
    swept: TargetSweep,
    force: boolean,
  ): Promise<TargetSweep> {
    const read = force
      ? await readRepositories(manager, target, true)
      : { items: [], carried: cadence.kept(target), warnings: [], outcome: 'ok' }
    // Stricter than for a background read: here any outcome other than 'ok' leaves the coverage
    // incomplete, because the caller has waited for this very read.
    const gap = { warnings: read.warnings, ...coverageOfTarget(target, read.outcome === 'ok' ? 'ok' : 'incomplete') }
    const rows = joinRows(pullRequestKind.keyOf, swept.rows, rowsOfRepositories(target, read.items, read.carried))
    return { ...swept, ...joinAnswers([swept, gap]), rows }
  }

  // Reads the repositories after the sweep has answered, and reports only what differs from it.
  async function trackRepositories(
    manager: IntegrationService,
    target: ConnectionTarget,
    swept: TargetSweep,
    isCurrent: () => boolean,
  ) {
    const sweptUrls = new Set(swept.rows.filter(({ carried }) => !carried).map(({ pullRequest }) => pullRequest.url))
    // Must be taken before the read, as it is the state against which removals are found.
    const before = cadence.kept(target)
    if (!isCurrent()) return
    const { items, carried, outcome } = await readRepositories(manager, target, false)
    // The account or a connection may have changed during the read. Its rows would then belong to
    // the former one and are dropped.
    if (!isCurrent()) return
    const pullRequests = rowsOfRepositories(target, items, carried).filter(
      ({ pullRequest }) => !sweptUrls.has(pullRequest.url),
    )
    const urls = new Set(pullRequests.map(({ pullRequest }) => pullRequest.url))
    // If A, B and C were kept, the read gives B and the sweep had C, only A is removed. Carried
    // rows are in `urls` too, so a pull request that is merely carried on isn't reported as gone.
    const removedUrls =
      outcome === 'ok' ? before.map(({ url }) => url).filter((url) => !urls.has(url) && !sweptUrls.has(url)) : []
    onTrackedPullRequests({
      changed: removedUrls.length > 0 || pullRequests.some((row) => !row.carried),
      removedUrls,
      pullRequests,
    })
  }

  // Runs one sweep under the core's guard: asks the admitted targets, reports progress meanwhile,
  // and builds the snapshot from their answers. Background reads are started only after all
  // targets have settled.
  function sweep(request: SweepRequest): Promise<PullRequestSnapshot> {
    const { feature, force, providerIds, admits, repoReads, onProgress } = request
    const start = performance.now()
    const reads = (id: ProviderId) => isGitHostProvider(id) && (providerIds?.includes(id) ?? true)
    return core.guarded(
      { reads, force, stale: { ...emptySnapshot, ...staleList } },
      async ({ manager, targets, isCurrent }) => {
        const asked = targets.filter(({ providerId }) => admits?.(providerId) ?? true)
        // Reads are collected here and not started at once, so they don't run alongside the sweep.
        const background: (() => Promise<void>)[] = []
        const answered = new Map<ConnectionTarget, TargetSweep>()
        let reported = 0
        const reportProgress = () => {
          // Skips a report that would say nothing new. With 3 targets asked and 1 answered, the
          // first tick reports and the next one doesn't, unless another answer has come. Once all
          // 3 are in, the final snapshot takes over.
          if (answered.size === reported || answered.size === asked.length || !isCurrent()) return
          reported = answered.size
          // A target still awaited counts as failed, so its missing rows aren't taken for closed
          // pull requests.
          const unread = (target: ConnectionTarget) => ({
            rows: [],
            warnings: [],
            ...coverageOfTarget(target, 'failed'),
          })
          onProgress?.(
            toSnapshot(
              targets,
              asked,
              asked.map((target) => answered.get(target) ?? unread(target)),
            ),
          )
        }
        // Without `onProgress` there is no timer, and clearing undefined does nothing. The
        // `finally` stops it after a failure as well.
        const timer = onProgress && setInterval(reportProgress, progressIntervalMs)
        const gatedAnswers = await readEach(asked, async (target) => {
          const { answer, requests } = await core.counter.count(() =>
            core.gated<TargetSweep>(
              'pull request listing',
              target,
              async () => {
                const swept = await sweepTarget(manager, target, request)
                // The plain sweep is the answer if no repository reads were requested, the
                // provider has no cadence filters, the sweep failed, or the connection is no
                // longer current.
                if (!repoReads || !cadenceFilters[target.providerId] || swept.failedProviderIds || !isCurrent())
                  return swept
                // Queues the read, and the sweep still goes on below to add the rows kept from
                // earlier ones.
                if (repoReads === 'background')
                  background.push(() => trackRepositories(manager, target, swept, isCurrent))
                return withRepositories(manager, target, swept, repoReads === 'forced')
              },
              (warning) => ({ rows: [], warnings: [warning], ...coverageOfTarget(target, 'failed') }),
            ),
          )
          const own = { ...answer, requests }
          answered.set(target, own)
          return own
        }).finally(() => clearInterval(timer))
        // Past the gate, which would take an old warning for a new refusal.
        const answers = gatedAnswers.map((own, index) =>
          repoReads === 'background' ? withLastRepositoryRead(asked[index]!, own) : own,
        )
        // Only once the snapshot is accepted is there something to merge their rows into.
        for (const track of background)
          setImmediate(() => void track().catch((err: unknown) => core.log.warn('repo pr cadence failed', { err })))

        // Only a sweep with `admits` is paced, so only then does the snapshot say who was asked
        // and who was deferred.
        const snapshot = toSnapshot(targets, asked, answers, admits !== undefined)
        const { hasMore } = snapshot
        const { truncated } = snapshot.page
        const fields = {
          providers: asked.length,
          count: snapshot.pullRequests.length,
          ...(truncated && { truncated }),
          ...(hasMore && { selfBoundedPages: true }),
          hasMore,
        }
        core.report(feature, start, snapshot, fields)
        return snapshot
      },
    )
  }

  return {
    resetCadence: (): void => {
      cadence.reset()
      lastRepositoryReads = new Map()
    },
    // The open pull requests of all git hosts. `force` also decides whether the repositories are
    // read within the sweep or after it.
    sweepPullRequests: (
      force: boolean,
      admits: (providerId: ProviderId) => boolean,
      onProgress: (soFar: PullRequestSnapshot) => void,
    ) => sweep({ feature: 'pr list', force, admits, onProgress, repoReads: force ? 'forced' : 'background' }),
    // Has neither pacing nor repository reads, and is bounded to the newest pages.
    sweepClosedPullRequests: (force: boolean) =>
      sweep({ feature: 'closed pr list', force, isClosed: true, maxPages: closedPageBound }),
    /** Lists the pull requests of some providers, up to page `page`. */
    async listPullRequestsForProviders(options: {
      providerIds: readonly ProviderId[]
      page: number
      forceSync: boolean
      forceRepoReads: boolean
    }) {
      // The two force flags are separate: the hosts can be asked anew while the repositories are
      // still left to the background.
      const { providerIds, page, forceSync: force, forceRepoReads } = options
      const answer = await sweep({
        feature: 'pr list (targeted)',
        force,
        providerIds,
        maxPages: page,
        repoReads: forceRepoReads ? 'forced' : 'background',
      })
      // The snapshot itself says page 1. For page 3 the rows of pages 1 to 3 come in one answer,
      // and `currentPage` is set to 3.
      return { ...answer, page: { ...answer.page, currentPage: page } }
    },
  }
}
