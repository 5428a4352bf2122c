/*
 * Lists pull requests of a git host, account-wide or for given repositories. `openPullRequestList`
 * checks the filters once and returns a reader that fetches one page per call, and
 * `listPullRequestsPage` drives that reader through `catchUpItemPage` up to the requested page.
 * Both write to the same `report`, so a refusal, a failed page and a truncation all end up in one
 * answer. Viewer data is added last, to the rows that are returned.
 */
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { PullRequestFilter, PullRequestStateFilter, RepositoriesInput } from '#common/providers/search-criteria.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type { PullRequestListOptions } from '../git-host/hook-types.ts'
import { createSharedParts } from '../git-host/pull-request-mapper.ts'
import { getSupportedFilters } from './capabilities.ts'
import { catchUpItemPage, emptyPage, toItemPage, type PageAnswer, type PageRequest } from './paging.ts'
import { openGitHostRead, type ReadContext, type ReadTarget } from './read-context.ts'
import type { ReadReport } from './read-report.ts'
import { unsupportedReadWarning } from './read-warnings.ts'
import { unsupportedOptionsWarning } from './search-refusals.ts'
import { addViewers } from './viewers.ts'

export interface PullRequestListRequest {
  /** The repositories; without them the list covers the whole account. */
  repos?: RepositoriesInput
  states?: PullRequestStateFilter[]
  filters?: readonly PullRequestFilter[]
  /**
   * Has an effect on account-wide lists only, where it selects the projection; lists of
   * repositories use 'repos' either way.
   */
  includeReviews?: boolean
  signal?: AbortSignal
}

type PageReader = (cursor: string | undefined) => Promise<PagedResult<PullRequest> | undefined>

/**
 * Opens a list of pull requests. Undefined when the provider doesn't support the filters. Its reader answers undefined
 * for a page that failed.
 */
export function openPullRequestList(
  integration: GitHostIntegration,
  report: ReadReport,
  { repos = [], states, filters, includeReviews, signal }: PullRequestListRequest,
  pageSize?: number,
): PageReader | undefined {
  const { providerId, connectionId } = report.origin
  const isAccountWide = repos.length === 0
  const supported = getSupportedFilters(providerId)[isAccountWide ? 'pullRequestsAccountWide' : 'pullRequests']
  const what = `${isAccountWide ? 'account-wide ' : ''}pull request`
  const refusal = unsupportedOptionsWarning(report.origin, `${what} filters`, filters, supported)
  if (refusal) {
    report.fail(refusal)
    return undefined
  }

  const projection = isAccountWide ? (includeReviews ? 'account' : 'account-summary') : 'repos'
  // Created once per opened list and captured by the reader, so the pages read through it work
  // with the same object. Creating it inside the reader would give each page its own.
  const shared = createSharedParts()
  return async (cursor) => {
    const options: PullRequestListOptions = { state: states, filters, cursor, pageSize, projection, shared, signal }
    const result = await (isAccountWide
      ? integration.getMyPullRequestsForUserResult(options, connectionId)
      : integration.getPullRequestsForReposResult(repos, options, connectionId))
    // Neither error nor value means the integration doesn't offer this read. It has to be reported
    // here to leave a reason for the missing page.
    if (result && !result.error && !result.value)
      report.fail(unsupportedReadWarning(report.origin, `this ${what} read`))
    return report.take(result)
  }
}

export async function listPullRequestsPage(
  context: ReadContext,
  options: ReadTarget & PageRequest & PullRequestListRequest,
): Promise<PageAnswer<PullRequest>> {
  const { integration, report } = await openGitHostRead(context, options, 'pull request reads')
  const readPage = integration && openPullRequestList(integration, report, options, options.itemsPerPage)
  // Both cases have already put their reason into `report`, which the empty page carries.
  if (!integration || !readPage) return emptyPage(report, options)
  const page = await catchUpItemPage(report, 'Pull request', options, async (cursor) => {
    const read = await readPage(cursor)
    // `toItemPage` drops a cursor whose JSON has neither a known `type` nor `cursors`. The
    // provider's own cursor is put back, as a page with more rows but no cursor would count as a
    // gap and end the catch-up.
    return read && { ...toItemPage(read), cursor: read.paging?.cursor }
  })
  // Runs after the catch-up, so pages that were only passed through on the way cost no viewer
  // lookups.
  await addViewers(integration, options.connectionId, page.items)
  return page
}
