import { queryOptions, useIsMutating, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { QueryClient, UseQueryResult } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { UsageResult } from '#common/agents/usage.ts'
import { settings } from '#contract/settings/values.ts'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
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

/** Without what was read for somebody else, whose plan the account had before. */
const ofOwner = (result: UsageResult, owner: string | null): UsageResult =>
  result.usageOwner === undefined || result.usageOwner === owner || !result.snapshot
    ? result
    : { ...result, snapshot: null }

/**
 * How much of an account's plan is used. `cached` shows what is known, and doesn't keep it current. With an `owner`, as the
 * account's sign-in names it, nobody else's usage is shown.
 */
export function useAgentUsage(
  adapterId: string | null,
  accountId: AccountId,
  enabled: boolean,
  mode: 'live' | 'cached' = 'live',
  owner?: string | null,
): UseQueryResult<UsageResult> {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const isRead = adapterId !== null && enabled
  const isLive = isRead && mode === 'live'
  useEffect(
    () => (isLive ? keepUsageCurrent(client, adapterId, accountId) : undefined),
    [client, adapterId, accountId, isLive],
  )
  useEffect(() => {
    if (!isRead || owner === undefined) return undefined
    const queryKey = queryKeys.agentUsage(adapterId, accountId)
    const known = queryClient.getQueryData<UsageResult>(queryKey)
    if (known && ofOwner(known, owner) === known) return undefined
    let isCurrent = true
    const readAgain = async () => {
      await cancelRead(queryClient, queryKey)
      if (isCurrent) await queryClient.refetchQueries({ queryKey, exact: true, type: 'active' })
    }
    logFailure('usageIdentityRevalidation', readAgain())
    return () => void (isCurrent = false)
  }, [queryClient, adapterId, accountId, isRead, owner])

  const result = useQuery({ ...agentUsageQuery(client, adapterId ?? '', accountId), enabled: isRead })
  if (owner === undefined || !result.data) return result
  const data = ofOwner(result.data, owner)
  return data === result.data ? result : { ...result, data }
}

export interface UsagePair {
  adapterId: string
  accountId: AccountId
}

const refreshKeyOf = ({ adapterId, accountId }: UsagePair) => ['agent', 'usage-refresh', adapterId, accountId]

export const isUsageRefreshing = (queryClient: QueryClient, pair: UsagePair): boolean =>
  queryClient.isMutating({ mutationKey: refreshKeyOf(pair), exact: true }) > 0

interface RefreshCallbacks {
  onSuccess?: () => void
  /** What the agent's maker refuses is part of the result; this is for a request that didn't arrive. */
  onError?: (error: Error) => void
}

/** Asks the agent's maker now. One request runs for an account, however many places ask. */
export function useUsageRefresh(
  adapterId: string,
  accountId: AccountId,
  { onError, onSuccess }: RefreshCallbacks = {},
): { refresh: () => void; refreshing: boolean } {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const mutationKey = refreshKeyOf({ adapterId, accountId })
  const refreshing = useIsMutating({ mutationKey, exact: true }) > 0
  const { mutate } = useMutation({
    mutationKey,
    mutationFn: (pair: UsagePair) => agent.refreshUsage(pair.adapterId, pair.accountId),
    async onSuccess(result: UsageResult | null, pair) {
      const queryKey = queryKeys.agentUsage(pair.adapterId, pair.accountId)
      await cancelRead(queryClient, queryKey)
      if (result) queryClient.setQueryData<UsageResult>(queryKey, (before) => newerUsage(before, result))
      onSuccess?.()
    },
    onError,
  })
  const refresh = () => {
    const pair = { adapterId, accountId }
    if (!isUsageRefreshing(queryClient, pair)) mutate(pair)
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
    /** The person has turned the checks off, and some of these agents would tell. */
    canTurnOn: loaded && value === false && adapterIds.some((id) => supporting.has(id)),
  }
}
