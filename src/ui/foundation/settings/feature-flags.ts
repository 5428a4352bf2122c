import { useQuery } from '@tanstack/react-query'
import { queryKeys } from '../cache/query-keys.ts'
import { useBackendClient } from '../client/backend-client.ts'

/** Whoever waits for a flag goes on without it then. */
const longestWaitMs = 3_000

/**
 * Whether a feature is on; undefined until that is known. It is on unless somebody has turned it off: without the service
 * that holds the flags, there are none.
 */
export function useFeatureFlag(key: string, { enabled = true }: { enabled?: boolean } = {}): boolean | undefined {
  const { app } = useBackendClient()
  const { data, isError } = useQuery({
    queryKey: queryKeys.featureFlags(),
    queryFn: () =>
      Promise.race([
        app.listFeatureFlags({ mode: 'anonymous' }),
        new Promise<[]>((resolve) => setTimeout(resolve, longestWaitMs, [])),
      ]),
    enabled,
    staleTime: Infinity,
    retry: false,
  })
  if (!data) return isError ? true : undefined
  return data.find((flag) => flag.key === key)?.enabled ?? true
}
