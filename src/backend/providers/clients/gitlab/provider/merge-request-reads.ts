/*
 * Reads merge requests from GitLab and turns them into provider-neutral pull request records. The
 * list reads build a GraphQL query whose state argument comes from `stateFilter`, unwrap the
 * answer with `dataOf` and drop unwanted nodes while `toPage` converts the rest. The read across
 * several repositories runs the single-repository read through `fanOutScopes`. The comments of a
 * conversation come from the REST API instead, paged by number. Filtering happens after paging, so
 * a page can be shorter than asked for while more pages follow.
 */
import type {
  ProviderPage,
  ProviderPullRequestRecord,
  ProviderPullRequestState,
} from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { fanOutScopes } from '#backend/providers/clients/core/collection-reads.ts'
import { ProjectNotFoundError } from '#backend/providers/clients/core/errors.ts'
import { decodeRestPageCursor, encodeRestPageCursor } from '#backend/providers/clients/core/paging.ts'
import type { GitLabAssociation } from '#backend/providers/clients/facade/descriptor.ts'
import {
  createSharedRecords,
  mapGitLabState,
  mergeRequestOf,
  toDateOrNull,
  toGitLabState,
  toPullRequestRecord,
} from '../model/records.ts'
import { fromRestUser, pageInfoOfHeaders, type RestUser } from '../model/rest-records.ts'
import {
  listedMergeRequestFields,
  mergeRequestQuery,
  pageInfoFields,
  projectFields,
  type Connection,
  type MergeRequestAnswer,
  type MergeRequestNode,
  type ProjectNode,
} from '../model/selections.ts'
import { dataOf, pathOf, projectAddress, restPageSize, toPage, type GitLabConnection } from './connection.ts'
import {
  fanOutConcurrency,
  getVariablesForPullRequests,
  listPageSize,
  type ProjectListOptions,
  type PullRequestFilters,
} from './list-filters.ts'

type States = { states?: ProviderPullRequestState[] }
type ListInput = States & PullRequestFilters & ProjectListOptions

/**
 * The names go into the query text as fields and are used again as keys to read the answer, so
 * they must match GitLab's schema exactly.
 */
const connections: Record<GitLabAssociation, string> = {
  authored: 'authoredMergeRequests',
  assigned: 'assignedMergeRequests',
  reviewRequested: 'reviewRequestedMergeRequests',
}

/**
 * The filter for states. GitLab filters by one state only; for several, all are listed and `keeps` drops the others.
 */
function stateFilter({ states }: States) {
  // Missing or empty states mean open ones only. The set also folds duplicates, so ['OPEN',
  // 'OPEN'] still counts as one state and is filtered by GitLab.
  const wanted = new Set<ProviderPullRequestState>(states?.length ? states : ['OPEN'])
  // The set has at least one member by now, so the default never applies.
  const [only = 'OPEN'] = wanted
  return {
    argument: `state: ${wanted.size === 1 ? toGitLabState(only) : 'all'}`,
    // With ['OPEN', 'MERGED'] the argument is `state: all`, and closed merge requests that come
    // back are dropped here. Callers must therefore go by the page info, not by the number of
    // records, to know whether to read on.
    keeps: ({ state }: MergeRequestNode) => wanted.has(mapGitLabState(state)),
  }
}

/**
 * Reads one page for one repository. A missing project gives an empty page unless the caller sets
 * `throwOnMissingProject`.
 */
async function getPullRequestsForRepoBase(
  gitlab: GitLabConnection,
  input: ListInput & { repo: RepositoryInput },
): Promise<ProviderPage<ProviderPullRequestRecord[]>> {
  const fullPath = pathOf(input.repo)
  // These three belong together: the declarations go into the query's head, the arguments into the
  // `mergeRequests` field and the values along with the request. GraphQL rejects a query that uses
  // an undeclared variable, so a new filter has to appear in all of them.
  const { variables, declarations, listArguments } = getVariablesForPullRequests(input)
  const state = stateFilter(input)
  const answer = await gitlab.graphql<{
    project: (ProjectNode & { mergeRequests: Connection<MergeRequestNode> | null }) | null
  }>(
    `query getPullRequestsForRepo($fullPath: ID!, $after: String, ${declarations}) {
      project(fullPath: $fullPath) {
        ${projectFields}
        mergeRequests(first: ${listPageSize(input.pageSize)}, ${state.argument}, sort: UPDATED_DESC, after: $after, ${listArguments}) {
          ${pageInfoFields} nodes { ${listedMergeRequestFields} }
        }
      }
    }`,
    { fullPath, after: input.cursor, ...variables },
  )
  const { project } = dataOf(answer)
  if (!project && input.throwOnMissingProject) throw new ProjectNotFoundError(`Repository ${fullPath} not found`)
  // An archived project is left out as a whole, without an error, even when missing projects
  // throw.
  if (!project || (project.archived && !input.includeFromArchivedRepos)) return toPage(undefined, () => [])
  // A null list on an existing project is a failure, not an empty repository. The check comes
  // after the one for archived projects, so a project that is left out anyway can't fail here.
  if (!project.mergeRequests) throw new Error(`GitLab did not return merge requests for ${fullPath}`)
  const shared = createSharedRecords()
  return toPage(project.mergeRequests, (node) => (state.keeps(node) ? toPullRequestRecord(node, project, shared) : []))
}

