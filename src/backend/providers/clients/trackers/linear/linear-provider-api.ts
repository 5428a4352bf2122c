/*
 * Reads accounts, teams, projects and issues from Linear's GraphQL endpoint. Every method passes a
 * query to `#request`, which requires a token, sends the query and decides which errors in an
 * answer are fatal. Issue reads tolerate errors that concern just the synchronisation field; that
 * field is then deleted from the data, so that the mapper takes it as unknown and not as absent.
 * Lists are turned into pages by `toPage`, and both issue lists share `#readIssues` for sorting
 * and page size.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import { defaultSort, type IssueSort } from '#common/providers/search-criteria.ts'
import { providerAuthHeaders } from '#backend/providers/clients/core/authorization.ts'
import {
  ProviderFetchError,
  ProviderGraphQLError,
  type GraphQLErrorEntry,
} from '#backend/providers/clients/core/errors.ts'
import {
  checkGraphQLPageInfo,
  graphQLErrorText,
  providerGraphQLRequest,
} from '#backend/providers/clients/core/graphql.ts'
import { clampPageSize, lookupSortTable } from '#backend/providers/clients/core/paging.ts'
import {
  resolveRequestOptions,
  type ProviderApiConfig,
  type ProviderRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import type { IssueListInput, PagingInput } from '#backend/providers/clients/facade/descriptor.ts'
import { closedStateTypes, toLinearAccount, toLinearIssueRecord } from './issue-mapper.ts'
import {
  linearQueries,
  type LinearConnection,
  type LinearEtagNode,
  type LinearIssueNode,
  type LinearProjectNode,
  type LinearTeam,
  type LinearUser,
} from './queries.ts'

/**
 * Filters for issues, all by id. An issue matches when it is assigned to one of `assignees` or was created by one of
 * `githubSyncedCreators`.
 */
export interface LinearIssueQuery extends Pick<IssueListInput, 'states'> {
  teams: string[]
  projects?: string[]
  /**
   * When both lists of people are given, matching either is enough; teams, projects and states
   * must match as well.
   */
  assignees?: string[]
  /**
   * People whose issues count only when they are synchronised with GitHub. Linear can't filter by that, so the caller
   * drops the others.
   */
  githubSyncedCreators?: string[]
}

type ListInput = PagingInput & { sort?: IssueSort }

const endpoint = 'https://api.linear.app/graphql'
const pageSize = 50
const sortFields = { updated: 'updatedAt', created: 'createdAt', title: 'title' }
/**
 * Makes one entry per field and direction, such as 'updated:desc' for `{ updatedAt: { order:
 * 'Descending' } }`. The keys have the same form as those of the Jira sort table, as both are read
 * by `lookupSortTable`.
 */
const sortInputs = Object.fromEntries(
  Object.entries(sortFields).flatMap(([field, linearField]) => [
    [`${field}:asc`, { [linearField]: { order: 'Ascending' } }],
    [`${field}:desc`, { [linearField]: { order: 'Descending' } }],
  ]),
)

/**
 * Whether errors only concern the synchronisation of issues, which a key may not read although it can read the issue
 * itself.
 */
const concernsOnlySync = (errors: readonly GraphQLErrorEntry[]) =>
  errors.every(({ path }) => path?.includes('syncedWith'))

export class LinearProviderApi {
  readonly #config: ProviderApiConfig

  constructor(config: ProviderApiConfig) {
    this.#config = config
  }

  async getCurrentUser(_input: object, options: ProviderRequestOptions) {
    const { viewer } = await this.#request<{ viewer: LinearUser }>(options, linearQueries.viewer)
    return { data: toLinearAccount(viewer) }
  }

