import {
  notifyManager,
  QueriesObserver,
  replaceEqualDeep,
  useIsRestoring,
  useQueryClient,
  type QueryClient,
  type QueryObserverOptions,
  type QueryObserverResult,
} from '@tanstack/react-query'
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'

// oxlint-disable-next-line typescript/no-explicit-any -- each query answers something else
type AnyQuery = QueryObserverOptions<any, any, any, any, any>
type Combine<Value> = (results: QueryObserverResult[]) => Value

interface LastRead {
  key: string
  combine: Combine<unknown>
  result: readonly QueryObserverResult[]
  value: unknown
}

/** Watches many reads at once. The same answers combine to the same object. */
class CombinedQueriesObserver {
  readonly #observer: QueriesObserver
  #last: LastRead | undefined

  constructor(queryClient: QueryClient, queries: readonly AnyQuery[]) {
    this.#observer = new QueriesObserver(queryClient, [...queries])
  }

  setQueries(queries: readonly AnyQuery[]): void {
    this.#observer.setQueries([...queries])
  }

  /** Answers that come together are told of once. */
  subscribe(listener: () => void): () => void {
    return this.#observer.subscribe(notifyManager.batchCalls(listener))
  }

  read<Value>(queries: readonly AnyQuery[], combine: Combine<Value>): Value {
    const key = queries.map(({ queryHash }) => queryHash).join('\n')
    const result = this.#observer.getCurrentResult()
    const last = this.#last
    if (last && last.key === key && last.combine === combine && last.result === result) return last.value as Value
    const [found] = this.#observer.getOptimisticResult([...queries], undefined)
    const value = replaceEqualDeep(last?.value, combine(found))
    this.#last = { key, combine, result, value }
    return value as Value
  }
}

/**
 * One value out of many reads. It changes only where an answer did. Give it a `combine` that stays the same function: a
 * new one combines everything anew.
 */
export function useCombinedQueries<Value>(options: readonly AnyQuery[], combine: Combine<Value>): Value {
  const queryClient = useQueryClient()
  const isRestoring = useIsRestoring()
  const queries = options.map((query) => ({
    ...queryClient.defaultQueryOptions(query),
    _optimisticResults: isRestoring ? ('isRestoring' as const) : ('optimistic' as const),
  }))
  const [observer] = useState(() => new CombinedQueriesObserver(queryClient, queries))
  const subscribe = useCallback(
    (listener: () => void) => (isRestoring ? () => {} : observer.subscribe(listener)),
    [observer, isRestoring],
  )
  const read = () => observer.read(queries, combine)
  const value = useSyncExternalStore(subscribe, read, read)
  useEffect(() => observer.setQueries(queries))
  return value
}
