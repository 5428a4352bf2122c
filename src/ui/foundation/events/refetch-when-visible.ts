import type { Query, QueryClient, QueryKey } from '@tanstack/react-query'
import type { PageVisibility } from '../cache/page-visibility.ts'

export interface VisibleRefetch {
  /** Makes a read again where it is in use, or as soon as the page is seen. */
  refresh: (query: Query) => void
  /** Refreshes everything under the key. */
  invalidateOrDefer: InvalidateOrDefer
}

export type InvalidateOrDefer = (keyPrefix: QueryKey, matchesData?: (data: unknown) => boolean) => void

/**
 * However fast changes come, a read that is under way is finished first: if each of them began it anew, a slow one would
 * never answer. But it may be older than the change, so it is followed by another.
 */
export function refetchWhenVisible(queryClient: QueryClient, visibility: PageVisibility): VisibleRefetch {
  const cache = queryClient.getQueryCache()
  const deferred = new Set<Query>()
  const outdated = new Set<Query>()

  // Not through the client: to find one read, it compares the keys of all, and a page can have thousands to refresh.
  function read(query: Query): void {
    // Whoever uses the read is shown its failure.
    if (query.isActive()) query.fetch().catch(() => {})
  }

  function refresh(query: Query): void {
    if (query.state.fetchStatus === 'fetching') return void outdated.add(query)
    query.invalidate()
    if (visibility.isVisible()) read(query)
    else deferred.add(query)
  }

  cache.subscribe(({ type, query }) => {
    if (type === 'removed') {
      outdated.delete(query)
      deferred.delete(query)
    } else if (type === 'updated' && query.state.fetchStatus !== 'fetching' && outdated.delete(query)) {
      // The library is not yet done with the answer.
      queueMicrotask(() => refresh(query))
    }
  })

  visibility.onVisible(() => {
    const queries = [...deferred]
    deferred.clear()
    // A read that is under way began after the change, and is joined.
    queries.forEach(read)
  })

  return {
    refresh,
    invalidateOrDefer(keyPrefix, matchesData = () => true) {
      cache.findAll({ queryKey: keyPrefix, predicate: ({ state }) => matchesData(state.data) }).forEach(refresh)
    },
  }
}
