import type { Query, QueryClient } from '@tanstack/react-query'

/** What some thirty tasks have shown. A person who comes back to one of them finds it at once. */
const mostLeft = 500

/**
 * Somebody who goes through hundreds of tasks would otherwise keep the transcripts of them all until their time is up. Goes by
 * number, oldest first. What a page showed together goes together: the dashboard alone reads more than `mostLeft`.
 */
export function forgetLongLeftReads(queryClient: QueryClient): void {
  const cache = queryClient.getQueryCache()
  /** The reads that nobody shows any more, in the order in which they were left, with the moment of it. */
  const left = new Map<Query, object>()
  let moment: object | undefined

  function forgetOldest() {
    moment = undefined
    for (const group of Map.groupBy(left, ([, leftAt]) => leftAt).values()) {
      if (left.size - group.length < mostLeft) break
      for (const [query] of group) {
        left.delete(query)
        if (isSpare(query)) cache.remove(query)
      }
    }
  }

  cache.subscribe(({ type, query }) => {
    if (type === 'observerAdded' || type === 'removed') left.delete(query)
    // A panel that was hidden goes on with the read that it had, and events must still find that.
    if (type === 'observerAdded' && !cache.get(query.queryHash)) cache.add(query)
    if (type !== 'observerRemoved' || query.getObserversCount() > 0) return
    if (!moment) {
      moment = {}
      setTimeout(forgetOldest)
    }
    left.delete(query)
    left.set(query, moment)
  })
}

/** What was written to stay for good may be known nowhere else. */
const isSpare = ({ state, gcTime }: Query) =>
  state.fetchStatus === 'idle' && (state.data === undefined || Number.isFinite(gcTime))
