import { hashKey, type QueryClient } from '@tanstack/react-query'
import type { SessionRecord } from '#common/session/record.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'

/** Sessions are listed before their agents run. Answers what ends the wait. */
export function whenSessionListed(queryClient: QueryClient, sessionId: string, onListed: () => void): () => void {
  const queryKey = queryKeys.agentSessions()
  const hash = hashKey(queryKey)
  const stop = queryClient.getQueryCache().subscribe(({ query }) => {
    if (query.queryHash !== hash) return
    const sessions = queryClient.getQueryData<readonly SessionRecord[]>(queryKey)
    if (!sessions?.some(({ id }) => id === sessionId)) return
    stop()
    // The cache is still telling others of the change.
    queueMicrotask(onListed)
  })
  return stop
}
