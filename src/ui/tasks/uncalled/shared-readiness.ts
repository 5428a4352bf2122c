import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { createPageValue, usePageValue, type PageValue } from '#ui/foundation/page-value.ts'

const readyInputs = new WeakMap<QueryClient, PageValue<ReadonlySet<string>>>()

interface ReadinessOptions {
  data: unknown
  isLoading: boolean
  /** The view also needs what remotes answer. */
  readsRemotes: boolean
  /** The names of what the view is made from. */
  inputs: readonly string[]
}

/** Whether a view has what it needs. Once one was ready, another one over the same inputs is ready at once. */
export function useSharedReadiness({ data, isLoading, readsRemotes, inputs }: ReadinessOptions): boolean {
  const queryClient = useQueryClient()
  const store = readyInputs.getOrInsertComputed(queryClient, () => createPageValue<ReadonlySet<string>>(new Set()))
  const known = usePageValue(store)
  const key = `${readsRemotes ? 'read' : 'unread'}:${inputs.toSorted().join(' ')}`
  const isReady = !isLoading && (data !== undefined || known.has(key))
  useEffect(() => {
    if (isReady && !store.read().has(key)) store.set(new Set([...store.read(), key]))
  }, [isReady, key, store])
  return isReady
}
