/*
 * Searches a git host for issues or pull requests page by page, and counts the matches of several
 * scopes in one batch. A read first opens an integration together with a report; without an
 * integration the answer is empty, and refused criteria are turned away before the integration is
 * asked to search. What the provider settles then passes through the report, which gathers
 * failures and warnings, and the page or the counts are built from what is left. Issues and pull
 * requests share the handling of a settled page and of a batch of counts, and differ in their
 * checks, their refusal texts and the integration method called.
 */
import type { Issue } from '#common/providers/models/issue.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import type { SettledItem, SettledResult } from '#common/providers/reads/settled-result.ts'
import {
  defaultSort,
  type IssueSearchCriteria,
  type PullRequestSearchCriteria,
  type RepositoryInput,
} from '#common/providers/search-criteria.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type { SearchCount, SearchPage, SearchScope } from '../git-host/hook-types.ts'
import { canMergeBy } from './issue-order.ts'
import { catchUpItemPage, emptyPage, refusedPage, type PageAnswer, type PageRequest } from './paging.ts'
import { openGitHostRead, type ReadContext, type ReadTarget } from './read-context.ts'
import type { ReadAnswer, ReadReport } from './read-report.ts'
import { crossScopeOrderingWarning, providerLimitWarning, type ReadOrigin } from './read-warnings.ts'
import {
  checkIssueCountScope,
  checkIssueSearch,
  checkPullRequestCountScope,
  checkPullRequestSearch,
  issueSearchRefusalWarning,
  pullRequestSearchRefusalWarning,
  type CountScope,
  type SearchRequest,
} from './search-refusals.ts'
import { assertUniqueKeys, takeBatch } from './settled-batches.ts'
import { addViewers } from './viewers.ts'

export type SearchOptions<Criteria> = ReadTarget & PageRequest & SearchRequest<Criteria> & { signal?: AbortSignal }
export type CountOptions<Criteria> = ReadTarget & { scopes: readonly CountScope<Criteria>[]; signal?: AbortSignal }

export interface ScopeCount {
  key: string
  /**
   * Absent when the provider settled the scope without a number. A count of 0 is a real answer and
   * is kept.
   */
  count?: number
  exceedsProviderLimit: boolean
  providerLimit?: number
}

/**
 * Given to the refusal builders when a provider settles with neither a value nor an error, which
 * is taken to mean that it has no such search.
 */
const noSearch = { reason: 'unsupported-search' } as const

/** Makes a scope of a request. The request must have passed its checks, which accept no repository ids. */
function toSearchScope<Criteria>({ repos, org, criteria }: SearchRequest<Criteria>): SearchScope<Criteria> {
  // An empty repository list and a blank org both become undefined: `{ repos: [], org: ' ' }`
  // gives a scope with neither, and an org of ' acme ' is sent as 'acme'.
  return { repos: repos?.length ? (repos as RepositoryInput[]) : undefined, org: org?.trim() || undefined, criteria }
}

export async function searchIssuesPage(
  context: ReadContext,
  options: SearchOptions<IssueSearchCriteria>,
): Promise<PageAnswer<Issue>> {
  const { integration, report } = await openGitHostRead(context, options, 'issue searches')
  if (!integration) return emptyPage(report, options)
  const { sort = defaultSort, relationships = [] } = options.criteria ?? {}
  // The set counts a repeated relationship once, so the same one given twice passes with any sort.
  // Two different ones need a sort by which their results can be merged.
  const cannotOrder = new Set(relationships).size > 1 && !canMergeBy(sort)
  // A refusal by the general check comes before the one about ordering. When the order is possible
  // the second operand is `false`, hence the test for truth below.
  const refusal =
    checkIssueSearch(report.origin, options) ??
    (cannotOrder && crossScopeOrderingWarning(report.origin, sort, 'relationship'))
  if (refusal) return refusedPage(report, options, refusal)

  return catchUpItemPage(report, 'Issue search', options, async (cursor) => {
    const query = { ...toSearchScope(options), cursor, pageSize: options.itemsPerPage }
    const result = await integration.searchIssuesPageResult(query, options.signal, options.connectionId)
    return takeSearchPage(report, result, { label: 'Issue search', sort, refusal: issueSearchRefusalWarning })
  })
}

export async function searchPullRequestsPage(
  context: ReadContext,
  options: SearchOptions<PullRequestSearchCriteria> & { summary?: boolean; mergeQueue?: boolean },
): Promise<PageAnswer<PullRequest>> {
  const { integration, report } = await openGitHostRead(context, options, 'pull request searches')
  if (!integration) return emptyPage(report, options)
  const refusal = checkPullRequestSearch(report.origin, options)
  if (refusal) return refusedPage(report, options, refusal)

  const { connectionId, summary, mergeQueue, itemsPerPage: pageSize, criteria } = options
  const label = 'Pull request search'
  // The page is awaited here and not returned at once, because its items still need their viewers.
  const page = await catchUpItemPage(report, label, options, async (cursor) => {
    const query = { ...toSearchScope(options), cursor, pageSize, summary, mergeQueue }
    const result = await integration.searchPullRequestsPageResult(query, options.signal, connectionId)
    return takeSearchPage(report, result, {
      label,
      sort: criteria?.sort ?? defaultSort,
      refusal: pullRequestSearchRefusalWarning,
    })
  })
  // Nothing is taken back from this call, so it works on the page's own items and must finish
  // before the page is returned.
  await addViewers(integration, connectionId, page.items)
  return page
}

