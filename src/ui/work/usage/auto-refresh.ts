import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect, useEffectEvent, useRef } from 'react'
import type { UsageResult, UsageSnapshot } from '#common/agents/usage.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { usageFreshness } from './freshness.ts'
import { isUsageRefreshing, useAgentUsage, useUsageRefresh, type UsagePair } from './use-agent-usage.ts'

/** After a failure, how long the agent's maker isn't asked again without the person's doing. */
const restAfterFailureMs = 5 * 60_000

/** Whether the known usage is missing, too old, or about a window that has been reset since. */
function needsRefresh(queryClient: QueryClient, pair: UsagePair, snapshot: UsageSnapshot | null, now: number): boolean {
  if (isUsageRefreshing(queryClient, pair)) return false
  const error = queryClient.getQueryData<UsageResult>(queryKeys.agentUsage(pair.adapterId, pair.accountId))?.error
  if (error && now - error.fetchedAt < restAfterFailureMs) return false
  const hasEnded = ({ resetAt }: { resetAt: number | null }) => resetAt !== null && resetAt <= now
  return usageFreshness(snapshot, now) !== 'fresh' || snapshot!.windows.some(hasEnded)
}

/** An account's usage, for lists that somebody has just opened. It is read once more when the known one is too old. */
export function useAgentUsageAutoRefresh(
  adapterId: string,
  accountId: string | null,
  { enabled, refresh: mayRefresh }: { enabled: boolean; refresh: boolean },
  now: () => number = Date.now,
) {
  const queryClient = useQueryClient()
  const usage = useAgentUsage(adapterId, accountId, enabled, 'cached')
  const { refresh } = useUsageRefresh(adapterId, accountId)
  const checked = useRef<string>(undefined)
  const { data, isSuccess } = usage
  const check = useEffectEvent(() => {
    const pairKey = `${adapterId}:${accountId ?? ''}`
    if (!data || checked.current === pairKey) return
    checked.current = pairKey
    if (needsRefresh(queryClient, { adapterId, accountId }, data.snapshot, now())) refresh()
  })
  const isKnown = enabled && mayRefresh && isSuccess
  useEffect(() => {
    if (isKnown) check()
  }, [isKnown, adapterId, accountId])
  return usage
}
