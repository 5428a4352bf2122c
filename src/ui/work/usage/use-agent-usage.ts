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

/** The usage of an account. It never goes stale, because the back end announces each new reading. */
export const agentUsageQuery = ({ agent }: Pick<BackendClient, 'agent'>, adapterId: string, accountId: AccountId) =>
  queryOptions({
    queryKey: queryKeys.agentUsage(adapterId, accountId),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).getUsageSnapshot(adapterId, accountId),
    staleTime: Infinity,
  })

/** Removes a snapshot that was read for another owner of the account's plan. */
const ofOwner = (result: UsageResult, owner: string | null): UsageResult =>
  result.usageOwner === undefined || result.usageOwner === owner || !result.snapshot
    ? result
    : { ...result, snapshot: null }

/**
 * How much of an account's plan is used. `cached` shows what is known, without keeping it current. With an `owner`, as
 * the account's sign-in names it, usage that was read for somebody else isn't shown.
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
  /** Called when the request fails. A refusal of the agent's maker isn't a failure, but part of the result. */
  onError?: (error: Error) => void
}

/** Asks the agent's maker for the usage now. All callers share one request for each account. */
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

/** Which of these agents report usage, and whether the person lets Orvane read it. */
export function useUsageSupport(adapterIds: readonly string[]) {
  const client = useBackendClient()
  const { data: agents } = useQuery({ ...agentsQuery(client), enabled: adapterIds.length > 0 })
  const { loaded, value } = useAppSetting(settings['agents.token-usage'].key)
  const supporting = new Set(agents?.filter(({ supportsUsage }) => supportsUsage).map(({ id }) => id))
  return {
    supportsUsage: (adapterId: string) => adapterIds.includes(adapterId) && supporting.has(adapterId),
    usageEnabled: loaded && value !== false,
    /** Whether turning the reading on would show something: it is off, and some of these agents report usage. */
    canTurnOn: loaded && value === false && adapterIds.some((id) => supporting.has(id)),
  }
}
