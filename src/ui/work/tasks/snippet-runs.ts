import { useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/**
 * The commands from a session's conversation that the person has run, the oldest first. Events keep the list current.
 */
export const useSessionSnippetRuns = (sessionId: string | undefined, enabled = true) => {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.sessionSnippetRuns(sessionId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listSessionSnippetRuns(sessionId ?? ''),
    enabled: enabled && Boolean(sessionId),
    staleTime: Infinity,
    refetchOnWindowFocus: false,
  })
}
