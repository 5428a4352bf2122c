/*
 * Lists work items by project or by organization and adds to each record the user's identity in
 * its organization. Each list is made of readers, one per project or organization, which
 * readScopesPage combines under one cursor. The page then goes through withViewers, which builds a
 * viewers array parallel to the values. listMyWorkItems uses that array to map records to issues
 * and then leaves it out of its answer. IssueListOptions filters are translated to relationships
 * before any reader is made.
 */
import { toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { IssueRelationship, RepositoryInput } from '#common/providers/search-criteria.ts'
import { getOwnAzureWorkItems } from '#backend/providers/clients/azure/reads/own-work-items.ts'
import { getIssuesForAzureProject } from '#backend/providers/clients/azure/reads/work-items.ts'
import type { AzureProjectScope } from '#backend/providers/clients/azure/rest/work-item-requests.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { IssueListOptions, ListAnswer, RepositoryIssuesPage } from '../git-host/hook-types.ts'
import { readScopesPage, withGaps } from '../git-host/scope-pages.ts'
import { type AzureAccess, getCollectionApiOptions } from './access.ts'
import type { AzureDirectory } from './directory.ts'

/**
 * Lists the work items for repositories. Work items belong to projects, so several repositories of one project share a
 * list.
 */
export function listWorkItemsOfRepositories(
  access: AzureAccess,
  directory: AzureDirectory,
  repos: readonly (RepositoryInput & AzureProjectScope)[],
  options: IssueListOptions,
): Promise<RepositoryIssuesPage> {
  // The key is in lower case, so 'Org/App' and 'org/app' become one project. The spelling of the
  // last one is kept.
  const projects = new Map(
    repos.map(({ namespace, project }) => [`${namespace}/${project}`.toLowerCase(), { namespace, project }]),
  )
  // Once items of any assignee are wanted, the other filters can't narrow the list, so no
  // relationships are passed. For example, ['assignee', 'author'] becomes [].
  const takesAnybody = options.includeAllAssignees && options.filters?.includes('assignee')
  return readPage(access, directory, [...projects.values()], takesAnybody ? [] : toRelationships(options), options)
}

/** Lists the user's work items in the projects of `repos`, or in all projects. */
export async function listMyWorkItems(
  access: AzureAccess,
  directory: AzureDirectory,
  repos: readonly (RepositoryInput & AzureProjectScope)[] | undefined,
  options: IssueListOptions,
): ListAnswer<Issue> {
  // Without filters the relationships would be empty and the list would not be limited to the
  // user, so both roles are filled in.
  const mine: IssueListOptions = {
    ...options,
    filters: options.filters?.length ? options.filters : ['assignee', 'author'],
  }
  // An empty array still counts as given and reads no projects. Only undefined leads to all
  // organizations.
  const page = await (repos
    ? listWorkItemsOfRepositories(access, directory, repos, mine)
    : listWorkItemsOfOrganizations(access, directory, mine))
  if (!page) return undefined
  const { values, viewers, ...rest } = page
  // The index belongs to the unfiltered values, so each viewer must be looked up here, before
  // records without an issue shape are dropped.
  const issues = values.flatMap(
    (record, index) =>
      toIssueShape(record, access.integration, { projection: 'account', viewer: viewers?.[index] }) ?? [],
  )
  return { ...rest, values: issues }
}

async function listWorkItemsOfOrganizations(
  access: AzureAccess,
  directory: AzureDirectory,
  options: IssueListOptions,
): Promise<RepositoryIssuesPage | undefined> {
  const relationships = toRelationships(options)
  if (relationships.includes('any-assignee')) {
    // These can be of all types of all projects.
    const projects = await directory.getAllProjects(access)
    const scopes = projects?.values.map(({ resourceName, name }) => ({ namespace: resourceName, project: name }))
    // The metadata of the project list goes into the page, so that projects that could not be
    // listed show up as gaps.
    return scopes && withGaps(await readPage(access, directory, scopes, relationships, options), projects?.metadata)
  }

  const organizations = await directory.getOrganizations(access)
  const { state = 'open', sort, pageSize } = options
  // One reader per organization. The page size is passed to each of them, not divided among them.
  const readers = organizations?.map(({ name }) => ({
    key: name,
    scope: { providerId: access.token.providerId, resourceId: name },
    readPage: (cursor: string | undefined) =>
      getOwnAzureWorkItems(access.api, access.token, name, directory.getOwnWorkItemTypes(access, name), {
        ...getCollectionApiOptions(access, name),
        state,
        relationships,
        sort,
        pageSize,
        cursor,
      }),
  }))
  return readers && withViewers(access, directory, await readScopesPage(readers, options.cursor))
}

async function withViewers(
  access: AzureAccess,
  directory: AzureDirectory,
  page: PagedResult<ProviderIssueRecord>,
): Promise<RepositoryIssuesPage> {
  // One lookup per record, in the order of the values. Promise.all keeps that order, on which
  // listMyWorkItems relies.
  const viewers = page.values.map(({ project }) =>
    directory.viewers.getOrganizationViewer(access, project?.namespace ?? ''),
  )
  return { ...page, viewers: await Promise.all(viewers) }
}

function toRelationships({ filters = [], includeAllAssignees }: IssueListOptions): IssueRelationship[] {
  const assigned = includeAllAssignees ? 'any-assignee' : 'assigned'
  // A filter other than 'author' and 'mention' is taken as the assignee. ['author', 'assignee']
  // gives ['authored', 'assigned'], or ['authored', 'any-assignee'] with includeAllAssignees.
  return filters.map((filter) => (filter === 'author' ? 'authored' : filter === 'mention' ? 'mentioned' : assigned))
}

async function readPage(
  access: AzureAccess,
  directory: AzureDirectory,
  projects: readonly AzureProjectScope[],
  relationships: IssueRelationship[],
  { state = 'open', sort, pageSize, cursor }: IssueListOptions,
): Promise<RepositoryIssuesPage> {
  const { api, token } = access
  // The requests take a list of states, so 'all' is spelled out as both.
  const states = state === 'all' ? (['open', 'closed'] as const) : [state]
  // The key is JSON because joined names could collide: 'a/b' with 'c' and 'a' with 'b/c' would
  // both give 'a/b/c'.
  const readers = projects.map((scope) => ({
    key: JSON.stringify([scope.namespace, scope.project]),
    scope: { providerId: token.providerId, resourceId: scope.namespace, projectId: scope.project },
    readPage(at: string | undefined) {
      const list = { states: [...states], relationships, sort, pageSize, cursor: at }
      return getIssuesForAzureProject(api, token, scope, {
        ...getCollectionApiOptions(access, scope.namespace),
        ...list,
      })
    },
  }))
  return withViewers(access, directory, await readScopesPage(readers, cursor))
}
