import { QueryObserver, type Query, type QueryClient, type QueryObserverOptions } from '@tanstack/react-query'

// oxlint-disable-next-line typescript/no-explicit-any -- each query answers something else
export type KeptQuery = QueryObserverOptions<any, any, any, any, any>

/** Keeps queries read and up to date that no component observes. */
export interface QueryKeeper {
  /** Reads these, and lets go of all others. */
  keep(queries: readonly KeptQuery[]): void
}

const ignore = () => {}
/** How many queries begin together. A page that starts thousands in one go stands still for a second. */
const atOnce = 100
const pauseMs = 20

/**
 * A query is read anew when it always would be. But the library has a timer for each observer that only tells when its
 * result has grown old, and thousands of them go off while somebody types or scrolls.
 */
function withoutAgeTimer(options: KeptQuery): KeptQuery {
  const { staleTime } = options
  if (typeof staleTime !== 'number') return options
  const ifOld = (query: Query) => query.isStaleByTime(staleTime) && 'always'
  return { refetchOnMount: ifOld, refetchOnWindowFocus: ifOld, ...options, staleTime: Infinity }
}

export function createQueryKeeper(queryClient: QueryClient): QueryKeeper {
  let kept = new Map<string, () => void>()
  let waiting = new Map<string, KeptQuery>()
  let timer: ReturnType<typeof setTimeout> | undefined
  const startSome = () => {
    for (const [hash, options] of waiting.entries().take(atOnce)) {
      // Its result is read from the cache.
      const quiet = { ...withoutAgeTimer(options), notifyOnChangeProps: [] }
      kept.set(hash, new QueryObserver(queryClient, quiet).subscribe(ignore))
      waiting.delete(hash)
    }
    timer = waiting.size > 0 ? setTimeout(startSome, pauseMs) : undefined
  }
  return {
    keep(queries) {
      const before = kept
      kept = new Map()
      waiting = new Map()
      for (const query of queries) {
        const options = queryClient.defaultQueryOptions(query)
        const hash = options.queryHash!
        // Another observer would take the place of the first one, which nobody could release any more.
        if (kept.has(hash)) continue
        const release = before.get(hash)
        if (release) kept.set(hash, release)
        else waiting.set(hash, options)
        before.delete(hash)
      }
      for (const release of before.values()) release()
      if (timer === undefined) startSome()
    },
  }
}
