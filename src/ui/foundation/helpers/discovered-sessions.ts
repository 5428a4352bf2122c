/*
 * Reads conversations that agents know of through the query cache, for one folder or for several
 * at once. The hooks for folders build their queries in the same way and so share cached answers.
 * For several folders the results are merged into one list, with errors and loading states beside
 * it, so one failing folder doesn't hide the others' sessions.
 */
import { queryOptions, useQueries, useQuery, type UseQueryResult } from '@tanstack/react-query'
import type { DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import { queryKeys } from '../cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '../client/backend-client.ts'

interface DiscoveryOptions {
  enabled?: boolean
  /** Ask the agents, too, whose program has to be started for the answer. */
  includeSpawnScanners?: boolean
  /**
   * Unless set, this is on only when no program has to be started for the answer.
   */
  refetchOnWindowFocus?: boolean
  forSessionId?: string
}

function discoveryQuery({ agent }: BackendClient, folder: string | null | undefined, options: DiscoveryOptions) {
  const { enabled = true, includeSpawnScanners = false, forSessionId } = options
  // The scanner flag is part of the key, because the answers with and without those agents differ
  // and must not replace each other.
  return queryOptions({
    queryKey: [...queryKeys.discoveredSessions(folder ?? '', forSessionId), includeSpawnScanners],
    queryFn: () => agent.listDiscoveredSessions(folder ?? null, includeSpawnScanners, forSessionId),
    enabled: enabled && Boolean(folder),
    staleTime: 30_000,
    refetchOnWindowFocus: options.refetchOnWindowFocus ?? !includeSpawnScanners,
  })
}

/** The conversations that were held in a folder outside of Orvane. @uncalled */
export const useDiscoveredSessions = (folder: string | null | undefined, options: DiscoveryOptions = {}) =>
  useQuery(discoveryQuery(useBackendClient(), folder, options))

/**
 * Kept outside the hook so that its identity is stable, which lets `useQueries` reuse the merged
 * result while the single results are unchanged.
 */
function combine(results: UseQueryResult<{ sessions: DiscoveredConversation[] }>[]) {
  const found = results.flatMap(({ data }) => data?.sessions ?? [])
  // A later entry replaces an earlier one of the same identity, so a session found under two
  // folders keeps the data of the second.
  const byIdentity = new Map(found.map((each) => [[each.adapterId, each.accountId, each.sessionId].join('\0'), each]))
  return {
    sessions: [...byIdentity.values()].toSorted((one, other) => other.lastActiveAt - one.lastActiveAt),
    errors: results.flatMap(({ error }) => error ?? []),
    isLoading: results.some(({ isLoading }) => isLoading),
    isFetching: results.some(({ isFetching }) => isFetching),
    isSettled: results.every(({ isPending }) => !isPending),
    // Refetches every folder's query, even those that `enabled` holds back.
    refetch: () => Promise.all(results.map(({ refetch }) => refetch())),
  }
}

export function useDiscoveredSessionsForFolders(
  folders: readonly string[],
  options: Omit<DiscoveryOptions, 'forSessionId'> = {},
) {
  const client = useBackendClient()
  // Repeated folders would make queries with the same key, and empty ones have nothing to ask for.
  const queries = [...new Set(folders)].filter(Boolean).map((folder) => discoveryQuery(client, folder, options))
  return useQueries({ queries, combine })
}

export function useResumableSessions(enabled: boolean) {
  const { agent } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.resumableSessions(),
    queryFn: () => agent.listResumableSessions(),
    enabled,
    staleTime: 60_000,
    refetchOnWindowFocus: true,
  })
}
