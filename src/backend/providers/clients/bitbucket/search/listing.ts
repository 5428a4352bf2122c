import { isPositiveInteger } from '#common/json/checks.ts'
import { withQuery } from '#backend/providers/clients/core/addresses.ts'
import { sessionAuthorization } from '#backend/providers/clients/core/authorization.ts'
import type { ProviderRequestFunction } from '#backend/providers/clients/core/request.ts'
import type { TokenWithInfo } from '#backend/providers/clients/core/token.ts'
import type { ServerPage } from '../model/server-wire.ts'

/** One Bitbucket Data Center, as one connection reaches it. */
export interface DataCenter {
  request: ProviderRequestFunction
  token: TokenWithInfo
  /** The base of the REST API. */
  baseUrl: string
  /** The connection's id. Cursors are valid for this connection only. */
  connectionId: string
  signal?: AbortSignal
}

export const isUsableName = (name: string): boolean => !['', '.', '..'].includes(name)

/** Reads a page of a list. `stalled`: the list says that it has more, but not where. */
export async function readListingPage<Raw>(
  { request, token, signal }: DataCenter,
  listing: string,
  query: Parameters<typeof withQuery>[1] & { start: number },
  invalidText: string,
): Promise<{ rows: Raw[]; next: number | null; stalled: boolean }> {
  const { body } = await request<Partial<ServerPage<Raw>> | null>({
    url: withQuery(listing, query),
    headers: { Authorization: sessionAuthorization(token) },
    signal,
  })
  const { values, isLastPage, start, nextPageStart } = body ?? {}
  if (!Array.isArray(values) || typeof isLastPage !== 'boolean' || start !== query.start) throw new Error(invalidText)
  const next = !isLastPage && isPositiveInteger(nextPageStart) && nextPageStart > start ? nextPageStart : null
  return { rows: values, next, stalled: !isLastPage && next === null }
}
