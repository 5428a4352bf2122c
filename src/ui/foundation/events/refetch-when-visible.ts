import type { Query, QueryClient, QueryKey } from '@tanstack/react-query'
import type { PageVisibility } from '../cache/page-visibility.ts'

/** Reads everything under the key again that is in use, or as soon as the page is seen. */
export type InvalidateOrDefer = (keyPrefix: QueryKey, matchesData?: (data: unknown) => boolean) => void

/**
 * However fast changes come, a read that is under way is finished first: if each of them began it anew, a slow one would
 * never answer. But it may be older than the change, so it is followed by another.
 */
export function refetchWhenVisible(queryClient: QueryClient, visibility: PageVisibility): InvalidateOrDefer {
  const cache = queryClient.getQueryCache()
  const deferred = new Map<string, QueryKey>()
  const outdated = new Set<Query>()

  function refresh(query: Query): void {
    if (query.state.fetchStatus === 'fetching') return void outdated.add(query)
    const { queryKey, queryHash } = query
    const isVisible = visibility.isVisible()
    void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: isVisible ? 'active' : 'none' })
    if (!isVisible) deferred.set(queryHash, queryKey)
  }

  cache.subscribe(({ type, query }) => {
    if (type === 'removed') outdated.delete(query)
    else if (type === 'updated' && query.state.fetchStatus !== 'fetching' && outdated.delete(query)) {
      // The library is not yet done with the answer.
      queueMicrotask(() => refresh(query))
    }
  })

  visibility.onVisible(() => {
    const keys = [...deferred.values()]
    deferred.clear()
    // A read that is under way began after the change.
    for (const queryKey of keys) {
      void queryClient.refetchQueries({ queryKey, exact: true, type: 'active' }, { cancelRefetch: false })
    }
  })

  return (keyPrefix, matchesData = () => true) => {
    const queries = cache.findAll({ queryKey: keyPrefix, predicate: ({ state }) => matchesData(state.data) })
    for (const query of queries) refresh(query)
  }
}
