import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { InSessionMatches, TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import { parseInSessionQuery } from '#common/transcript-search/query.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

/** How long search results stay in the cache, while somebody steps through them. */
const keepMatchesMs = 60_000

/** Whether the back end's search index is ready. Events keep it current. */
export function useTranscriptSearchStatus(enabled: boolean): TranscriptSearchStatus | undefined {
  const { agent } = useBackendClient()
  const { data } = useQuery({
    queryKey: queryKeys.transcriptSearchStatus(),
    queryFn: () => agent.transcriptSearchStatus(),
    staleTime: Infinity,
    enabled,
  })
  return data
}

/**
 * For views that search conversations: tells the back end to build its search index, which it doesn't before somebody
 * searches.
 */
export function useTranscriptSearchOpened(isSearching = true): void {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  useEffect(() => {
    if (!isSearching) return
    const opening = agent
      .transcriptSearchOpened()
      .then(() => queryClient.invalidateQueries({ queryKey: queryKeys.transcriptSearchStatus() }))
    logFailure('opening the search of conversations', opening)
  }, [agent, queryClient, isSearching])
}

/** Finds a text in a whole conversation, also in messages that aren't loaded. Undefined while the index isn't ready. */
export function useSessionTranscriptSearch(
  sessionId: string,
  query: string,
  enabled: boolean,
): InSessionMatches | undefined {
  const { agent } = useBackendClient()
  const text = query.trim()
  const status = useTranscriptSearchStatus(enabled)
  const canAsk = enabled && status !== undefined && status.available && status.activated
  const { data } = useQuery({
    queryKey: queryKeys.sessionTranscriptMatches(sessionId, text),
    queryFn: () => agent.searchSessionTranscript(sessionId, text),
    enabled: canAsk && parseInSessionQuery(text) !== null,
    staleTime: 0,
    gcTime: keepMatchesMs,
  })
  return canAsk ? data : undefined
}
