/** Runs filtered searches and counts of one provider over all of its connections. */
import { isGitHostProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { CountAnswer, IssueSearchPage, PullRequestSearchPage, ScopeCount } from '#common/providers/read-answers.ts'
import type {
  CountRequest,
  CountScope,
  IssueCriteria,
  PullRequestCriteria,
  SearchOptions,
  SearchScope,
} from '#common/providers/read-requests.ts'
import type { ProviderRow } from '#common/providers/rows.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { PageAnswer } from '#backend/providers/integrations/reads/paging.ts'
import type { ReadAnswer } from '#backend/providers/integrations/reads/read-report.ts'
import { findViewer, readEach, type BackendCore } from '../backend/core.ts'
import { coverageOfTarget, scopeOf, targetKey } from '../backend/read-targets.ts'
import {
  emptyRowPage,
  failedRowPage,
  joinAnswers,
  nameRows,
  staleList,
  staleRowPage,
  toRowPage,
  type RowPage,
} from '../backend/row-pages.ts'
import { issueKind, pullRequestKind, type RowKind } from '../records/row-kinds.ts'
import { toProviderWarnings } from '../records/warnings.ts'
import * as criteria from './criteria.ts'
import { withProjectNames } from './project-keys.ts'
import { routeScope, sumCounts } from './routes.ts'
import { readSlotPages } from './slot-pages.ts'

type Query<Criteria> = { repos?: RepositoryInput[]; org?: string; criteria?: Criteria }
type Connection = ReturnType<typeof scopeOf>
type Paging = { page: number; cursor?: string; itemsPerPage?: number; signal?: AbortSignal }

/**
 * Adds to the row conversion what differs between issues and pull requests when searching and
 * counting. The two refuse members give a reason as text, or undefined when the request may go
 * ahead.
 */
interface SearchKind<Criteria, Model, Row> extends RowKind<Model, Row> {
  noun: string
  refuseSearch(providerId: ProviderId, scope: SearchScope<Criteria>): string | undefined
  refuseCount(providerId: ProviderId, scopes: readonly CountScope<Criteria>[]): string | undefined
  search(manager: IntegrationService, query: Connection & Paging & Query<Criteria>): Promise<PageAnswer<Model>>
  count(
    manager: IntegrationService,
    connection: Connection,
    scopes: (Query<Criteria> & { key: string })[],
  ): Promise<ReadAnswer<ScopeCount>>
}

/**
 * Joins the row members with the search members. The `Omit` keeps a kind from redefining a row
 * member by accident.
 */
const kindOf = <Criteria, Model, Row>(
  rows: RowKind<Model, Row>,
  kind: Omit<SearchKind<Criteria, Model, Row>, keyof RowKind<Model, Row>>,
) => ({ ...rows, ...kind })

/**
 * Comes first in both pull request checks, so its reason wins over any that the criteria would
 * give.
 */
const needsGitHost = (providerId: ProviderId) =>
  isGitHostProvider(providerId) ? undefined : 'this provider has no core git-host integration'

const issues = kindOf(issueKind, {
  noun: 'issue',
  refuseSearch: (providerId, scope: SearchScope<IssueCriteria>) => criteria.refuseIssueSearch(providerId, scope),
  refuseCount: criteria.refuseIssueCount,
  // The criteria are translated last, so that the code shared by both kinds can pass them on
  // untouched.
  search: (manager, query) =>
    manager.searchIssuesPage({ ...query, criteria: criteria.toIssueCriteria(query.criteria) }),
  count: (manager, connection, scopes) =>
    manager.countIssues({
      ...connection,
      scopes: scopes.map((scope) => ({ ...scope, criteria: criteria.toIssueCriteria(scope.criteria) })),
    }),
})

const pullRequests = kindOf(pullRequestKind, {
  noun: 'pull request',
  refuseSearch: (providerId, scope: SearchScope<PullRequestCriteria>) =>
    needsGitHost(providerId) ?? criteria.refusePullRequestSearch(providerId, scope),
  refuseCount: (providerId, scopes) => needsGitHost(providerId) ?? criteria.refusePullRequestCount(providerId, scopes),
  search: (manager, query) =>
    manager.searchPullRequestsPage({ ...query, criteria: criteria.toPullRequestCriteria(query.criteria) }),
  count: (manager, connection, scopes) =>
    manager.countPullRequests({
      ...connection,
      scopes: scopes.map((scope) => ({ ...scope, criteria: criteria.toPullRequestCriteria(scope.criteria) })),
    }),
})

/**
 * Leaves `refusalReason` out when there is none, or when it is empty. A refusal for want of a
 * fitting connection has no reason.
 */
const refusalOf = (refusalReason?: string) => ({ refused: true as const, ...(refusalReason && { refusalReason }) })

/** The warning with which the provider itself refuses a search. */
const findRefusal = ({ warnings }: Pick<CountAnswer, 'warnings'>) => warnings.find(({ kind }) => kind === 'unsupported')

export function createSearches(core: BackendCore) {
  // Reads one page of a search across the connections of a provider. The request is first checked,
  // then divided by `routeScope`, and `readSlotPages` reads the next page of each part and joins
  // them. Refusals and failures come back as pages.
  async function search<Criteria extends { relationships?: string[] }, Model, Row extends ProviderRow>(
    kind: SearchKind<Criteria, Model, Row>,
    { request, page = 1, cursor, itemsPerPage, forceSync, signal }: SearchOptions<Criteria> & { signal?: AbortSignal },
  ): Promise<RowPage<Row>> {
    const start = performance.now()
    const { providerId } = request
    const label = `${kind.noun} search`
    const refusal = kind.refuseSearch(providerId, request)
    const options = { reads: (id: ProviderId) => id === providerId, force: forceSync, stale: staleRowPage<Row>(page) }
    // A request refused by its criteria never reaches a connection, but is still reported below
    // like any other answer.
    const answer = refusal
      ? { ...emptyRowPage<Row>(page), ...refusalOf(refusal) }
      : await core.guarded(options, async ({ manager, targets }) => {
          // The key of the connection serves as the slot's name, under which the cursor remembers
          // how far this connection has been read.
          const slots = routeScope(targets, request)?.map((route) => ({ ...route, slot: targetKey(route.target) }))
          // Some part of the scope belongs to no connection, so nothing is searched at all.
          if (!slots) return { ...emptyRowPage<Row>(page), ...refusalOf() }
          return readSlotPages(slots, { page, cursor }, kind.keyOf, ({ target, scope }, position) => {
            const read = async (): Promise<RowPage<Row>> => {
              // `position` holds the page and cursor of this slot, which can differ from those of
              // the request. An empty `org` becomes undefined so that it isn't searched for as a
              // name.
              const query = {
                ...scopeOf(target),
                ...position,
                itemsPerPage,
                signal,
                org: scope.org || undefined,
                criteria: scope.criteria,
              }
              // Searches take project names only, so ids are replaced first. If a project stays
              // unknown, the search covers the remaining repositories and the page carries a
              // warning.
              const found = await withProjectNames(
                manager,
                target,
                criteria.toRepositoryInputs(providerId, scope),
                (repos) => kind.search(manager, { ...query, repos }),
              )
              // The viewer is needed only to build rows, so an empty page saves the lookup.
              const viewer = found.items.length > 0 ? await findViewer(manager, target) : undefined
              const askedForMention = scope.criteria?.relationships?.includes('mentioned')
              const rows = toRowPage(
                target,
                found,
                await kind.toRows(found.items, providerId, { viewer, askedForMention }),
              )
              // The provider may refuse a search that passed the check above. Its warning then
              // marks this slot as refused; the joined page is refused only if that holds for each
              // slot read.
              return findRefusal(rows) ? { ...rows, ...refusalOf(findRefusal(rows)?.message) } : rows
            }
            // A warning from the gate becomes a failed page for this connection alone, so the rows
            // of the others can still be shown.
            return core.gated(label, target, read, (warning) => failedRowPage(target, warning, page))
          })
        })
    const { rows, dropped, hasMore, refused = false, omissionTotalCount: matched, omissionLimit: reachable } = answer
    core.report(label, start, answer, {
      providerId,
      repoCount: request.repos?.length ?? 0,
      count: rows.length,
      dropped,
      page,
      hasMore,
      refused,
      matched,
      reachable,
    })
    return answer
  }

  // Counts several scopes, each under its own key. Scopes are regrouped by connection, so that one
  // connection gets a single call, and the partial counts are then added up by key.
  async function count<Criteria, Model, Row>(
    kind: SearchKind<Criteria, Model, Row>,
    { providerId, scopes }: CountRequest<Criteria>,
  ): Promise<CountAnswer> {
    const start = performance.now()
    const label = `${kind.noun} count`
    const none = { counts: [], warnings: [] }
    const refusal = kind.refuseCount(providerId, scopes)
    // No scopes means no counts, which is not a refusal.
    if (refusal || scopes.length === 0) return { ...none, ...(refusal && refusalOf(refusal)) }

    const answer = await core.guarded<CountAnswer>(
      { reads: (id) => id === providerId, stale: { ...none, ...staleList } },
      async ({ manager, targets }) => {
        const routed = scopes.map((scope) => routeScope(targets, scope))
        // One scope that can't be routed refuses the whole request, including the scopes that
        // could have been counted.
        if (!routed.every((routes) => routes !== undefined)) return { ...none, ...refusalOf() }
        // Grouping by the target object works because `routeScope` hands back the same objects it
        // was given. With two scopes and two connections that each serve both, this makes two
        // calls with two scopes each, not four calls.
        const answers = await readEach(
          [...Map.groupBy(routed.flat(), ({ target }) => target)],
          async ([target, routes]) => {
            const own = routes.map(({ scope }) => ({
              key: scope.key,
              repos: criteria.toRepositoryInputs(providerId, scope),
              org: scope.org || undefined,
              criteria: scope.criteria,
            }))
            const read = async (): Promise<CountAnswer> => {
              const { items, warnings, fetchFailed } = await kind.count(manager, scopeOf(target), own)
              // A failed fetch that still gave some counts is incomplete: two counts out of three
              // scopes are kept, while none at all means failed.
              const outcome = !fetchFailed ? 'ok' : items.length > 0 ? 'incomplete' : 'failed'
              return { counts: items, warnings: toProviderWarnings(warnings), ...coverageOfTarget(target, outcome) }
            }
            const counted = await core.gated(label, target, read, (warning) => ({
              counts: [],
              warnings: [warning],
              ...coverageOfTarget(target, 'failed'),
            }))
            // The keys tell `sumCounts` whether a missing count was asked for here, which makes
            // the total unknown, or belongs to other connections, which adds 0.
            return { ...counted, keys: own.map(({ key }) => key) }
          },
        )
        // The length is tested because `every` is true for an empty list, and having no connection
        // to ask is no refusal. A single connection with a count, or without an unsupported
        // warning, also prevents it.
        const isRefused = answers.length > 0 && answers.every((own) => own.counts.length === 0 && findRefusal(own))
        // The provider's own message isn't repeated as a reason here.
        return { counts: sumCounts(answers), ...joinAnswers(answers), ...(isRefused && refusalOf()) }
      },
    )
    core.report(label, start, answer, {
      providerId,
      scopes: scopes.length,
      counted: answer.counts.length,
      refused: answer.refused ?? false,
    })
    return answer
  }

  return {
    searchIssues: async (options: SearchOptions<IssueCriteria> & { signal?: AbortSignal }): Promise<IssueSearchPage> =>
      nameRows('issues', await search(issues, options)),
    searchPullRequests: async (
      options: SearchOptions<PullRequestCriteria> & { signal?: AbortSignal },
    ): Promise<PullRequestSearchPage> => nameRows('pullRequests', await search(pullRequests, options)),
    countIssues: (request: CountRequest<IssueCriteria>) => count(issues, request),
    countPullRequests: (request: CountRequest<PullRequestCriteria>) => count(pullRequests, request),
  }
}
