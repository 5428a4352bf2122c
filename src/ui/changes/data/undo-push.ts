import { skipToken, useQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { createExpectedOutcomeStore } from './expected-outcomes.ts'

/** The record of an undone push that may be tried again. It outlives the view that wrote it, but not the page. */
export function useUndoPushRetry<Retry extends object>(repoPath: string, branch: string) {
  const queryClient = useQueryClient()
  const queryKey = queryKeys.syncUndoPushRetry(repoPath, branch)
  const { data } = useQuery<Retry | null>({ queryKey, queryFn: skipToken, staleTime: Infinity, gcTime: Infinity })
  return {
    retry: data ?? undefined,
    setRetry: (retry: Retry | undefined): void => {
      queryClient.setQueryDefaults(queryKey, { gcTime: Infinity })
      queryClient.setQueryData(queryKey, retry ?? null)
    },
  }
}

/** The page's undone pushes whose effect isn't seen yet. */
export const undoPushOutcomes = createExpectedOutcomeStore()

/** `observed` is what the view sees now, in the words of what `begin` was told to expect. @uncalled */
export function useUndoPushRetryState(key: string | undefined, observed: string | undefined) {
  const read = () => (key === undefined ? undefined : undoPushOutcomes.read(key))
  const entry = useSyncExternalStore(undoPushOutcomes.subscribe, read)
  useEffect(() => {
    if (key !== undefined) undoPushOutcomes.settle(key, observed)
  }, [key, observed, entry])
  const dismissFailure = useCallback(() => {
    if (key !== undefined) undoPushOutcomes.dismissFailure(key)
  }, [key])
  const failure = entry?.failure ?? null
  const isSeen = entry?.expected !== undefined && entry.expected === observed
  return { pending: entry !== undefined && failure === null && !isSeen, failure, dismissFailure }
}