export const mergeRequestReads = {
  getPullRequestsForRepoBase,

  // Lists by a person's relationship to the merge requests, across projects unless `repo` narrows
  // it. An unknown person is an error here, not an empty page.
  async getPullRequestsForUser(
    gitlab: GitLabConnection,
    input: States &
      ProjectListOptions & {
        username: string
        association: GitLabAssociation
        labelNames?: string[]
        repo?: Partial<RepositoryInput>
      },
  ): Promise<ProviderPage<ProviderPullRequestRecord[]>> {
    const { username, cursor, labelNames, repo: { id, namespace, name } = {} } = input
    const inProject = id
      ? `projectId: ${JSON.stringify(/^\d+$/.test(id) ? `gid://gitlab/Project/${id}` : id)}`
      : namespace && name
        ? `projectPath: ${JSON.stringify(`${namespace}/${name}`)}`
        : ''
    const state = stateFilter(input)
    const field = connections[input.association]
    // The list can span projects, so each node brings its own project, which the archive check and
    // the record need.
    type Listed = Connection<MergeRequestNode & { project: ProjectNode }>
    const answer = await gitlab.graphql<{ user: Partial<Record<string, Listed | null>> | null }>(
      `query getPullRequestsForUser($username: String!, $cursor: String, $labelNames: [String!]) {
        user(username: $username) {
          ${field}(${state.argument}, sort: UPDATED_DESC, first: ${listPageSize(input.pageSize)}, after: $cursor, labels: $labelNames, ${inProject}) {
            ${pageInfoFields} nodes { ${listedMergeRequestFields} project { ${projectFields} } }
          }
        }
      }`,
      { username, cursor, labelNames },
    )
    const { user } = dataOf(answer)
    if (!user) throw new Error('User not found')
    // A null or absent list is told apart from an empty one, which would be a valid answer.
    if (!user[field]) throw new Error('Unexpected response')
    const shared = createSharedRecords()
    // Archived projects are filtered node by node here, because one page can mix them with active
    // ones.
    return toPage(user[field], (node) =>
      state.keeps(node) && (input.includeFromArchivedRepos || !node.project.archived)
        ? toPullRequestRecord(node, node.project, shared)
        : [],
    )
  },

  /** Reads every page of every repository. */
  async getPullRequestsForRepos(
    gitlab: GitLabConnection,
    { repos, ...input }: ListInput & { repos: RepositoryInput[] },
  ) {
    const { results, metadata } = await fanOutScopes<RepositoryInput, ProviderPullRequestRecord, string>(repos, {
      // `repo` and `cursor` come after the spread, so each repository follows its own cursor and
      // not one left in `input`. Missing projects throw here, so that a repository which can't be
      // found isn't taken for one without merge requests.
      openScope: (repo) => (cursor) =>
        getPullRequestsForRepoBase(gitlab, { ...input, repo, cursor, throwOnMissingProject: true }),
      // A repository without an id is identified by its full path in the metadata.
      toCollectionScope: (repo) => ({ providerId: 'gitlab', repositoryId: repo.id ?? pathOf(repo) }),
      concurrency: fanOutConcurrency,
    })
    return { data: results.flatMap(({ data }) => data), metadata }
  },

  // Gives null data when the answer holds no merge request. The number is the one within the
  // project, which GitLab's GraphQL API takes as a string.
  async getPullRequestForRepo(gitlab: GitLabConnection, { repo, number }: { repo: RepositoryInput; number: number }) {
    const variables = { fullPath: pathOf(repo), iid: String(number) }
    const answer = await gitlab.graphql<MergeRequestAnswer>(mergeRequestQuery, variables)
    return { data: mergeRequestOf(dataOf(answer)) ?? null }
  },

  /** Reads what people wrote in the conversation, without GitLab's own notes and those on lines of the diff. */
  async getCommentsForPullRequest(
    gitlab: GitLabConnection,
    { repo, pullRequestNumber, cursor }: { repo: RepositoryInput; pullRequestNumber: number; cursor?: string },
  ) {
    type Note = {
      id: number
      body: string
      created_at: string
      author: RestUser
      system: boolean
      position?: object | null
    }
    // Without a cursor, reading starts at page 1 with the default size. The cursor carries the
    // page size too, so that later pages are cut at the same places as the first.
    const { page, pageSize } = decodeRestPageCursor(cursor) ?? { page: 1, pageSize: restPageSize }
    const { body, headers } = await gitlab.rest<Note[]>(
      projectAddress(repo) + path`/merge_requests/${pullRequestNumber}/notes`,
      {
        query: { page, per_page: pageSize, sort: 'asc', order_by: 'created_at' },
      },
    )
    const { hasNextPage, nextPage } = pageInfoOfHeaders(headers)
    // The filter runs on a page already cut by GitLab. If a page brings 5 notes, of which 3 are
    // system notes and 1 sits on the diff, `data` holds 1 comment; the next cursor still follows
    // from the headers.
    return {
      data: body
        .filter(({ system, position }) => !system && !position)
        .map((note) => ({
          id: String(note.id),
          author: fromRestUser(note.author),
          body: note.body,
          createdAt: toDateOrNull(note.created_at),
          url: `${gitlab.baseUrl}/${pathOf(repo)}/-/merge_requests/${pullRequestNumber}#note_${note.id}`,
        })),
      pageInfo: { hasNextPage, endCursor: nextPage ? encodeRestPageCursor(nextPage, pageSize) : null },
    }
  },
}
