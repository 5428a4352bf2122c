import type { ProviderPage } from '#common/providers/provider-records.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import { providerAuthHeaders } from '#backend/providers/clients/core/authorization.ts'
import { checkGraphQLPageInfo } from '#backend/providers/clients/core/graphql.ts'
import {
  resolveRequestOptions,
  type ProviderApiConfig,
  type ProviderRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import type { GitHubInstallations } from '../host/installations.ts'
import type { Found, GitHubQuery, GitHubRead, RepositoryName } from '../host/read.ts'
import { reachGitHub, type GitHubHost } from '../host/transport.ts'
import { GitHubGraphQLError, type GitHubAnswer } from '../model/graphql-errors.ts'
import { nodesOf, type PagedConnection } from '../model/nodes.ts'

export const graphQLPageSize = 100

/** One installation with one token, for one method of `GitHubProviderApi`. */
export interface GitHubConnection extends Pick<GitHubHost, 'rest' | 'getEnterpriseVersion'> {
  ask<Value>(read: GitHubRead<Value>): Promise<Value>
  /** Sends a mutation. Errors that only concern other data than the changed ones don't make it fail. */
  mutate<Data>(mutation: GitHubQuery): Promise<GitHubAnswer<Data>>
}

export function createConnections(
  config: ProviderApiConfig,
  installations: GitHubInstallations,
): (options?: ProviderRequestOptions) => GitHubConnection {
  return (options) => {
    const { baseUrl, signal, ...credential } = resolveRequestOptions(config, options)
    const headers = providerAuthHeaders('github', credential)
    const host = reachGitHub(installations, config.request, { baseUrl, token: credential.token, headers, signal })
    return {
      rest: host.rest,
      getEnterpriseVersion: host.getEnterpriseVersion,
      ask: async ({ write, read }) => read(await host.graphql(write)),
      mutate: (mutation) => host.graphql(() => mutation),
    }
  }
}

export const nameOf = ({ namespace, name }: RepositoryInput): RepositoryName => ({ owner: namespace, repo: name })

/** The requested part of an answer, or its failure. The errors come with it, so that the facade can judge them. */
export function required<Value>(found: Found<Value>, message: string): Value {
  if (found.is === 'found') return found.value
  const { errors, data, response, message: reason } = found.because
  // A refusal or a rate limit must not be worded as something that was not found.
  const isMisleading = /not found/.test(message) && errors.some(({ type }) => type !== 'NOT_FOUND')
  throw new GitHubGraphQLError({ errors, data, ...response }, isMisleading ? reason : message)
}

/** A list in an answer; undefined for one that GitHub leaves out without an error. */
export const requiredList = <Value>(found: Found<Value>, message: string): Value | undefined =>
  found.is === 'absent' && found.because.errors.length === 0 ? undefined : required(found, message)

export const toPage = <Node, Item>(
  list: PagedConnection<Node> | null | undefined,
  map: (node: Node) => Item,
): ProviderPage<Item[]> => ({
  data: nodesOf(list).map((node) => map(node)),
  pageInfo: checkGraphQLPageInfo(list?.pageInfo),
})

/** Reads `count` pages at once. */
export async function fetchMultipleRESTPages<Row, Item>(
  first: number,
  count: number,
  read: (page: number) => Promise<ProviderResponse<Row[] | null>>,
  map: (row: Row) => Item,
  size = 100,
): Promise<ProviderPage<Item[]>> {
  const pages = await Promise.all(
    Array.from({ length: count }, async (_, offset) => {
      const { body, statusText } = await read(first + offset)
      if (!body) throw new Error(statusText || 'Unknown error')
      return body
    }),
  )
  const hasNextPage = pages.every(({ length }) => length === size)
  return {
    data: pages.flat().map((row) => map(row)),
    pageInfo: { hasNextPage, nextPage: hasNextPage ? first + count : null },
  }
}
