import type { ProviderPageInfo } from '#common/providers/provider-records.ts'
import type { GraphQLErrorEntry } from './errors.ts'
import type { ProviderApiConfig } from './request.ts'
import type { ProviderResponse } from './response.ts'

export interface GraphQLOperation {
  query: string
  variables?: Record<string, unknown>
}

export interface GraphQLAnswer<Data> {
  data?: Data | null
  errors?: GraphQLErrorEntry[]
}

/**
 * Sends a GraphQL request. Errors in the answer do not make it fail; the caller judges them. `headers` carries the
 * authorization.
 */
export async function providerGraphQLRequest<Data>(
  { request }: Pick<ProviderApiConfig, 'request'>,
  { query, variables }: GraphQLOperation,
  { url, headers, signal }: { url: string; headers: Record<string, string>; signal?: AbortSignal },
): Promise<ProviderResponse<GraphQLAnswer<Data>>> {
  return request({
    url,
    method: 'POST',
    headers: { ...headers, 'Content-Type': 'application/json' },
    body: JSON.stringify({ query, variables }),
    signal,
  })
}

/** The texts of GraphQL errors; empty for an answer without errors. */
export const graphQLErrorText = (errors: readonly GraphQLErrorEntry[] | null | undefined): string =>
  (errors ?? []).map(({ message }) => message).join(', ')

/** The page info of a GraphQL list in the form of a page by cursor. A missing list has no next page. */
export function checkGraphQLPageInfo(
  pageInfo: { hasNextPage?: boolean | null; endCursor?: string | null } | null | undefined,
): ProviderPageInfo {
  return { hasNextPage: pageInfo?.hasNextPage === true, endCursor: pageInfo?.endCursor ?? null }
}
