import type { QueryClient, QueryKey } from '@tanstack/react-query'
import type { PageVisibility } from '../cache/page-visibility.ts'

/** Reads everything under the key again that is in use, or as soon as the page is seen. */
export type InvalidateOrDefer = (keyPrefix: QueryKey, matchesData?: (data: unknown) => boolean) => void

export function refetchWhenVisible(queryClient: QueryClient, visibility: PageVisibility): InvalidateOrDefer {
  const deferred = new Map<string, QueryKey>()
  // A read that is under way is left alone: it began after the change, or the next one comes soon.
  const keepRunning = { cancelRefetch: false }

  visibility.onVisible(() => {
    const keys = [...deferred.values()]
    deferred.clear()
    for (const queryKey of keys) void queryClient.refetchQueries({ queryKey, exact: true, type: 'active' }, keepRunning)
  })

  return (keyPrefix, matchesData = () => true) => {
    const isVisible = visibility.isVisible()
    const queries = queryClient.getQueryCache().findAll({
      queryKey: keyPrefix,
      predicate: ({ state }) => matchesData(state.data),
    })
    for (const { queryKey, queryHash } of queries) {
      const refetchType = isVisible ? 'active' : 'none'
      void queryClient.invalidateQueries({ queryKey, exact: true, refetchType }, keepRunning)
      if (!isVisible) deferred.set(queryHash, queryKey)
    }
  }
}
