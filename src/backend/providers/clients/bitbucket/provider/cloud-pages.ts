/*
 * Reads one page of a Bitbucket Cloud list and maps its rows, either by page number or by a cursor
 * taken from the answer's `next` link.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import { withQuery } from '#backend/providers/clients/core/addresses.ts'
import type { BitbucketPage } from '../model/cloud-wire.ts'
import { nextPageOf } from '../model/pages.ts'
import type { BitbucketConnection } from './connection.ts'

export const commonPageSize = 100

type Query = Parameters<typeof withQuery>[1]

export async function readNumberedPage<Raw, Row>(
  connection: BitbucketConnection,
  route: string,
  { page = 1, ...query }: Query & { page?: number },
  map: (raw: Raw) => Row,
): Promise<ProviderPage<Row[]>> {
  const answer = await connection.get<BitbucketPage<Raw>>(withQuery(route, { page, ...query }))
  // The page just asked for goes along with the answer, and a null result marks the end of the
  // list.
  const nextPage = nextPageOf(answer, page)
  return { data: answer.values.map((raw) => map(raw)), pageInfo: { hasNextPage: nextPage !== null, nextPage } }
}

/** For lists whose position is no number. `cursorKey` is the query key that carries it. */
export async function readCursorPage<Raw, Row>(
  connection: BitbucketConnection,
  route: string,
  query: Query,
  cursorKey: string,
  map: (raw: Raw) => Row,
): Promise<ProviderPage<Row[]>> {
  const { values, next } = await connection.get<BitbucketPage<Raw>>(withQuery(route, query))
  // With cursorKey "after", a link ending in ?after=abc gives "abc". URL.parse returns null
  // instead of throwing, so a missing or malformed link gives a null cursor.
  const endCursor = URL.parse(next ?? '')?.searchParams.get(cursorKey) ?? null
  return { data: values.map((raw) => map(raw)), pageInfo: { hasNextPage: Boolean(next), endCursor } }
}
