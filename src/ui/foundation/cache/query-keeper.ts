import { QueryObserver, type QueryClient, type QueryObserverOptions } from '@tanstack/react-query'

// oxlint-disable-next-line typescript/no-explicit-any -- each query answers something else
export type KeptQuery = QueryObserverOptions<any, any, any, any, any>

/** Keeps queries read and up to date that no component observes. */
export interface QueryKeeper {
  /** Reads these, and lets go of all others. */
  keep(queries: readonly KeptQuery[]): void
}

const ignore = () => {}

export function createQueryKeeper(queryClient: QueryClient): QueryKeeper {
  let kept = new Map<string, () => void>()
  return {
    keep(queries) {
      const before = kept
      kept = new Map()
      for (const query of queries) {
        const options = queryClient.defaultQueryOptions(query)
        const hash = options.queryHash!
        if (kept.has(hash)) continue
        // Its result is read from the cache.
        const release =
          before.get(hash) ?? new QueryObserver(queryClient, { ...options, notifyOnChangeProps: [] }).subscribe(ignore)
        kept.set(hash, release)
        before.delete(hash)
      }
      for (const release of before.values()) release()
    },
  }
}
