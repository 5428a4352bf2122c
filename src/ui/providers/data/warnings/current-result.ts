import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'
import { useCallback } from 'react'

interface ShownResult {
  data: unknown
  dataUpdatedAt: number
  isPlaceholderData: boolean
}

/** Answers whether what is shown is what the cache holds now, and no placeholder. */
export function useIsCurrentResult(
  queryClient: QueryClient,
  queryKey: QueryKey,
  { data, dataUpdatedAt, isPlaceholderData }: ShownResult,
): () => boolean {
  const hash = hashKey(queryKey)
  return useCallback(() => {
    const state = queryClient.getQueryCache().get(hash)?.state
    return state !== undefined && !isPlaceholderData && state.data === data && state.dataUpdatedAt === dataUpdatedAt
  }, [queryClient, hash, data, dataUpdatedAt, isPlaceholderData])
}