  async getOrganization(_input: object, options: ProviderRequestOptions) {
    type Answer = { organization: { id: string; name: string; urlKey: string } }
    const { id, name, urlKey } = (await this.#request<Answer>(options, linearQueries.organization)).organization
    return { data: { id, name, key: urlKey, url: `https://linear.app/${encodeURIComponent(urlKey)}` } }
  }

  async getTeams({ cursor }: PagingInput, options: ProviderRequestOptions) {
    type Answer = { teams: LinearConnection<LinearTeam> }
    // The page size is fixed here; the input's cursor is used, but not its `pageSize`.
    const { teams } = await this.#request<Answer>(options, linearQueries.teams, { first: pageSize, after: cursor })
    return toPage(teams, ({ id, key, name }) => ({ id, key, name }))
  }

  async getProjects({ cursor }: PagingInput, options: ProviderRequestOptions) {
    type Answer = { projects: LinearConnection<LinearProjectNode> }
    const { projects } = await this.#request<Answer>(options, linearQueries.projects, {
      first: pageSize,
      after: cursor,
    })
    return toPage(projects, ({ id, name, url, status }) => ({ id, name, url, state: status.type }))
  }

  /** Reads an issue by its identifier, such as `ENG-12`, or its id. */
  async getIssue({ identifier }: { identifier: string }, options: ProviderRequestOptions) {
    // The query takes the identifier in its id variable, so both forms go through the same call.
    const { issue } = await this.#request<{ issue: LinearIssueNode }>(
      options,
      linearQueries.issue,
      { id: identifier },
      concernsOnlySync,
    )
    return { data: toLinearIssueRecord(issue) }
  }

  getIssues(input: LinearIssueQuery & ListInput, options: ProviderRequestOptions) {
    const { teams, projects, assignees, githubSyncedCreators: creators } = input
    const among = (ids: string[]) => ({ id: { in: ids } })
    // A list that isn't given leaves no condition. An empty list still does, and it matches
    // nobody; this differs from `projects` below, where an empty list means no restriction.
    const people = [assignees && { assignee: among(assignees) }, creators && { creator: among(creators) }].filter(
      Boolean,
    )
    // The properties of a filter must all hold, so the people go into one `or`. With assignee u1
    // and creator u2, an issue in the team counts if either fits.
    const filter = {
      team: among(teams),
      ...(projects?.length && { project: among(projects) }),
      ...(people.length > 0 && { or: people }),
      ...stateFilter(input.states),
    }
    return this.#readIssues(filter, input, options)
  }

  getIssuesForCurrentUser(input: Pick<IssueListInput, 'states'> & ListInput, options: ProviderRequestOptions) {
    // Linear works out who "me" is from the token, so no user id has to be read first.
    return this.#readIssues({ assignee: { isMe: { eq: true } }, ...stateFilter(input.states) }, input, options)
  }

  async getIssuesEtagFields(
    { teamKey, numbers }: { teamKey: string; numbers: number[] },
    options: ProviderRequestOptions,
  ) {
    // A number occurs once within a team, so at most as many issues come back as there are
    // numbers, and one page of that length holds them all. Numbers without an issue are simply
    // absent from the answer.
    const variables = {
      filter: { team: { key: { eqIgnoreCase: teamKey } }, number: { in: numbers } },
      first: numbers.length,
    }
    type Answer = { issues: { nodes: LinearEtagNode[] } }
    // The nodes are returned unmapped; `toLinearChangeFields` takes nodes of this type.
    return {
      data: (await this.#request<Answer>(options, linearQueries.etagFields, variables, concernsOnlySync)).issues.nodes,
    }
  }

  async #readIssues(filter: object, input: ListInput, options: ProviderRequestOptions) {
    // The sort variable is a list, here with a single entry.
    const sort = [lookupSortTable('linear', sortInputs, input.sort ?? defaultSort)]
    const variables = { filter, sort, first: clampPageSize(input.pageSize, pageSize, pageSize), after: input.cursor }
    type Answer = { issues: LinearConnection<LinearIssueNode> }
    return toPage(
      (await this.#request<Answer>(options, linearQueries.issues, variables, concernsOnlySync)).issues,
      toLinearIssueRecord,
    )
  }

  /**
   * Sends one query and returns its data. `tolerates` is asked only when there are errors and data
   * together; without it, any error is thrown.
   */
  async #request<Data>(
    options: ProviderRequestOptions,
    query: string,
    variables?: Record<string, unknown>,
    tolerates?: (errors: readonly GraphQLErrorEntry[]) => boolean,
  ): Promise<Data> {
    const { token, signal } = resolveRequestOptions(this.#config, options)
    // Fails before anything is sent.
    if (!token) throw new Error('Linear API key is required')
    const target = { url: endpoint, headers: providerAuthHeaders('linear', { token }), signal }
    const { body } = await providerGraphQLRequest<Data>(this.#config, { query, variables }, target).catch(
      (error: unknown) => {
        // The message is changed on the error itself and the same object is thrown on, so its
        // class and status stay available to callers.
        if (error instanceof ProviderFetchError)
          error.message = `Linear API request failed: ${error.status} ${error.statusText}`
        throw error
      },
    )
    const { data, errors = [] } = body
    // GraphQL can answer data and errors side by side, so a successful response alone proves
    // nothing. An answer without data is an error even if the caller would tolerate its errors.
    if (errors.length > 0 && !(data && tolerates?.(errors))) {
      throw new ProviderGraphQLError(`Linear GraphQL errors: ${graphQLErrorText(errors)}`, errors)
    }
    // Reached with errors only when all of them were tolerated, so each path here contains
    // 'syncedWith'.
    for (const { path = [] } of errors) forgetSync(data, path)
    return data as Data
  }
}

/** Removes a synchronisation that could not be read. It arrives as null, like that of an issue without one. */
function forgetSync(data: unknown, path: readonly (string | number)[]): void {
  // Walks to the object that holds the field: the path issues, nodes, 3, syncedWith leads to the
  // fourth node. Anything after 'syncedWith' is cut off, so an error deep inside it removes the
  // whole field. `Object` turns a null on the way into an empty object, so the walk doesn't throw.
  const owner = path.slice(0, path.indexOf('syncedWith')).reduce((node, key) => Object(node)[key], data)
  // If the walk found nothing, this deletes from a fresh object and has no effect.
  delete Object(owner).syncedWith
}

function stateFilter(states: IssueListInput['states'] = ['open']) {
  // Both states or neither mean no restriction.
  if (states.includes('open') === states.includes('closed')) return {}
  // Open is expressed as "none of the closed types", so a type that isn't listed counts as open,
  // in line with the mapper's categories.
  return { state: { type: states.includes('open') ? { nin: closedStateTypes } : { in: closedStateTypes } } }
}

function toPage<Node, Item>(
  { nodes, pageInfo }: LinearConnection<Node>,
  map: (node: Node) => Item,
): ProviderPage<Item[]> {
  // The mapper is called with the node alone; passed to `map` directly, it would also receive the
  // index and the array.
  return { data: nodes.map((node) => map(node)), pageInfo: checkGraphQLPageInfo(pageInfo) }
}
