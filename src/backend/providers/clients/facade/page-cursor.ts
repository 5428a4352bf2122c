import { parseJson, recordOf } from '#common/json/read.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'

/** What callers hand back for the next page: `{}`, or the JSON of a provider's cursor or page number. */
export type ProviderPageCursor = string

/** As a request it means the first page, in an answer that there is no further one. */
export const noCursor: ProviderPageCursor = '{}'

export interface Paging {
  cursor: ProviderPageCursor
  more: boolean
  truncated?: boolean
  page?: number
  pageSize?: number
  nextPage?: number | null
  totalPages?: number
  totalCount?: number
}

export interface PagedResult<Item> {
  values: Item[]
  paging?: Paging
  metadata?: ProviderReadMetadata
  truncated?: boolean
}

export const isUsableCursor = (cursor: string | undefined): cursor is string => Boolean(cursor) && cursor !== noCursor

export const encodePageCursor = (value: string | number): ProviderPageCursor =>
  JSON.stringify({ value, type: typeof value === 'number' ? 'page' : 'cursor' })

/** A text that is no page cursor names the first page. */
export function decodePageCursor(text: string | undefined): { page?: number; cursor?: string } {
  const { type, value } = recordOf(parseJson(text ?? noCursor)) ?? {}
  if (type === 'page' && typeof value === 'number') return { page: value }
  return type === 'cursor' && typeof value === 'string' ? { cursor: value } : {}
}
