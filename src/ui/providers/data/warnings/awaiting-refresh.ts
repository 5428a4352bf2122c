import { hashKey, useQueryClient, type QueryClient, type QueryKey } from '@tanstack/react-query'
import { useSyncExternalStore } from 'react'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'

interface RefreshRegistry {
  /**
   * Which reads are waited for, by query hash. Whoever still waits may see a read end that began before the refresh was
   * asked for.
   */
  entries: Map<string, 'waiting' | 'fetching'>
  listeners: ListenerSet<void>
}

const registries = new WeakMap<QueryClient, RefreshRegistry>()

const registryOf = (queryClient: QueryClient): RefreshRegistry =>
  registries.getOrInsertComputed(queryClient, () => {
    const registry: RefreshRegistry = { entries: new Map(), listeners: new ListenerSet() }
    watchFetchingQueries(queryClient, registry)
    return registry
  })

function watchFetchingQueries(queryClient: QueryClient, { entries, listeners }: RefreshRegistry): void {
  queryClient.getQueryCache().subscribe(({ type, query }) => {
    const entry = entries.get(query.queryHash)
    if (!entry) return
    const isFetching = query.state.fetchStatus === 'fetching'
    if (type === 'removed' || (entry === 'fetching' && !isFetching)) {
      entries.delete(query.queryHash)
      listeners.call()
    } else if (isFetching) entries.set(query.queryHash, 'fetching')
  })
}

/** The query was asked to be read anew, and hasn't answered yet. */
export function awaitRefresh(queryClient: QueryClient, queryHash: string): void {
  const { entries, listeners } = registryOf(queryClient)
  entries.set(queryHash, 'waiting')
  listeners.call()
}

/** Whether a refresh of the read is still to be answered. @uncalled */
export function useQueryAwaitingRefresh(queryKey: QueryKey): boolean {
  const { entries, listeners } = registryOf(useQueryClient())
  const hash = hashKey(queryKey)
  return useSyncExternalStore(listeners.add, () => entries.has(hash))
}
