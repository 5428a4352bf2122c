import type { Query, QueryClient } from '@tanstack/react-query'
import { recordOf, textOf } from '#common/json/read.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import { onQuerySuccess } from '#ui/foundation/cache/on-query-success.ts'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'

/**
 * Comments that were read with another connection may not be this one's to see. So they all go when the providers are
 * read anew, and those come back whose `readKey` still holds.
 */
export function resetIssueCommentsOnProviderChange(
  queryClient: QueryClient,
  /** Answers the `readKey` of each connection with which the providers read now. */
  readKeysOf: (providerIds: ProviderId[]) => Promise<readonly string[]>,
  onSettled: () => void,
): () => void {
  let generation = 0

  function reset(query: Query) {
    const providerId = queryKeyMatchers.issueCommentsRoot.parse(query.queryKey)?.providerId
    if (!isProviderId(providerId)) return []
    const { data, dataUpdatedAt, fetchStatus } = query.state
    query.reset()
    const readKey = fetchStatus === 'idle' ? textOf(recordOf(data)?.readKey) : undefined
    return [{ query, providerId, data, readKey, dataUpdatedAt, afterReset: query.state }]
  }

  async function resetAll() {
    const mine = ++generation
    const entries = queryClient.getQueryCache().findAll({ queryKey: queryKeys.issueCommentsRoot() }).flatMap(reset)
    if (entries.length === 0) return
    const providerIds = [...new Set(entries.map(({ providerId }) => providerId))]
    const readKeys = await readKeysOf(providerIds).catch((): readonly string[] => [])
    if (mine !== generation) return
    for (const { query, data, readKey, dataUpdatedAt, afterReset } of entries) {
      if (readKey === undefined || !readKeys.includes(readKey) || query.state !== afterReset) continue
      queryClient.setQueryData(query.queryKey, data, { updatedAt: dataUpdatedAt })
    }
    onSettled()
  }

  const stop = onQuerySuccess(queryClient, queryKeys.providers(), ({ manual }) => void (manual || resetAll()))
  return () => {
    generation++
    stop()
  }
}
