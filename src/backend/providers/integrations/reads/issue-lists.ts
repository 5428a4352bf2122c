/*
 * Validates and runs issue lists of git hosts. `listIssuesPage` opens the connection, refuses
 * requests the provider can't answer, and then lets `catchUpItemPage` call its reader until the
 * requested page is reached. Without repositories the reader takes the account-wide route,
 * otherwise the one for repositories, and both are brought to the same page shape. Failures gather
 * in the `report` of the opened read, from which the answer's warnings are built.
 */
import type { Issue } from '#common/providers/models/issue.ts'
import type { IntegrationWarning } from '#common/providers/reads/integration-warnings.ts'
import { defaultSort, issueStateFilters, type RepositoriesInput } from '#common/providers/search-criteria.ts'
import { providerTable } from '#backend/providers/clients/facade/provider-table.ts'
import type { IssueListOptions } from '../git-host/hook-types.ts'
import { getSupportedFilters } from './capabilities.ts'
import { canMergeBy, sortIssues } from './issue-order.ts'
import { catchUpItemPage, emptyPage, refusedPage, toItemPage, type PageAnswer, type PageRequest } from './paging.ts'
import { openGitHostRead, type ReadContext, type ReadTarget } from './read-context.ts'
import {
  callerActionWarning,
  crossScopeOrderingWarning,
  unsupportedReadWarning,
  unsupportedWarning,
  type ReadOrigin,
} from './read-warnings.ts'
import { unsupportedOptionsWarning } from './search-refusals.ts'

export interface IssueListRequest extends Omit<IssueListOptions, 'cursor' | 'pageSize'> {
  /** The repositories; without them the list covers the whole account. */
  repos?: RepositoriesInput
}

/**
 * Returns the first objection only, or undefined when the request can be served. It makes no
 * provider call, and an absent state, filter list or sort isn't replaced by a default here.
 */
export function checkIssueListRequest(
  origin: ReadOrigin,
  { repos = [], state, filters, sort }: IssueListRequest,
): IntegrationWarning | undefined {
  const supported = getSupportedFilters(origin.providerId)
  if (state !== undefined && !issueStateFilters.includes(state)) {
    return callerActionWarning(origin, `Unknown issue state; expected one of ${issueStateFilters.join(', ')}.`)
  }
  // 'open' passes even where the provider has no state filter, so only other states, such as
  // 'closed', need `issueStates`.
  if (state !== undefined && state !== 'open' && !supported.issueStates) {
    return unsupportedWarning(origin, `Issue state '${state}' is not supported by '${origin.providerId}'.`)
  }
  // An omitted list and an empty one mean the same. The account-wide case has its own sets of
  // filters and sorts, so a filter accepted for one repository may be refused here.
  const isAccountWide = repos.length === 0
  const what = isAccountWide ? 'account-wide issue' : 'issue'
  return (
    unsupportedOptionsWarning(
      origin,
      `${what} filters`,
      filters,
      isAccountWide ? supported.issuesAccountWide : supported.issues,
    ) ??
    unsupportedOptionsWarning(
      origin,
      `${what} sort`,
      sort && [sort],
      isAccountWide ? supported.issueSortsAccountWide : supported.issueSorts,
    )
  )
}

/** Lists issues of a git host: the person's own, or those of some repositories. */
export async function listIssuesPage(
  context: ReadContext,
  options: ReadTarget & PageRequest & IssueListRequest,
): Promise<PageAnswer<Issue>> {
  const { integration, report } = await openGitHostRead(context, options, 'repository issue reads')
  if (!integration) return emptyPage(report, options)
  const { origin } = report
  const {
    repos = [],
    connectionId,
    state,
    filters,
    includeAllAssignees,
    sort,
    itemsPerPage: pageSize,
    signal,
  } = options
  // The order matters, since the first refusal wins and later checks are skipped. An explicit sort
  // over two or more repositories must be one that `sortIssues` can redo locally: 'created:desc'
  // is looked up as 'created' and passes, while a key without a value reader is refused. With one
  // repository no merging is needed.
  const refusal =
    (providerTable[origin.providerId].hasNoIssues ? unsupportedReadWarning(origin, 'issues') : undefined) ??
    checkIssueListRequest(origin, options) ??
    (repos.length > 1 && sort && !canMergeBy(sort) ? crossScopeOrderingWarning(origin, sort, 'repository') : undefined)
  if (refusal) return refusedPage(report, options, refusal)

  const page = await catchUpItemPage(report, 'Issue', options, async (cursor) => {
    const list = { state, filters, includeAllAssignees, sort, cursor, pageSize }
    if (repos.length === 0) {
      const read = report.take(
        await integration.searchMyIssuesWithTruncationResult(undefined, signal, connectionId, list),
      )
      // Where the provider leaves out `hasMore`, a present cursor counts as more. A failed read
      // stays undefined, which ends the catch-up.
      return read && { ...read, hasMore: read.hasMore ?? read.cursor !== undefined }
    }
    const result = await integration.getMyIssuesForReposAsShapesResult(repos, { ...list, signal }, connectionId)
    // An answer with neither error nor value means that the integration lacks this read, which
    // would otherwise leave no warning.
    if (result && !result.error && !result.value) report.fail(unsupportedReadWarning(origin, 'repository issue reads'))
    const read = report.take(result)
    return read && toItemPage(read)
  })
  // Sorts `page.items` in place, so the result can be ignored. Only the rows of this page are
  // ordered, not those of earlier pages.
  sortIssues(page.items, sort ?? defaultSort)
  return page
}