/**
 * Turns a settled search into a page, or into undefined when there is none. Warnings go to the
 * report on the way, so the caller has nothing more to record.
 */
function takeSearchPage<Item>(
  report: ReadReport,
  result: SettledResult<SearchPage<Item> | undefined>,
  { label, sort, refusal }: { label: string; sort: string; refusal: typeof issueSearchRefusalWarning },
): SearchPage<Item> | undefined {
  const page = report.take(result)
  // Just a result without an error gets the refusal. One with an error has already been handed to
  // the report by `take`, and a second failure would give it a wrong cause.
  if (!page && result && !result.error) report.fail(refusal(report.origin, noSearch))
  if (!page) return undefined
  // With other causes at hand, the limit is named only when the total shows that it was one of them.
  const force = page.truncated && page.metadata === undefined
  const limited = providerLimitWarning(report.origin, label, {
    limit: page.providerLimit,
    totalCount: page.totalCount,
    sort,
    force,
  })
  if (!limited) return page
  report.warn(limited)
  // A search cut short by the provider's limit counts as truncated even if the provider didn't
  // mark it so. The change is made on a copy, which leaves the provider's page as it was.
  return { ...page, truncated: true }
}

export function countIssues(context: ReadContext, options: CountOptions<IssueSearchCriteria>) {
  return count(context, options, {
    check: checkIssueCountScope,
    refusal: issueSearchRefusalWarning,
    read: (integration, scopes) => integration.countIssuesResult(scopes, options.signal, options.connectionId),
  })
}

export function countPullRequests(context: ReadContext, options: CountOptions<PullRequestSearchCriteria>) {
  return count(context, options, {
    check: checkPullRequestCountScope,
    refusal: pullRequestSearchRefusalWarning,
    read: (integration, scopes) => integration.countPullRequestsResult(scopes, options.signal, options.connectionId),
  })
}

/**
 * Counts the matches in several scopes. One that is refused or fails has a warning with its key and no count; the
 * others are counted all the same.
 */
async function count<Criteria>(
  context: ReadContext,
  options: CountOptions<Criteria>,
  kind: {
    /**
     * Runs for one scope at a time, so that a refusal drops that scope and no other.
     */
    check(origin: ReadOrigin, scope: CountScope<Criteria>): IntegrationWarning | undefined
    refusal: typeof issueSearchRefusalWarning
    /**
     * Must settle its items in the order of the scopes, since they are matched to their scopes by
     * index.
     */
    read(
      integration: GitHostIntegration,
      scopes: SearchScope<Criteria>[],
    ): Promise<SettledResult<SettledItem<SearchCount>[] | undefined>>
  },
): Promise<ReadAnswer<ScopeCount>> {
  // The key is all that ties a count or a warning to its scope, so a duplicate throws before
  // anything is opened.
  assertUniqueKeys('Count scope', options.scopes)
  const { integration, report } = await openGitHostRead(context, options, 'counts')
  if (!integration) return report.answer([])
  const scopes = options.scopes.filter((scope) => {
    const refusal = kind.check(report.origin, scope)
    if (refusal) report.fail({ ...refusal, targetKeys: [scope.key] })
    return !refusal
  })
  // With no scope left there is nothing to ask the provider; the answer still carries the refusals
  // reported above.
  if (scopes.length === 0) return report.answer([])

  // From here on the filtered list counts, not `options.scopes`. If b of a, b and c is refused,
  // the provider gets a and c, and its item at index 1 belongs to c.
  const result = await kind.read(integration, scopes.map(toSearchScope))
  const counts = takeBatch(report, scopes, result, () => kind.refusal(report.origin, noSearch))
  // The provider's own verdict on the limit comes first. Without it the numbers decide: 1200 with
  // a limit of 1000 exceeds it, 1000 does not, and a missing limit is never exceeded. A scope
  // settled without a value keeps its key, with no count.
  return report.answer(
    counts.map(({ target: { key }, value: { count, providerLimit, exceedsProviderLimit } = {} }) => ({
      key,
      ...(count !== undefined && { count }),
      exceedsProviderLimit: exceedsProviderLimit ?? (count ?? 0) > (providerLimit ?? Infinity),
      ...(providerLimit !== undefined && { providerLimit }),
    })),
  )
}
