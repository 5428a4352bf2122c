/** Describes how the open pull requests and the open issues of many repositories are searched, counted and listed. */
import type { Issue } from '#common/providers/models/issue.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import {
  hasIssues,
  isGitHostProvider,
  isGitHubProvider,
  isProjectScopedProvider,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type { ScopeCount } from '#common/providers/read-answers.ts'
import { busyAbove } from '#common/providers/recent-list-options.ts'
import type { PullRequestFilter, RepositoryInput } from '#common/providers/search-criteria.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { PageAnswer } from '#backend/providers/integrations/reads/paging.ts'
import type { ReadAnswer } from '#backend/providers/integrations/reads/read-report.ts'
import { scopeOf, type ConnectionTarget } from '../backend/read-targets.ts'
import type { RepositoryRead } from '../cadence/repository-cadence.ts'
import { toProviderWarnings } from '../records/warnings.ts'

type Connection = ReturnType<typeof scopeOf>

/**
 * The differences between pull requests and issues, so that one caller can treat both alike.
 * `searchPage` reads many repositories in one search, `countOpen` gives one count per key, and
 * `readChunk` lists a few repositories directly.
 */
export interface RepositoryKind<Item> {
  kind: 'pr' | 'issue'
  lane: string
  reads: (providerId: ProviderId) => boolean
  /** Whether the provider can search many repositories at once. */
  searches(providerId: ProviderId): boolean
  /** Whether the host tells when an open item was last changed, and not only when it was opened. */
  tellsChanges(providerId: ProviderId): boolean
  /** A repository with more open items than this is too busy for the shared search. */
  expensiveCount: number
  /**
   * `updatedAfter` limits the search to items changed since then, so its pages are no full list of
   * what is open.
   */
  searchPage(
    manager: IntegrationService,
    query: Connection & { repos: RepositoryInput[]; page: number; cursor?: string },
    updatedAfter: string,
  ): Promise<PageAnswer<Item>>
  countOpen(
    manager: IntegrationService,
    connection: Connection,
    scopes: { key: string; repos: RepositoryInput[] }[],
  ): Promise<ReadAnswer<ScopeCount>>
  readChunk(
    manager: IntegrationService,
    target: ConnectionTarget,
    repos: RepositoryInput[],
  ): Promise<RepositoryRead<Item>>
}

const itemsPerPage = 100
/**
 * Bounds the work for one chunk: with 100 issues a page, an issue chunk ends after 500 issues at
 * the latest.
 */
const chunkPageLimit = 5

/**
 * Whether a provider can list the person's issues. Bitbucket lists issues by repository only, and would answer every
 * read of the whole account with a warning.
 */
export const listsOwnIssues = (providerId: ProviderId): boolean => hasIssues(providerId) && providerId !== 'bitbucket'

/**
 * Lists the pull requests of some repositories in one sweep. `filters` is optional because this
 * function also serves as `readChunk`, which passes none.
 */
export async function readPullRequestChunk(
  manager: IntegrationService,
  target: ConnectionTarget,
  repos: RepositoryInput[],
  filters?: PullRequestFilter[],
): Promise<RepositoryRead<PullRequest>> {
  const read = await manager.sweepPullRequests({
    targets: [{ ...scopeOf(target), repos, filters }],
    maxPages: chunkPageLimit,
  })
  // A failed target outweighs everything else, even when items were found. Without a failure,
  // stopping at the page limit makes the result incomplete, so a missing item must not be taken
  // for a closed one.
  const outcome = read.failedTargets.length > 0 ? 'failed' : read.page.allPages ? 'ok' : 'incomplete'
  return { items: read.items, warnings: toProviderWarnings(read.warnings), outcome }
}

/**
 * Follows the cursor from page to page and gathers open issues until the host has no more, the
 * cursor is missing or the page limit is reached.
 */
async function readIssueChunk(manager: IntegrationService, target: ConnectionTarget, repos: RepositoryInput[]) {
  const read: RepositoryRead<Issue> = { items: [], warnings: [], outcome: 'ok' }
  let cursor: string | undefined
  for (let page = 1; page <= chunkPageLimit; page++) {
    // Asks for the issues of all assignees, since the list is about the repositories and not about
    // one person.
    const found = await manager.listIssuesPage({
      ...scopeOf(target),
      repos,
      state: 'open',
      includeAllAssignees: true,
      itemsPerPage,
      page,
      cursor,
    })
    read.items.push(...found.items)
    read.warnings.push(...toProviderWarnings(found.warnings))
    // A troubled page doesn't end the loop. It counts as failed only if the request failed and
    // nothing has been gathered so far; with earlier items the result is merely incomplete. A
    // later good page doesn't reset the outcome to ok.
    if (found.fetchFailed || found.unexpectedGap || found.page.truncated)
      read.outcome = found.requestFailed && read.items.length === 0 ? 'failed' : 'incomplete'
    // The only way to end with `ok`: 500 issues on five pages are complete if the fifth page
    // announces no more, while a 501st makes the result incomplete.
    if (!found.hasMore) return read
    cursor = found.cursor
    // More is announced but there is no cursor to reach it, so the loop stops and the result is
    // incomplete.
    if (!cursor) break
  }
  return { ...read, outcome: 'incomplete' as const }
}

export const repositoryPullRequests: RepositoryKind<PullRequest> = {
  kind: 'pr',
  lane: 'repo',
  reads: isGitHostProvider,
  searches: isGitHubProvider,
  // For project-scoped providers a caller can't rely on the time of the last change to notice a
  // changed pull request.
  tellsChanges: (providerId) => !isProjectScopedProvider(providerId),
  expensiveCount: busyAbove.pullRequests,
  searchPage: (manager, query, updatedAfter) =>
    manager.searchPullRequestsPage({
      ...query,
      itemsPerPage,
      summary: true,
      criteria: { states: ['open'], updatedAfter },
    }),
  // The open state has to be added to each scope here, because the scopes carry only a key and
  // repositories.
  countOpen: (manager, connection, scopes) =>
    manager.countPullRequests({
      ...connection,
      scopes: scopes.map((scope) => ({ ...scope, criteria: { states: ['open'] } })),
    }),
  readChunk: readPullRequestChunk,
}

export const repositoryIssues: RepositoryKind<Issue> = {
  kind: 'issue',
  lane: 'repo-issues',
  // Being a git host isn't enough, as the provider must also have issues.
  reads: (providerId) => isGitHostProvider(providerId) && hasIssues(providerId),
  searches: isGitHubProvider,
  tellsChanges: () => true,
  expensiveCount: busyAbove.issues,
  searchPage: (manager, query, updatedAfter) =>
    manager.searchIssuesPage({ ...query, itemsPerPage, criteria: { updatedAfter } }),
  countOpen: (manager, connection, scopes) => manager.countIssues({ ...connection, scopes }),
  readChunk: readIssueChunk,
}
