/*
 * Reads issues from GitLab as provider records, for one project, several projects or the current
 * user. The project reads use GraphQL and cursors; the aggregate read runs the single-project read
 * for every page of every project, then sorts the rows together. The account-wide read uses REST
 * with page numbers. In the GraphQL reads the answer passes through dataOf before a null project
 * or issue is interpreted, so that errors from GitLab are not mistaken for a missing item.
 */
import type { ProviderIssueRecord, ProviderPage } from '#common/providers/provider-records.ts'
import { defaultSort, type IssueSort, type RepositoryInput } from '#common/providers/search-criteria.ts'
import { fanOutScopes } from '#backend/providers/clients/core/collection-reads.ts'
import { ProjectNotFoundError, ProviderUnsupportedSortError } from '#backend/providers/clients/core/errors.ts'
import { compareIssueRecords } from '#backend/providers/clients/core/issue-order.ts'
import { clampPageSize, lookupSortTable } from '#backend/providers/clients/core/paging.ts'
import type { CurrentUserIssuesInput } from '#backend/providers/clients/facade/descriptor.ts'
import { globalId, localIdOf, splitFullPath, toIssueRecord } from '../model/records.ts'
import { fromRestIssue, pageInfoOfHeaders, restIssueSorts, type RestIssue } from '../model/rest-records.ts'
import {
  issueFields,
  nodesOf,
  pageInfoFields,
  projectFields,
  type Connection,
  type IssueNode,
  type ProjectNode,
} from '../model/selections.ts'
import { dataOf, pathOf, restPageSize, toPage, type GitLabConnection } from './connection.ts'
import {
  fanOutConcurrency,
  getVariablesForIssues,
  listPageSize,
  type IssueFilters,
  type ProjectListOptions,
} from './list-filters.ts'

type States = { states?: ('open' | 'closed')[] }
type ListInput = States & IssueFilters & ProjectListOptions & { sort?: IssueSort }

/**
 * Sort orders that a project's issue list accepts. An order without an entry, such as
 * "comments:asc", is reported as unsupported.
 */
const repositorySorts: Partial<Record<IssueSort, string>> = {
  'updated:desc': 'UPDATED_DESC',
  'updated:asc': 'UPDATED_ASC',
  'created:desc': 'CREATED_DESC',
  'created:asc': 'CREATED_ASC',
  'title:desc': 'TITLE_DESC',
  'title:asc': 'TITLE_ASC',
  'reactions:desc': 'POPULARITY_DESC',
  'reactions:asc': 'POPULARITY_ASC',
}

/**
 * No states, or only "open", gives "opened"; only "closed" gives "closed"; both give "all". An
 * empty list therefore means open issues, not all of them. GraphQL and REST take the same words.
 */
const stateOf = ({ states = [] }: States) =>
  !states.includes('closed') ? 'opened' : states.includes('open') ? 'all' : 'closed'

async function getIssuesForRepoBase(
  gitlab: GitLabConnection,
  input: ListInput & { repo: RepositoryInput },
): Promise<ProviderPage<ProviderIssueRecord[]>> {
  const fullPath = pathOf(input.repo)
  const { variables, declarations, listArguments } = getVariablesForIssues(input)
  const sort = lookupSortTable('gitlabRepository', repositorySorts, input.sort ?? defaultSort)
  // The page size, state and sort are written into the query because they come from a clamped
  // number and fixed words. Text from the caller travels as variables. With no filters a trailing
  // comma remains, which GraphQL ignores.
  const answer = await gitlab.graphql<{ project: (ProjectNode & { issues: Connection<IssueNode> | null }) | null }>(
    `query GetIssuesFromProject($fullPath: ID!, $after: String, ${declarations}) {
      project(fullPath: $fullPath) {
        ${projectFields}
        issues(first: ${listPageSize(input.pageSize)}, state: ${stateOf(input)}, sort: ${sort}, after: $after, ${listArguments}) {
          ${pageInfoFields} nodes { ${issueFields} }
        }
      }
    }`,
    { fullPath, after: input.cursor, ...variables },
  )
  // An installation may not know a sort value and then names it in its error. This has to run
  // before dataOf, to turn that error into one listing the supported orders. It applies only when
  // the caller chose the sort.
  if (input.sort && answer.errors?.some(({ message }) => message.includes(sort))) {
    throw new ProviderUnsupportedSortError('gitlabRepository', input.sort, Object.keys(repositorySorts))
  }
  const { project } = dataOf(answer)
  if (!project && input.throwOnMissingProject) throw new ProjectNotFoundError(`Repository ${fullPath} not found`)
  // A missing project, when that is tolerated, and an archived one both read as an empty last
  // page. The archived check happens after the fetch, so such a project still costs a request.
  if (!project || (project.archived && !input.includeFromArchivedRepos)) return toPage(undefined, () => [])
  // A project without its issue list is a failure and must not look like a project with no issues.
  if (!project.issues) throw new Error(`GitLab did not return issues for ${fullPath}`)
  return toPage(project.issues, (node) => toIssueRecord(node, project))
}

