/*
 * Lists repositories page by page and returns them as one answer, each row marked with its
 * provider. `listRepos` opens the connection, and `findRepositories` picks the route: the person's
 * own listing if no organization is named and the provider has one, otherwise one listing per
 * organization. Both routes drain their pages in `listAllRepositories` and share one `ReadReport`,
 * which gathers warnings, failure marks and truncation while the rows travel back as return
 * values.
 */
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import type { SettledResult } from '#common/providers/reads/settled-result.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import { takeListing } from './discovery.ts'
import { openGitHostRead, type ReadContext, type ReadTarget } from './read-context.ts'
import type { ReadAnswer, ReadReport } from './read-report.ts'
import { unsupportedReadWarning } from './read-warnings.ts'

export type RepositoryRow = ProviderRepositoryRecord & { providerId: IntegrationId }

/**
 * Holds for each listing, not for the whole read: three organizations may take up to 300 pages
 * together.
 */
const repositoryPageBudget = 100

async function listAllRepositories(
  report: ReadReport,
  readPage: (cursor: string | undefined) => Promise<SettledResult<PagedResult<ProviderRepositoryRecord> | undefined>>,
): Promise<ProviderRepositoryRecord[]> {
  let isInterrupted = false
  const read = await drainPages(async (cursor) => {
    const page = report.take(await readPage(cursor))
    // Stays false when the first page yields nothing, since no earlier rows are left incomplete. A
    // later page without a value means that the listing broke off, even if it came without an
    // error.
    isInterrupted = !page && cursor !== undefined
    return page
  }, repositoryPageBudget)
  report.addMetadata(read.metadata)
  // An interruption is named first, since it explains the gap best. Otherwise remaining paging
  // means that a larger budget would help, and its absence that nothing can be continued.
  if (read.truncated)
    report.truncate('Repository', isInterrupted ? 'interrupted' : read.paging ? 'page-budget' : 'exhausted')
  // `take` reports nothing when a session is missing that nobody expected. If that happens between
  // two pages, this line is what marks the answer as failed.
  report.fetchFailed ||= isInterrupted
  return read.values
}

export function listAllOrgRepositories(
  integration: GitHostIntegration,
  report: ReadReport,
  org: string,
  project?: string,
) {
  const { connectionId } = report.origin
  return listAllRepositories(report, (cursor) =>
    integration.getRepositoriesForOrgResult(org, { project, cursor, connectionId }),
  )
}

/** Lists every repository of an organization, or without one every repository of the person. */
export async function listRepos(
  context: ReadContext,
  options: ReadTarget & { org?: string; project?: string },
): Promise<ReadAnswer<RepositoryRow> & { truncated: boolean }> {
  const { integration, report } = await openGitHostRead(context, options, 'repository discovery')
  const repos = integration ? await findRepositories(integration, report, options) : []
  return {
    ...report.answer(repos.map((repo) => ({ ...repo, providerId: options.providerId }))),
    truncated: report.truncated,
  }
}

async function findRepositories(
  integration: GitHostIntegration,
  report: ReadReport,
  { org, project }: { org?: string; project?: string },
) {
  const { connectionId } = report.origin
  if (!org && integration.supportsUserRepositoryDiscovery) {
    return listAllRepositories(report, (cursor) => integration.getRepositoriesForUserResult({ cursor, connectionId }))
  }
  // Going by organization needs repository discovery and, unless the caller names the
  // organization, a way to find the organizations too.
  if (!integration.supportsRepositoryDiscovery || (!org && !integration.supportsOrganizationDiscovery)) {
    report.fail(unsupportedReadWarning(report.origin, 'repository discovery'))
    return []
  }
  const orgs = org
    ? [org]
    : takeListing(
        report,
        'Organization',
        report.take(await integration.getOrganizationsForUserResult(connectionId)),
      ).map(({ name }) => name)
  // The listings run concurrently but write to the same report. A failed organization marks the
  // whole answer, while the rows of the others are kept.
  return (
    await mapWithConcurrency(orgs, providerConcurrency, (name) =>
      listAllOrgRepositories(integration, report, name, project),
    )
  ).flat()
}
