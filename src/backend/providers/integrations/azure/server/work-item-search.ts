/*
 * Runs and counts work item searches in one collection. Both entry points go through prepare,
 * which resolves the scope, binds a call to the collection's base URL and notes whether projects
 * are absent from the list. They differ in how they treat such a gap: a page is still returned but
 * marked as truncated, while a count fails.
 */
import type { IssueSearchCriteria } from '#common/providers/search-criteria.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import { readCriteriaDate } from '#backend/providers/clients/facade/local-filter.ts'
import type {
  IssuePageQuery,
  IssueSearchPage,
  SearchCount,
  SearchScope,
} from '#backend/providers/integrations/git-host/hook-types.ts'
import { type AzureAccess, callAt, collectionApiBaseUrl } from '../access.ts'
import type { AzureDirectory } from '../directory.ts'
import { resolveWorkItemSearchScope } from './search-scopes.ts'

/**
 * The dates that are read here are dropped, so the call matters only for the errors that reading
 * them can raise.
 */
export function assertSearchDates({
  updatedAfter,
  createdAfter,
}: Pick<IssueSearchCriteria, 'updatedAfter' | 'createdAfter'> = {}): void {
  readCriteriaDate('updatedAfter', updatedAfter)
  readCriteriaDate('createdAfter', createdAfter)
}

async function prepare(
  access: AzureAccess,
  directory: AzureDirectory,
  query: SearchScope<IssueSearchCriteria>,
  reusesProjects: boolean,
) {
  const { collection, projects, projectNames } = await resolveWorkItemSearchScope(
    access,
    directory,
    query.repos ?? [],
    query.org,
    reusesProjects,
  )
  // With projectNames there is no gap to report, since each named project was found in the list.
  return {
    collection,
    projects,
    call: callAt(access, collectionApiBaseUrl(access, collection)),
    search: { criteria: query.criteria, projectNames, workflowProjectNames: projects.values.map(({ name }) => name) },
    /** The projects that could not be listed, and so weren't searched. */
    gap: projectNames ? undefined : projects.metadata,
  }
}

export async function searchWorkItems(
  access: AzureAccess,
  directory: AzureDirectory,
  query: IssuePageQuery,
): Promise<IssueSearchPage> {
  const { cursor, pageSize } = query
  // A cursor means a later page, which reuses the projects.
  const { collection, projects, call, search, gap } = await prepare(access, directory, query, cursor !== undefined)
  const page = await access.client.searchWorkItemsPage(call, collection, {
    ...search,
    resolveProject: (wanted) => projects.values.find(({ name }) => sameAzureName(name, wanted)),
    viewer: () => directory.viewers.getOrganizationViewer(access, collection),
    cursor,
    pageSize,
  })
  // A total would leave out the unlisted projects, so it is removed.
  return gap ? { ...page, truncated: true, totalCount: undefined, metadata: gap } : page
}

export async function countWorkItems(
  access: AzureAccess,
  directory: AzureDirectory,
  query: SearchScope<IssueSearchCriteria>,
): Promise<SearchCount> {
  const { collection, call, search, gap } = await prepare(access, directory, query, true)
  // A number can't show that projects are absent from it, so this throws instead of returning one
  // that is too low.
  if (gap) throw new Error(`The projects of '${collection}' could not all be listed`)
  return access.client.countWorkItems(call, collection, search)
}
