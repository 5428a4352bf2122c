/** Reads pages of issues and of pull requests, which are put together from pages of several connections. */
import type { ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import { failureKindOf } from '#common/providers/coverage/read-failures.ts'
import { hasIssues, isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { IssuePage, PullRequestPage } from '#common/providers/read-answers.ts'
import type { IssueListRequest, ProviderFilter, PullRequestListRequest } from '#common/providers/read-requests.ts'
import type { ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import { createPacedPageReads } from '../cadence/paced-page-reads.ts'
import { asCarried, issueKind, joinRows, pullRequestKind } from '../records/row-kinds.ts'
import { createPatientSlotReads } from '../search/patient-slot-reads.ts'
import { listsOwnIssues } from '../search/repository-kinds.ts'
import { readSlotPages, slotOfTarget, type Slot, type SlotPosition } from '../search/slot-pages.ts'
import type { IssueCarryForward } from './carry-forward.ts'
import type { BackendCore } from './core.ts'
import { matchesFilter, readIssueSlot, readPullRequestSlot, repositoriesOfFilter } from './filtered-lists.ts'
import type { ConnectionTarget } from './read-targets.ts'
import { emptyRowPage, failedRowPage, joinAnswers, nameRows, staleRowPage, type RowPage } from './row-pages.ts'
import { elapsedMs } from './timing.ts'

export type ReadIssuePage = IssuePage & { readProviderIds: ProviderId[] }

/** How often a slow read of the first page reports the providers that have answered meanwhile. */
const progressIntervalMs = 2000

const createPacedReads = <Row>({ counter }: BackendCore) =>
  createPacedPageReads<RowPage<Row>>(counter, {
    throttled: ({ warnings }) => failureKindOf(warnings) === 'rate-limit',
    // The mere presence of the field counts, so a page with an empty list of failed providers
    // isn't keepable either.
    keepable: ({ failedProviderIds }) => !failedProviderIds,
    degraded: ({ fetchFailed }) => fetchFailed === true,
  })

/**
 * Without a filter every connection gets a slot with undefined repositories, which makes the slot
 * readers list across the account.
 */
const slotsOf = (targets: ConnectionTarget[], filter: ProviderFilter | undefined, kind: 'issue' | 'pr'): Slot[] =>
  targets
    .filter((target) => !filter || matchesFilter(target, filter))
    .map((target) => ({ ...slotOfTarget(target), repos: filter && repositoriesOfFilter(filter, kind) }))

/**
 * The paced and patient reads hold state between calls, so one instance has to serve all pages of
 * a list. Issues and pull requests are paced and reset apart from each other.
 */
export function createItemPages(core: BackendCore, carryForward: IssueCarryForward) {
  const pacedIssues = createPacedReads<ProviderIssueRow>(core)
  const pacedPullRequests = createPacedReads<ProviderPullRequestRow>(core)
  const patientIssues = createPatientSlotReads<ProviderIssueRow>()

  /**
   * The issues of the last successful read of a page. With `andLater`, also those of later pages, which can only be
   * reached through this one.
   */
  function recallIssues(keyOfPage: (page: number) => string, page: number, andLater: boolean): ProviderIssueRow[] {
    const rows = carryForward.recall(keyOfPage(page)) ?? []
    // Stops at the first page that has no rows or was never recorded. With 2 rows on page 1, 1 on
    // page 2 and an empty page 3, a recall from page 1 gives 3 rows.
    return andLater && rows.length > 0 ? [...rows, ...recallIssues(keyOfPage, page + 1, andLater)] : rows
  }

  /** Reads the next issues of one slot. When that fails, those of the last successful read are answered. */
  async function readIssues(
    manager: IntegrationService,
    slot: Slot,
    position: SlotPosition,
    request: IssueListRequest,
    isRetry: boolean,
  ) {
    const { target } = slot
    const { providerId, baseUrl } = target
    const { filter, includeAllAssignees = false, state, forceSync = false } = request
    // Names the list by everything that changes its rows. `forceSync` is left out, so a forced
    // read replaces the same record that an ordinary one would.
    const list = JSON.stringify([slot.slot, filter, includeAllAssignees, state])
    const keyOfPage = (number: number) => `${list}:${number}`
    // The generation is noted before the read starts. If the provider's rows are dropped while it
    // runs, `record` sees the older number and doesn't bring them back.
    const [startedIn, start] = [carryForward.generation(), performance.now()]
    const unread = (warning: ProviderWarning) => failedRowPage<ProviderIssueRow>(target, warning, position.page)
    // The gate lies inside the paced read, so it is passed only when the pacing calls for a real
    // read. A connection that is held back gives a failed page, which is then filled up below.
    const page = await pacedIssues.read({ slot: list, ...position }, providerId, forceSync, () =>
      core.gated('issue listing', target, () => readIssueSlot(manager, slot, position, request), unread),
    )
    core.timing.record(providerId, { feature: 'issue list', ms: elapsedMs(start), count: page.rows.length })
    if (page.fetchFailed) {
      // Later pages are recalled too only when the failed page says that nothing follows, since
      // the caller then has no way to ask for them. On a retry just the page itself is recalled.
      const kept = recallIssues(keyOfPage, position.page, !page.hasMore && !isRetry)
      // The page keeps its failure and warnings. The recalled rows come after those that were read
      // and are marked as carried.
      return { ...page, rows: joinRows(issueKind.keyOf, page.rows, kept.map(asCarried)) }
    }
    // The origin has to have the form that `clearInstallation` uses, or a read that began before
    // an installation was cleared would still be recorded.
    const record = (number: number, rows: ProviderIssueRow[]) =>
      carryForward.record(keyOfPage(number), rows, startedIn, providerId, baseUrl && new URL(baseUrl).origin)
    record(position.page, page.rows)
    // Ends the chain that `recallIssues` follows. When a list shrinks from three pages to two, the
    // old rows of page 3 would otherwise come back after a later failure.
    if (!page.hasMore) record(position.page + 1, [])
    return page
  }

  function logYield(answer: RowPage<ProviderIssueRow>, providerIds: ProviderId[]): void {
    const providers = providerIds.map((providerId) => {
      const warnings = answer.warnings.filter((warning) => warning.providerId === providerId)
      const rows = answer.rows.filter((row) => row.providerId === providerId)
      const marks = {
        degraded: answer.incompleteProviderIds?.includes(providerId),
        fetchFailed: answer.failedProviderIds?.includes(providerId),
        truncated: warnings.some(({ omission }) => omission),
        warnings: warnings.length,
        rejected: failureKindOf(warnings) === 'auth',
        rateLimited: failureKindOf(warnings) === 'rate-limit',
        replayed: rows.some(({ carried }) => carried),
      }
      // Only the marks that hold are logged: false, undefined and a warning count of 0 are left
      // out.
      return { providerId, count: rows.length, ...Object.fromEntries(Object.entries(marks).filter(([, mark]) => mark)) }
    })
    if (providers.length > 0) core.log.info('issue listing yield', { providers })
  }

  return {
    readIssues,
    resetIssuePages: pacedIssues.reset,
    resetPullRequestPages: pacedPullRequests.reset,

    /**
     * Lists issues. Without a filter, these are the person's open issues at every provider, or at those of
     * `providerIds`. The first page waits for slow hosts, and `onProgress` gets what the others have answered; further
     * pages leave slow hosts out.
     */
    listIssuesPage: async (
      request: IssueListRequest & { providerIds?: readonly ProviderId[] },
      onProgress: (answered: ReadIssuePage) => void,
    ): Promise<ReadIssuePage> => {
      // A filter limits the read to its own provider unless `providerIds` is given. With neither,
      // the list stays undefined and every provider that passes the check below is read.
      const { filter, page = 1, cursor, forceSync, providerIds = filter && [filter.providerId] } = request
      const start = performance.now()
      const reads = (id: ProviderId) =>
        (filter ? hasIssues(id) : listsOwnIssues(id)) && (providerIds?.includes(id) ?? true)
      const stale = { ...nameRows('issues', staleRowPage<ProviderIssueRow>(page)), readProviderIds: [] }
      return core.guarded<ReadIssuePage>(
        { reads, force: forceSync, stale },
        async ({ manager, targets, isCurrent }) => {
          const slots = slotsOf(targets, filter, 'issue')
          const asked = new Set<ProviderId>()
          // Once accounts or connections have changed, progress is held back, just as `guarded`
          // answers `stale` in place of the final result.
          const progress = trackProgress(slots, (answered) => isCurrent() && onProgress(answered))
          const timer = page === 1 ? setInterval(() => progress.report(), progressIntervalMs) : undefined
          // The first unfiltered page starts the patient reads afresh, and the pages after it go
          // through them. Filtered lists don't touch them, so opening one leaves the paging of the
          // unfiltered list alone.
          if (page === 1 && !filter) patientIssues.reset()
          const patiently = page > 1 && !filter ? patientIssues.forPage(isCurrent) : undefined
          const answer = await readSlotPages(
            slots,
            { page, cursor },
            issueKind.keyOf,
            async (slot, position, isRetry) => {
              // Noted when a slot is asked, not when it answers, so that `readProviderIds` also
              // names providers whose read failed and omits those that weren't asked for this
              // page.
              asked.add(slot.target.providerId)
              // Without a filter only `forceSync` is passed on. Any state or `includeAllAssignees`
              // in the request is ignored, so the list stays the person's own.
              const read = () => readIssues(manager, slot, position, filter ? request : { forceSync }, isRetry)
              const own = await (patiently ? patiently(slot, position, read) : read())
              // `progress.report` finds finished slots through this map, so a slot has to be
              // entered as soon as its answer is there.
              progress.answers.set(slot, own)
              return own
            },
          ).finally(() => clearInterval(timer))
          const { rows, dropped, hasMore } = answer
          core.report('issue list', start, answer, {
            providers: slots.length,
            count: rows.length,
            dropped,
            page,
            hasMore,
          })
          logYield(answer, [...asked])
          return { ...nameRows('issues', answer), readProviderIds: [...asked] }
        },
      )
    },

    listPullRequestsPage: async (
      request: PullRequestListRequest & { filter: ProviderFilter },
    ): Promise<PullRequestPage> => {
      const { filter, page = 1, cursor, forceSync = false, state, visibility } = request
      const start = performance.now()
      // Both must hold, so a filter that names a provider which isn't a git host reads no
      // connection.
      const reads = (id: ProviderId) => id === filter.providerId && isGitHostProvider(id)
      const stale = staleRowPage<ProviderPullRequestRow>(page)
      const answer = await core.guarded({ reads, force: forceSync, stale }, ({ manager, targets }) =>
        readSlotPages(slotsOf(targets, filter, 'pr'), { page, cursor }, pullRequestKind.keyOf, (slot, position) => {
          // Only prepared here. It runs inside the gate, which itself runs inside the paced read,
          // in the same order as for issues.
          const read = () => readPullRequestSlot(manager, slot, position, request)
          return pacedPullRequests.read(
            { slot: JSON.stringify([slot.slot, filter, state, visibility]), ...position },
            filter.providerId,
            forceSync,
            () =>
              core.gated('pull request listing', slot.target, read, (warning) =>
                failedRowPage(slot.target, warning, page),
              ),
          )
        }),
      )
      // Stands outside the guarded read, so a stale answer is reported as well, unlike in the
      // issue list.
      core.report('pr list (filtered)', start, answer, {
        providerId: filter.providerId,
        count: answer.rows.length,
        page,
        hasMore: answer.hasMore,
      })
      return nameRows('pullRequests', answer)
    },
  }
}

/** Reports the providers that have answered for all of their connections, each once. */
function trackProgress(slots: readonly Slot[], onProgress: (answered: ReadIssuePage) => void) {
  const answers = new Map<Slot, RowPage<ProviderIssueRow>>()
  const waiting = Map.groupBy(slots, ({ target }) => target.providerId)
  return {
    answers,
    report(): void {
      // A provider with two connections stays in `waiting` until both have answered, so a report
      // doesn't show half of its issues as if they were all.
      const answered = [...waiting].filter(([, own]) => own.every((slot) => answers.has(slot)))
      if (answered.length === 0) return
      // Removed before the callback, so the next tick doesn't report the provider again. A report
      // therefore holds only what is new since the last one.
      for (const [providerId] of answered) waiting.delete(providerId)
      const pages = answered.flatMap(([, own]) => own.map((slot) => answers.get(slot)!))
      const rows = joinRows(issueKind.keyOf, ...pages.map((own) => own.rows))
      // The order matters: the joined answers overwrite the fields of the empty page, and the
      // joined rows come last.
      const page = { ...emptyRowPage<ProviderIssueRow>(), ...joinAnswers(pages), rows }
      onProgress({ ...nameRows('issues', page), readProviderIds: answered.map(([providerId]) => providerId) })
    },
  }
}

export type ItemPages = ReturnType<typeof createItemPages>
