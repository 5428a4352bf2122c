import { finiteNumberOf, parseJson, recordOf } from '#common/json/read.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { isUsableCursor, type PagedResult, type Paging } from '#backend/providers/clients/facade/page-cursor.ts'
import type { ReadAnswer, ReadReport } from './read-report.ts'

export interface PageRequest {
  /** The page's number, counted from 1. Without a cursor, the pages before it are read to find it. */
  page?: number
  cursor?: string
  itemsPerPage?: number
}

export interface PageAnswer<Item> extends ReadAnswer<Item> {
  page: { currentPage: number; itemsPerPage: number; truncated?: boolean }
  hasMore: boolean
  cursor?: string
  requestFailed?: boolean
  /** Set when the provider announced more rows but no way to read them. */
  unexpectedGap?: boolean
}

export interface NormalizedPaging {
  page: { currentPage: number; itemsPerPage: number }
  hasMore: boolean
  cursor: string | undefined
  truncated: boolean
}

export const requestedPageOf = ({ page = 1 }: PageRequest): number => (page >= 1 ? Math.trunc(page) : 1)

export function normalizePaging(itemsPerPage: number, paging: Partial<Paging> | undefined): NormalizedPaging {
  const { type, cursors, page } = recordOf(parseJson(paging?.cursor ?? '')) ?? {}
  const isKnownCursor = type === 'cursor' || type === 'page' || cursors !== undefined
  const currentPage = paging?.page ?? (cursors === undefined ? undefined : finiteNumberOf(page)) ?? 1
  return {
    page: { currentPage: Math.max(1, currentPage), itemsPerPage: paging?.pageSize ?? itemsPerPage },
    hasMore: paging?.more ?? false,
    cursor: isKnownCursor ? paging?.cursor : undefined,
    truncated: paging?.truncated ?? false,
  }
}

/** The position of a page in any list. */
export interface PagePosition {
  hasMore: boolean
  cursor?: string
  truncated?: boolean
}

export interface ItemPage<Item> extends PagePosition {
  values: Item[]
  metadata?: ProviderReadMetadata
}

export function toItemPage<Item>({ values, paging, metadata, truncated }: PagedResult<Item>): ItemPage<Item> {
  const position = normalizePaging(values.length, paging)
  return {
    values,
    metadata,
    hasMore: position.hasMore,
    cursor: position.cursor,
    truncated: position.truncated || truncated,
  }
}

interface CatchUpOptions<Page> {
  requestedPage: number
  /** The cursor with which the first page was read. If there is one, that page is the requested one. */
  cursor: string | undefined
  /** Reads the next page; undefined when that fails. */
  readNext(cursor: string): Promise<Page | undefined>
  /** Called with every page, also the first. */
  fold(page: Page): void
}

/** Follows cursors from the first page to the requested one. `value` is absent when a page in between has failed. */
export async function catchUpValuePage<Page extends PagePosition>(first: Page, options: CatchUpOptions<Page>) {
  let { cursor } = options
  let reached = isUsableCursor(cursor) ? options.requestedPage : 1
  let truncated = false
  let value: Page | undefined = first
  for (; value; reached++) {
    options.fold(value)
    const next: string | undefined =
      value.hasMore && isUsableCursor(value.cursor) && value.cursor !== cursor ? value.cursor : undefined
    const unexpectedGap = value.hasMore && next === undefined
    truncated ||= value.truncated === true || unexpectedGap
    if (next === undefined || reached >= options.requestedPage) {
      return { value, next, truncated, unexpectedGap, requestedPageMissing: reached < options.requestedPage }
    }
    cursor = next
    value = await options.readNext(cursor)
  }
  return { value, next: undefined, truncated, unexpectedGap: false, requestedPageMissing: true }
}

/** Finds the requested page. One that can't be reached is answered as an empty last page with that number. */
export async function catchUpItemPage<Item>(
  report: ReadReport,
  label: string,
  request: PageRequest,
  readPage: (cursor: string | undefined) => Promise<ItemPage<Item> | undefined>,
): Promise<PageAnswer<Item>> {
  const first = await readPage(request.cursor)
  if (!first) return emptyPage(report, request)
  const { value, next, truncated, unexpectedGap, requestedPageMissing } = await catchUpValuePage(first, {
    requestedPage: requestedPageOf(request),
    cursor: request.cursor,
    readNext: readPage,
    fold: ({ metadata }) => report.addMetadata(metadata),
  })
  if (truncated) report.truncate(label, 'exhausted')
  const page =
    value && !requestedPageMissing
      ? toPageAnswer(report, request, value.values, next)
      : emptyPage<Item>(report, request)
  return unexpectedGap ? { ...page, unexpectedGap } : page
}

export function toPageAnswer<Item>(
  report: ReadReport,
  request: PageRequest,
  items: Item[],
  cursor: string | undefined,
): PageAnswer<Item> {
  return {
    ...report.answer(items),
    page: {
      currentPage: requestedPageOf(request),
      itemsPerPage: request.itemsPerPage ?? items.length,
      ...(report.truncated && { truncated: true }),
    },
    hasMore: cursor !== undefined,
    ...(cursor !== undefined && { cursor }),
    ...(report.fetchFailed && { requestFailed: report.requestFailed }),
  }
}

export const emptyPage = <Item>(report: ReadReport, { page }: PageRequest): PageAnswer<Item> =>
  toPageAnswer<Item>(report, { page }, [], undefined)

/** The empty page for a refused request. */
export function refusedPage<Item>(
  report: ReadReport,
  request: PageRequest,
  refusal: Parameters<ReadReport['fail']>[0],
): PageAnswer<Item> {
  report.fail(refusal)
  return emptyPage(report, request)
}
