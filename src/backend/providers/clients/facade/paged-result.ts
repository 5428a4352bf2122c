/*
 * Translates between the facade's page cursor and the paging fields that an operation takes. The
 * incoming cursor is decoded to a page number or provider cursor and merged into the input for
 * `readPage`; the `pageInfo` of the answer is then encoded as the next cursor. `more` is true only
 * if that cursor is usable and differs from the one passed in.
 */
import type { ProviderPage } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { PagingInput } from './descriptor.ts'
import { decodePageCursor, encodePageCursor, isUsableCursor, noCursor, type PagedResult } from './page-cursor.ts'

/** Reads one page, and turns the provider's own paging into a page cursor. */
export async function readPagedResult<Input extends PagingInput, Item>(
  input: Input,
  cursor: string = noCursor,
  readPage: (input: Input) => Promise<ProviderPage<Item[]> | undefined>,
): Promise<PagedResult<Item>> {
  const { page, pageSize, cursor: _, ...rest } = input
  const position = decodePageCursor(cursor)
  // An explicit `page` replaces a page number from the cursor, but a provider cursor beats both:
  // page 3 with a cursor for page 5 sends 3, with one for 'abc' it sends 'abc'.
  const paging = page !== undefined && position.cursor === undefined ? { page } : position
  const size = pageSize !== undefined && { pageSize, maxPageSize: pageSize }
  const answer = await readPage({ ...rest, ...paging, ...size } as Input)

  if (!answer) {
    // No answer for the first page is a plain empty list. Further on it leaves a gap, so the
    // result is marked as partial.
    if (!isUsableCursor(cursor) && (page ?? 1) <= 1) return { values: [] }
    return {
      values: [],
      paging: { cursor: noCursor, more: false, truncated: true },
      metadata: { completeness: 'partial' },
    }
  }

  const { hasNextPage = false, endCursor, nextPage, currentPage, totalPages, totalCount } = answer.pageInfo ?? {}
  const next = endCursor ?? nextPage ?? undefined
  const nextCursor = next === undefined ? noCursor : encodePageCursor(next)
  // Following a missing or unchanged cursor would read the same rows again, so the list ends here
  // as partial.
  const isStalled = hasNextPage && (nextCursor === noCursor || nextCursor === cursor)
  const metadata = isStalled ? mergeCompleteness(answer.metadata, { completeness: 'partial' }) : answer.metadata
  return {
    values: answer.data,
    paging: {
      cursor: nextCursor,
      more: hasNextPage && !isStalled,
      ...(metadata && metadata.completeness !== 'complete' && { truncated: true }),
      page: currentPage,
      pageSize,
      nextPage,
      totalPages,
      totalCount,
    },
    ...(metadata && { metadata }),
  }
}
