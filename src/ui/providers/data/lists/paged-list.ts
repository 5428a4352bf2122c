import type { InfiniteData, QueryClient, QueryKey } from '@tanstack/react-query'
import type { PageAnswer } from '#common/providers/read-answers.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'

/** Names a page of a list. The cursor is that of the page before. */
export interface PageRequest {
  page: number
  cursor?: string
}

export type PagedList<Page> = InfiniteData<Page, PageRequest>

export const firstPageRequest: PageRequest = { page: 1 }

export const nextPageRequest = ({ cursor, hasMore, page }: PageAnswer): PageRequest | undefined =>
  hasMore ? { page: page.currentPage + 1, ...(cursor && { cursor }) } : undefined

export const pageKeyOf = ({ page, cursor }: PageRequest): string => JSON.stringify([page, cursor ?? null])

export const isPagedList = (data: unknown): data is PagedList<unknown> =>
  typeof data === 'object' && data !== null && 'pages' in data && 'pageParams' in data && Array.isArray(data.pages)

export const cutPages = <Page>(list: PagedList<Page>, count: number): PagedList<Page> =>
  list.pages.length <= count ? list : { pages: list.pages.slice(0, count), pageParams: list.pageParams.slice(0, count) }

/** What follows the first page is read again as soon as somebody scrolls there, and not all at once. */
export function resetPaging(queryClient: QueryClient, queryKey: QueryKey): void {
  const state = queryClient.getQueryState(queryKey)
  if (!isPagedList(state?.data) || state.data.pages.length < 2) return
  queryClient.setQueryData(queryKey, cutPages(state.data, 1), { updatedAt: state.dataUpdatedAt })
}

/** Before a list is made stale: an older read that is under way must not be its next answer. */
export function resetProviderList(queryClient: QueryClient, queryKey: QueryKey): void {
  void cancelRead(queryClient, queryKey)
  resetPaging(queryClient, queryKey)
}
