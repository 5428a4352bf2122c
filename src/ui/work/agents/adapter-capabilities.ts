import { useQueries, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import { catalogForAccount } from '#common/agents/catalog-for-account.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { yieldingQueryOptions } from '#ui/foundation/cache/yielding-query.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { fetchAdapterCapabilities } from './capability-sync.ts'

/** What an agent offers before a session of it runs; null while nobody has asked it yet. */
export const adapterCapabilitiesQuery = (
  { agent }: Pick<BackendClient, 'agent'>,
  queryClient: QueryClient,
  adapterId: string,
) => ({
  ...yieldingQueryOptions(
    queryClient,
    queryKeys.adapterCapabilities(adapterId),
    ({ signal }) =>
      fetchAdapterCapabilities(
        queryClient,
        adapterId,
        () => withAbortSignal(agent, { signal }).getAdapterCapabilities(adapterId),
        signal,
      ) as Promise<CapabilityWireRecord | null>,
  ),
  enabled: adapterId !== '',
  staleTime: Infinity,
})

/** An agent, with the account that it runs under. */
export interface AgentPick {
  adapterId: string
  accountId: string | null
}

export const agentPickKey = ({ adapterId, accountId }: AgentPick): string => JSON.stringify([adapterId, accountId])

export type AccountCapabilities = ReturnType<typeof catalogForAccount>

/** What each agent offers to the account, by `agentPickKey`. Agents that nobody has asked yet are missing. */
export function useCapabilitiesForSelections(picks: readonly AgentPick[]): ReadonlyMap<string, AccountCapabilities> {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  // The same picks make the same reads, in whichever order they are listed.
  const text = JSON.stringify([...new Set(picks.map(agentPickKey))].toSorted())
  const keys = useMemo(() => JSON.parse(text) as string[], [text])
  const adapterIds = [...new Set(keys.map((key) => readKey(key).adapterId))]
  const records = useQueries({
    queries: adapterIds.map((adapterId) => adapterCapabilitiesQuery(client, queryClient, adapterId)),
    combine: (results) => results.map(({ data }) => data),
  })
  return useMemo(() => {
    const byAdapter = new Map(records.map((record) => [record?.adapterId, record]))
    return new Map(
      keys.flatMap((key) => {
        const { adapterId, accountId } = readKey(key)
        const record = byAdapter.get(adapterId)
        return record ? [[key, catalogForAccount(record, accountId)]] : []
      }),
    )
  }, [keys, records])
}

function readKey(key: string): AgentPick {
  const [adapterId, accountId] = JSON.parse(key) as [string, string | null]
  return { adapterId, accountId }
}
