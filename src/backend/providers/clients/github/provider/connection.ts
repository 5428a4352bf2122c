import type { ProviderPage } from '#common/providers/provider-records.ts'
import { compareVersions } from '#common/text/version-order.ts'
import { withQuery } from '#backend/providers/clients/core/addresses.ts'
import { providerAuthHeaders } from '#backend/providers/clients/core/authorization.ts'
import { ProviderGraphQLError } from '#backend/providers/clients/core/errors.ts'
import {
  checkGraphQLPageInfo,
  graphQLErrorText,
  providerGraphQLRequest,
  type GraphQLAnswer,
} from '#backend/providers/clients/core/graphql.ts'
import {
  providerApiBaseUrl,
  resolveRequestOptions,
  type ProviderApiConfig,
  type ProviderRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import { FeatureFallback } from '../model/feature-fallback.ts'
import { gitHubApiUrl, isGitHubCloud } from '../model/github-service.ts'
import { nodesOf, type PagedConnection } from '../model/nodes.ts'
import { mayReadEmail, type PullRequestFeatures } from '../model/selections.ts'

export const graphQLPageSize = 100

/** The first release of Enterprise Server that has each field. */
const minimumVersions = { ISSUE_FULL_DATABASE_ID: '3.9.0', PULL_REQUEST_FULL_DATABASE_ID: '3.13.0' }

type Variables = Record<string, unknown>

interface RestRequest {
  method?: string
  query?: Parameters<typeof withQuery>[1]
  headers?: Record<string, string>
  json?: unknown
}

/** One installation with one token, for one method of `GitHubProviderApi`. */
export interface GitHubConnection {
  /** `email` once an answer has shown that the token's scopes allow it, else empty. */
  readonly emailField: string
  rest<Body>(path: string, request?: RestRequest): Promise<ProviderResponse<Body>>
  graphql<Data>(query: string, variables?: Variables): Promise<GraphQLAnswer<Data>>
  requestPullRequestQuery<Data>(
    build: (features: PullRequestFeatures) => string,
    variables: Variables,
  ): Promise<GraphQLAnswer<Data>>
  getEnterpriseVersion(): Promise<number[] | null>
  /** `fullDatabaseId` where the installation has it, else empty. */
  fullDatabaseIdField(feature: keyof typeof minimumVersions): Promise<string>
}

export function createConnections(config: ProviderApiConfig): (options?: ProviderRequestOptions) => GitHubConnection {
  const features = new FeatureFallback()
  const enterpriseVersions = new Map<string, number[]>()
  const tokensWithEmail = new Set<string>()

  return (options = {}) => {
    const { signal, ...credential } = resolveRequestOptions(config, options)
    const baseUrl = providerApiBaseUrl(config, options, gitHubApiUrl)
    const tokenKey = `${baseUrl} ${tokenFingerprint(credential.token ?? '')}`

    const rest: GitHubConnection['rest'] = (path, { method, query = {}, headers, json } = {}) =>
      config.request({
        url: withQuery(`${baseUrl}${path}`, query),
        method,
        headers: {
          ...providerAuthHeaders('github', credential),
          ...(json !== undefined && { 'Content-Type': 'application/json' }),
          ...headers,
        },
        body: json === undefined ? undefined : JSON.stringify(json),
        signal,
      })

    async function graphql<Data>(query: string, variables?: Variables) {
      const url = `${baseUrl.replace(/\/v3$/, '')}/graphql`
      const target = { url, headers: providerAuthHeaders('github', credential), signal }
      const { body, headers } = await providerGraphQLRequest<Data>(config, { query, variables }, target)
      if (mayReadEmail(headers['x-oauth-scopes']?.split(/,\s*/))) tokensWithEmail.add(tokenKey)
      else tokensWithEmail.delete(tokenKey)
      return body
    }

    async function getEnterpriseVersion() {
      if (isGitHubCloud(baseUrl)) return null
      if (!enterpriseVersions.has(baseUrl)) {
        const version = (await rest<{ installed_version?: string }>('/meta')).body.installed_version
        if (version)
          enterpriseVersions.set(
            baseUrl,
            version.split('.', 3).map((part) => Number.parseInt(part, 10)),
          )
      }
      return enterpriseVersions.get(baseUrl) ?? null
    }

    return {
      get emailField() {
        return tokensWithEmail.has(tokenKey) ? 'email' : ''
      },
      rest,
      graphql,
      requestPullRequestQuery: (build, variables) =>
        features.requestPullRequestQuery({ baseUrl, token: credential.token }, (enabled) =>
          graphql(build(enabled), variables),
        ),
      getEnterpriseVersion,
      async fullDatabaseIdField(feature) {
        const version = await getEnterpriseVersion()
        return !version || compareVersions(version.join('.'), minimumVersions[feature]) >= 0 ? 'fullDatabaseId' : ''
      },
    }
  }
}

/** The part of an answer that a method needs, or its failure. The errors travel with it, for the facade to judge. */
export function required<Value>(
  value: Value | null | undefined,
  { errors }: GraphQLAnswer<unknown>,
  message: string,
): Value {
  if (value !== null && value !== undefined) return value
  // A refusal or a rate limit must not be worded as something that was not found.
  const isMisleading = /not found/.test(message) && errors?.some(({ type }) => type !== 'NOT_FOUND')
  throw new ProviderGraphQLError(isMisleading ? graphQLErrorText(errors) : message, errors)
}

export const toPage = <Node, Item>(
  list: PagedConnection<Node> | null | undefined,
  map: (node: Node) => Item,
): ProviderPage<Item[]> => ({
  data: nodesOf(list).map((node) => map(node)),
  pageInfo: checkGraphQLPageInfo(list?.pageInfo),
})

/** Reads `count` pages at the same time. */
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
