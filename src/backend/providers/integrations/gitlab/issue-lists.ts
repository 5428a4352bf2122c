/*
 * Reads a person's GitLab issues over the whole account or within given projects. The account-wide
 * read turns its filters into scopes, drains these in parallel and merges the rows by URL. The
 * project read gives readIssuesByFilter one reader per project path, or a single reader for ids,
 * and answers one page of provider records. The drained project read calls it repeatedly through
 * drainPages and only then maps the records to issue shapes. Both draining reads share one page
 * limit and report what it cut off through truncated and metadata.
 */
import type { CurrentUserIssuesInput } from '#backend/providers/clients/facade/descriptor.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { toItemAccount, toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { isRepositoryList, type RepositoriesInput } from '#common/providers/search-criteria.ts'
import type { IssueListOptions, RepositoryIssuesPage } from '../git-host/hook-types.ts'
import { readIssuesByFilter } from '../git-host/issues-by-filter.ts'
import type { GitLabAccess } from './access.ts'

/**
 * Bounds one drainPages call, not a whole answer: with the assignee and author filters together,
 * listMyIssues may read 2 × 20 = 40 pages.
 */
const pagesPerScope = 20

async function findViewer({ getCurrentUser }: GitLabAccess) {
  const user = await getCurrentUser()
  return user && toItemAccount(user)
}

/** Lists all of the user's issues at once. Undefined when GitLab doesn't say who the user is. */
export async function listMyIssues(
  access: GitLabAccess,
  { filters = [], includeAllAssignees, sort, state = 'open' }: IssueListOptions,
) {
  const { api, token, options, provider } = access
  throwIfCancelled(options.signal)
  const viewer = await findViewer(access)
  const username = viewer?.username
  // The personal scopes are built from the username, while the scope for all assignees works
  // without one.
  if (!username && !includeAllAssignees) return undefined

  const scopes: CurrentUserIssuesInput[] = []
  if (includeAllAssignees) scopes.push({ scope: 'all' })
  else {
    // No filter means assigned issues. Both filters make two scopes, because one GitLab query
    // would combine the conditions and find only issues that match both.
    if (filters.length === 0 || filters.includes('assignee'))
      scopes.push({ scope: 'assigned_to_me', assigneeUsername: username })
    if (filters.includes('author')) scopes.push({ scope: 'all', authorUsername: username })
  }

  const states = state === 'all' ? (['open', 'closed'] as const) : [state]
  const issues = new Map<string, Issue>()
  let [truncated, metadata]: [boolean, ProviderReadMetadata | undefined] = [false, undefined]
  const reads = await Promise.all(
    scopes.map((scope) => {
      const readPage = (cursor?: string) =>
        api.getIssuesForCurrentUser(token, { ...options, ...scope, states: [...states], sort, cursor })
      return drainPages(readPage, pagesPerScope, { providerId: token.providerId })
    }),
  )
  // A cancellation during the reads must end in an error here, not in a partial list.
  throwIfCancelled(options.signal)
  for (const read of reads) {
    for (const record of read.values) {
      const issue = toIssueShape(record, provider, { projection: 'account', viewer })
      // An issue that the user wrote and is assigned to arrives in both scopes. The first copy
      // stays, and records without a shape are dropped.
      if (issue) issues.getOrInsert(issue.url, issue)
    }
    truncated ||= read.truncated === true
    metadata = mergeCompleteness(metadata, read.metadata)
  }
  return { values: [...issues.values()], truncated, metadata }
}

/**
 * Lists the issues of projects. Projects that are named by their path are read page by page, and those named by id
 * completely.
 */
export function listProjectIssues(
  access: GitLabAccess,
  repos: RepositoriesInput,
  list: IssueListOptions,
): Promise<RepositoryIssuesPage> {
  const { api, token, options } = access
  const { providerId } = token
  return readIssuesByFilter(
    list,
    () => findViewer(access),
    (filters) => {
      // Ids need just one reader for all projects. It takes no cursor, since it has no further
      // page to ask for.
      if (!isRepositoryList(repos)) {
        return [
          {
            key: 'ids',
            scope: { providerId },
            readPage: () => api.getIssuesForRepos(token, repos, { ...options, ...filters }),
          },
        ]
      }
      return repos.map((repo) => {
        const repositoryId = `${repo.namespace}/${repo.name}`
        const readPage = (cursor?: string) =>
          api.getPagedResult(token, 'getIssuesForRepoFn', { ...options, ...filters, repo, cursor })
        return { key: repositoryId, scope: { providerId, repositoryId }, readPage }
      })
    },
  )
}

/** Lists the user's issues in some projects, all at once. */
export async function listMyIssuesOfProjects(access: GitLabAccess, repos: RepositoriesInput, list: IssueListOptions) {
  // The cursor comes last, so drainPages decides the position and one already in the list options
  // has no effect.
  const readPage = (cursor?: string) => listProjectIssues(access, repos, { ...list, cursor })
  const { values, truncated, metadata } = await drainPages(readPage, pagesPerScope, {
    providerId: access.token.providerId,
  })
  const options = { projection: 'account', viewer: await findViewer(access) } as const
  return {
    values: values.flatMap((record) => toIssueShape(record, access.provider, options) ?? []),
    truncated: truncated === true,
    metadata,
  }
}
