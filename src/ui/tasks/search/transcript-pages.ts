/*
 * Offers a search over all conversations as a list of pages that grows on demand. The trimmed text
 * and the filters make the cache key, each page brings the cursor for the next, and the query's
 * state is boiled down to a few flags. While a new text is searched, the pages of the one before
 * stay visible.
 */
import { keepPreviousData, useInfiniteQuery } from '@tanstack/react-query'
import { parseTranscriptQuery } from '#common/transcript-search/query.ts'
import type { TranscriptSearchPage, TranscriptSearchRequest } from '#common/transcript-search/records.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

export interface TranscriptSearchPages {
  /** As far as they were asked for. */
  pages: readonly TranscriptSearchPage[]
  status: TranscriptSearchPage['status'] | 'idle'
  /** What is shown is none yet, or that of the text before. */
  pending: boolean
  hasMore: boolean
  fetchingMore: boolean
  fetchMore: () => void
}

const idle: TranscriptSearchPages = {
  pages: [],
  status: 'idle',
  pending: false,
  hasMore: false,
  fetchingMore: false,
  fetchMore() {},
}

/** Searches all conversations. */
export function useTranscriptSearchPages(
  query: string,
  filters: TranscriptSearchRequest['filters'] = {},
  enabled = true,
): TranscriptSearchPages {
  const { agent } = useBackendClient()
  const text = query.trim()
  const isSearchable = parseTranscriptQuery(text).terms.length > 0
  const found = useInfiniteQuery({
    queryKey: queryKeys.transcriptSearchResults(text, filters),
    queryFn: ({ pageParam: cursor, signal }) =>
      withAbortSignal(agent, { signal }).searchTranscripts({ query: text, filters, cursor }),
    initialPageParam: null as string | null,
    // Null ends the list; a cursor is handed to the next `queryFn` call.
    getNextPageParam: ({ nextCursor }) => nextCursor,
    placeholderData: keepPreviousData,
    enabled: enabled && isSearchable,
  })
  const { data, fetchNextPage, hasNextPage, isFetchNextPageError, isFetchingNextPage, isPending } = found
  // Stands after the hooks, which have to run in every render. Pages still held from an earlier
  // search are hidden here.
  if (!enabled) return idle
  if (!isSearchable) return { ...idle, status: 'too-short' }
  const pages = data?.pages ?? []
  return {
    pages,
    status: pages.at(-1)?.status ?? 'idle',
    pending: isPending || found.isPlaceholderData,
    // After a failure, the end of the list would ask for the same page again and again.
    hasMore: hasNextPage && !isFetchNextPageError,
    fetchingMore: isFetchingNextPage,
    fetchMore() {
      // Repeated calls during a fetch ask for nothing more. After a failure `hasMore` is false,
      // yet calling this tries the page again.
      if (hasNextPage && !isFetchingNextPage) void fetchNextPage()
    },
  }
}
