import { parseJson, recordOf } from '#common/json/read.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'

/** The position of the next page, which callers pass back: `{}`, or the JSON of a provider's cursor or page number. */
export type ProviderPageCursor = string

/** In a request, the cursor of the first page; in an answer, the sign that there is no further one. */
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

/** Reads a page cursor. Any other text stands for the first page. */
export function decodePageCursor(text: string | undefined): { page?: number; cursor?: string } {
  const { type, value } = recordOf(parseJson(text ?? noCursor)) ?? {}
  if (type === 'page' && typeof value === 'number') return { page: value }
  return type === 'cursor' && typeof value === 'string' ? { cursor: value } : {}
}
