import { queryOptions, useIsMutating, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { UsageResult } from '#common/agents/usage.ts'
import { settings } from '#contract/settings/values.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting } from '#ui/foundation/settings/app-settings.ts'
import { keepUsageCurrent } from './live-usage.ts'
import { newerUsage } from './newer-usage.ts'

type AccountId = string | null

/** The back end announces each new reading, so an old one is no reason to ask. */
export const agentUsageQuery = ({ agent }: Pick<BackendClient, 'agent'>, adapterId: string, accountId: AccountId) =>
  queryOptions({
    queryKey: queryKeys.agentUsage(adapterId, accountId),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).getUsageSnapshot(adapterId, accountId),
    staleTime: Infinity,
  })

/** How much of an account's plan is used. `cached` shows what is known, and doesn't keep it current. */
export function useAgentUsage(
  adapterId: string | null,
  accountId: AccountId,
  enabled: boolean,
  mode: 'live' | 'cached' = 'live',
) {
  const client = useBackendClient()
  const isRead = adapterId !== null && enabled
  const isLive = isRead && mode === 'live'
  useEffect(
    () => (isLive ? keepUsageCurrent(client, adapterId, accountId) : undefined),
    [client, adapterId, accountId, isLive],
  )
  return useQuery({ ...agentUsageQuery(client, adapterId ?? '', accountId), enabled: isRead })
}

interface UsagePair {
  adapterId: string
  accountId: AccountId
}

/** Asks the agent's maker now. One request runs for an account, however many places ask. */
export function useUsageRefresh(adapterId: string, accountId: AccountId) {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const mutationKey = ['agent', 'usage-refresh', adapterId, accountId]
  const refreshing = useIsMutating({ mutationKey, exact: true }) > 0
  const { mutate } = useMutation({
    mutationKey,
    mutationFn: (pair: UsagePair) => agent.refreshUsage(pair.adapterId, pair.accountId),
    async onSuccess(result: UsageResult | null, pair) {
      const queryKey = queryKeys.agentUsage(pair.adapterId, pair.accountId)
      await cancelRead(queryClient, queryKey)
      if (result) queryClient.setQueryData<UsageResult>(queryKey, (before) => newerUsage(before, result))
    },
  })
  const refresh = () => {
    if (queryClient.isMutating({ mutationKey, exact: true }) === 0) mutate({ adapterId, accountId })
  }
  return { refresh, refreshing }
}

/** Which agents tell how much of a plan is used, and whether they are asked. */
export function useUsageSupport(adapterIds: readonly string[]) {
  const client = useBackendClient()
  const { data: agents } = useQuery({ ...agentsQuery(client), enabled: adapterIds.length > 0 })
  const { loaded, value } = useAppSetting(settings['agents.token-usage'].key)
  const supporting = new Set(agents?.filter(({ supportsUsage }) => supportsUsage).map(({ id }) => id))
  return {
    supportsUsage: (adapterId: string) => adapterIds.includes(adapterId) && supporting.has(adapterId),
    usageEnabled: loaded && value !== false,
  }
}
