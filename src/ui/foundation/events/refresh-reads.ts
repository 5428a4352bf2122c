import type { Query, QueryClient } from '@tanstack/react-query'
import type { InvalidateOrDefer } from './refetch-when-visible.ts'

/**
 * Reads a query again after a change, however fast the changes come. A read that is under way may be older than the change,
 * but it is finished first: if each change began it anew, a slow one would never answer.
 */
export function createReadRefresher(queryClient: QueryClient, invalidateOrDefer: InvalidateOrDefer) {
  const outdated = new Set<Query>()

  queryClient.getQueryCache().subscribe(({ type, query }) => {
    if (type === 'removed') outdated.delete(query)
    else if (type === 'updated' && query.state.fetchStatus !== 'fetching' && outdated.delete(query)) {
      // The library is not yet done with the answer.
      queueMicrotask(() => invalidateOrDefer(query.queryKey))
    }
  })

  return (query: Query): void => {
    if (query.state.fetchStatus === 'fetching') outdated.add(query)
    else invalidateOrDefer(query.queryKey)
  }
}
