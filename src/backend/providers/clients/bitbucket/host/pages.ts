import type { ProviderPage } from '#common/providers/provider-records.ts'
import { withQuery } from '#backend/providers/clients/core/addresses.ts'
import type { BitbucketPage } from '../model/cloud-wire.ts'
import { type BitbucketRead, readAt } from './read.ts'

export const commonPageSize = 100

type Query = Parameters<typeof withQuery>[1]

/**
 * The number of the page that the `next` link leads to; null on the last one. The link is never followed as it stands: it
 * would get the token wherever it leads.
 */
export function nextPageOf({ next, page: answered }: Partial<BitbucketPage<unknown>>, asked: number): number | null {
  if (!next) return null
  const named = Number(URL.parse(next)?.searchParams.get('page') ?? Number.NaN)
  return Number.isInteger(named) ? named : (answered ?? asked) + 1
}

export const listPage = <Raw, Row>(
  route: string,
  { page = 1, ...query }: Query & { page?: number },
  map: (raw: Raw) => Row,
): BitbucketRead<ProviderPage<Row[]>> =>
  readAt(withQuery(route, { page, ...query }), (answer: BitbucketPage<Raw>) => {
    const nextPage = nextPageOf(answer, page)
    return { data: answer.values.map((raw) => map(raw)), pageInfo: { hasNextPage: nextPage !== null, nextPage } }
  })

/** A page of a list whose position isn't a number. `cursorKey` is the query key for the position. */
export const listPageAt = <Raw, Row>(
  route: string,
  query: Query,
  cursorKey: string,
  map: (raw: Raw) => Row,
): BitbucketRead<ProviderPage<Row[]>> =>
  readAt(withQuery(route, query), ({ values, next }: BitbucketPage<Raw>) => {
    const endCursor = URL.parse(next ?? '')?.searchParams.get(cursorKey) ?? null
    return { data: values.map((raw) => map(raw)), pageInfo: { hasNextPage: Boolean(next), endCursor } }
  })