/**
 * Looks up the path for a project id, as the issue query accepts only paths. An id that matches
 * nothing throws the same error class as an unknown path, so the aggregate read sees one kind of
 * failure for both.
 */
async function findProject(gitlab: GitLabConnection, id: string): Promise<RepositoryInput> {
  const answer = await gitlab.graphql<{ projects: Connection<{ fullPath: string }> | null }>(
    'query getProjectById($ids: [ID!]) { projects(ids: $ids) { nodes { fullPath } } }',
    { ids: [globalId('Project', localIdOf(id))] },
  )
  const [project] = nodesOf(dataOf(answer).projects)
  if (!project) throw new ProjectNotFoundError(`Project ${id} not found`)
  return splitFullPath(project.fullPath)
}

export const issueReads = {
  getIssuesForRepoBase,

  // Unlike the list read, this rejects when the project or the issue is absent, with a message
  // saying which of the two it was.
  async getIssue(gitlab: GitLabConnection, { number, ...repo }: RepositoryInput & { number: string }) {
    const answer = await gitlab.graphql<{ project: (ProjectNode & { issue: IssueNode | null }) | null }>(
      `query GetSingleIssue($fullPath: ID!, $issueNumber: String!) {
        project(fullPath: $fullPath) { ${projectFields} issue(iid: $issueNumber) { ${issueFields} } }
      }`,
      { fullPath: pathOf(repo), issueNumber: number },
    )
    const { project } = dataOf(answer)
    if (!project) throw new Error(`Repository ${pathOf(repo)} not found`)
    if (!project.issue) throw new Error(`Issue ${number} not found`)
    return { data: toIssueRecord(project.issue, project) }
  },

  /** Reads every page of every project. A project is named by its id or its path. */
  async getIssuesForRepos(
    gitlab: GitLabConnection,
    { repoIds = [], repos = [], ...input }: ListInput & { repoIds?: (string | number)[]; repos?: RepositoryInput[] },
  ) {
    const { sort = defaultSort } = input
    // The result is not needed. The call makes an unsupported order fail once for the whole read,
    // before any project is queried.
    lookupSortTable('gitlabAggregate', repositorySorts, sort)
    const { results, metadata } = await fanOutScopes<string | RepositoryInput, ProviderIssueRecord, string>(
      [...repoIds.map(String), ...repos],
      {
        openScope(project) {
          // Kept outside the returned function so that a project id is resolved once, on the first
          // page, and reused for later pages. Resolving inside the page read makes a failed lookup
          // a failure of that project alone.
          let repo: RepositoryInput | undefined
          return async (cursor) => {
            repo ??= typeof project === 'string' ? await findProject(gitlab, project) : project
            // The cursor of this project's own paging replaces any cursor in the input, and a
            // missing project must throw to be recorded as a failure.
            return getIssuesForRepoBase(gitlab, { ...input, repo, cursor, throwOnMissingProject: true })
          }
        },
        toCollectionScope: (project) =>
          typeof project === 'string'
            ? { providerId: 'gitlab', projectId: project }
            : { providerId: 'gitlab', repositoryId: pathOf(project) },
        concurrency: fanOutConcurrency,
      },
    )
    // Each project arrives sorted, but joined they are not: app#1, app#2, docs#1 may have to
    // become app#1, docs#1, app#2.
    const data = results.flatMap((result) => result.data).sort(compareIssueRecords(sort))
    // There is no next page, because every project was read through. Whether something is lacking
    // is told by the metadata.
    return { data, metadata, pageInfo: { hasNextPage: false, endCursor: null } }
  },

  async getIssuesForCurrentUser(gitlab: GitLabConnection, input: CurrentUserIssuesInput) {
    // Without a requested sort both parts stay undefined, and no default is put in their place.
    const [order_by, sort] = input.sort ? lookupSortTable('gitlabAccountWide', restIssueSorts, input.sort) : []
    const { body, headers } = await gitlab.rest<RestIssue[]>('/issues', {
      query: {
        scope: input.scope ?? 'assigned_to_me',
        state: stateOf(input),
        order_by,
        sort,
        assignee_username: input.assigneeUsername,
        author_username: input.authorUsername,
        page: input.page ?? 1,
        per_page: clampPageSize(input.pageSize, restPageSize, restPageSize),
      },
    })
    // REST puts its paging details in the response headers, not in the body.
    return { data: body.map(fromRestIssue), pageInfo: pageInfoOfHeaders(headers) }
  },
}
