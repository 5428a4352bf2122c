/*
 * Binds an installation's address, credentials and abort signal into an object with one function
 * for REST and one for GraphQL, and offers helpers for reading the answers. A GraphQL query passes
 * through `queryProject`, then `queryKnownFields`, and then goes out as a request. Its answer may
 * still carry errors, so callers unwrap it with `dataOf` before they use the data or hand a list
 * to `toPage`. REST lists can be read page by page or collected by `fetchAllPagedGitLabREST`.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { providerAuthHeaders } from '#backend/providers/clients/core/authorization.ts'
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import {
  checkGraphQLPageInfo,
  graphQLErrorText,
  providerGraphQLRequest,
  type GraphQLAnswer,
} from '#backend/providers/clients/core/graphql.ts'
import {
  resolveRequestOptions,
  type ProviderApiConfig,
  type ProviderRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import { queryKnownFields } from '../known-fields.ts'
import { gitLabUrl } from '../model/records.ts'
import { nodesOf, type Connection } from '../model/selections.ts'
import { queryProject } from '../moved-projects.ts'

export const restPageSize = 100

type Query = Parameters<typeof withQuery>[1]

/**
 * The status text is kept beside the answer as a fallback message for `dataOf` when the errors
 * contain no text.
 */
export type GitLabAnswer<Data> = GraphQLAnswer<Data> & { statusText: string }

/** The connection to one installation with one token, for one method of `GitLabProviderApi`. */
export interface GitLabConnection {
  readonly baseUrl: string
  readonly restRoot: string
  /** Sends a request to the REST API. `address` lies below its root. */
  rest<Body>(
    address: string,
    request?: { method?: string; query?: Query; json?: unknown },
  ): Promise<ProviderResponse<Body>>
  graphql<Data>(query: string, variables?: Record<string, unknown>): Promise<GitLabAnswer<Data>>
}

/**
 * The address in the configuration wins over that of the credential, and `gitLabUrl` is the last
 * choice. Trailing slashes are cut because paths starting with a slash are appended: a base ending
 * in `/gitlab/` gives `/gitlab/api/v4`, without a double slash.
 */
export function connect(config: ProviderApiConfig, options?: ProviderRequestOptions): GitLabConnection {
  const { signal, ...credential } = resolveRequestOptions(config, options)
  const baseUrl = (config.baseUrl ?? credential.baseUrl ?? gitLabUrl).replace(/\/+$/, '')
  const restRoot = `${baseUrl}/api/v4`
  const headers = providerAuthHeaders('gitlab', credential)
  // Only undefined means that there is no body. A `json` of null is sent as the text `null`, with
  // its content type.
  const rest: GitLabConnection['rest'] = (address, { method, query = {}, json } = {}) =>
    config.request({
      url: withQuery(`${restRoot}${address}`, query),
      method,
      headers: { ...headers, ...(json !== undefined && { 'Content-Type': 'application/json' }) },
      body: json === undefined ? undefined : JSON.stringify(json),
      signal,
    })
  return {
    baseUrl,
    restRoot,
    rest,
    graphql<Data>(document: string, given?: Record<string, unknown>) {
      async function send(query: string, variables: typeof given): Promise<GitLabAnswer<Data>> {
        const target = { url: `${baseUrl}/api/graphql`, headers, signal }
        const { body, statusText } = await providerGraphQLRequest<Data>(config, { query, variables }, target)
        return { ...body, statusText }
      }
      // `queryProject` is the outer layer, so a second attempt with a moved project's new path
      // passes through `queryKnownFields` again. It needs `rest` to look up that path. `send`
      // takes query and variables as arguments because the two layers may change one or the other.
      return queryProject((variables) => queryKnownFields(document, (query) => send(query, variables)), rest, given)
    },
  }
}

export const pathOf = ({ namespace, name }: RepositoryInput): string => `${namespace}/${name}`

/** The address of a project below the root of the REST API. */
export const projectAddress = (repo: RepositoryInput): string => path`/projects/${pathOf(repo)}`

/**
 * The data of an answer without errors; an answer with errors fails. GitLab answers null for what has failed, which
 * must not pass for something missing.
 */
export function dataOf<Data>({ data, errors, statusText }: GitLabAnswer<Data>): Data {
  if (data && !errors?.length) return data
  throw new ProviderGraphQLError(graphQLErrorText(errors) || statusText || 'Unknown error', errors)
}

/**
 * `map` may return one item, several, or an empty array to drop a node. Since `flatMap` flattens
 * one level, an item that is itself an array would have to be wrapped in another.
 */
export const toPage = <Node, Item>(
  list: Connection<Node> | null | undefined,
  map: (node: Node) => Item | Item[],
): ProviderPage<Item[]> => ({
  data: nodesOf(list).flatMap((node) => map(node)),
  pageInfo: checkGraphQLPageInfo(list?.pageInfo),
})

/**
 * Collects a whole REST list, or throws; it doesn't return a part of it. By default it reads at
 * most 50 pages of 100, thus 5000 items.
 */
export async function fetchAllPagedGitLabREST(
  gitlab: GitLabConnection,
  { address, perPage = restPageSize, maxPages = 50 }: { address: string; perPage?: number; maxPages?: number },
): Promise<unknown[]> {
  const items: unknown[] = []
  for (let page = 1, read = 1; ; read++) {
    const { body, headers } = await gitlab.rest<unknown[]>(address, { query: { page, per_page: perPage } })
    items.push(...body)
    const next = headers['x-next-page']
    if (!next) return items
    // Guards against an endless loop when the header repeats a page or goes back. The negated
    // comparison also catches text that isn't a number, since NaN is not greater than `page`.
    if (!(Number(next) > page)) throw new Error(`GitLab REST pagination did not advance beyond page ${page}.`)
    // Comes after the return for a last page, so a list of exactly `maxPages` pages still
    // succeeds; only a further page makes it fail.
    if (read >= maxPages) throw new Error(`GitLab REST pagination exceeded the ${maxPages}-page limit.`)
    page = Number(next)
  }
}
