import { useQuery } from '@tanstack/react-query'
import type { InSessionMatches, TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import { parseInSessionQuery } from '#common/transcript-search/query.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** What was found is worth keeping while somebody steps through it. */
const keepMatchesMs = 60_000

/** Pushed events keep it current. */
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

/** Where a text stands in the whole conversation, loaded or not; nothing while the index can't tell. */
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
