import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { UsageSnapshot, UsageWindow } from '#common/agents/usage.ts'
import { isRecord } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { agentUsageQuery } from '#ui/work/usage/use-agent-usage.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

export type RateLimitWindow = UsageWindow & { resetAt: number }

/** The window that keeps the account from working; of several, the one that ends last. */
export function rateLimitWindow(snapshot: UsageSnapshot | null | undefined, now: number): RateLimitWindow | undefined {
  const limiting = (snapshot?.windows ?? []).filter(
    (window): window is RateLimitWindow =>
      // A window with a label counts for one model, and others go on.
      window.label === undefined && window.usedPct >= 100 && window.resetAt !== null && window.resetAt > now,
  )
  return limiting.toSorted((one, other) => other.resetAt - one.resetAt)[0]
}

/** Timers count in 32 bits. */
const longestTimerMs = 2 ** 31 - 1

/** Shows what is known of the account, and asks nobody. */
export function useRateLimitedUntil({ adapterId, accountId }: Pick<SessionRecord, 'adapterId' | 'accountId'>) {
  const { data } = useQuery({ ...agentUsageQuery(useBackendClient(), adapterId, accountId), enabled: false })
  const [now, setNow] = useState(Date.now)
  const limit = rateLimitWindow(data?.snapshot, now)
  const resetAt = limit?.resetAt
  useEffect(() => {
    if (resetAt === undefined) return undefined
    const timer = setTimeout(() => setNow(Date.now()), Math.min(resetAt - Date.now() + 1, longestTimerMs))
    return () => clearTimeout(timer)
  }, [resetAt, now])
  return limit
}

/** How full the agent's memory is, in whole percent. */
export function contextPercent({ usage, lastUsage }: Pick<SessionRecord, 'usage' | 'lastUsage'>): number | undefined {
  const reading: unknown = usage ?? lastUsage
  if (!isRecord(reading)) return undefined
  const { used, size } = reading
  if (typeof used !== 'number' || typeof size !== 'number' || size <= 0) return undefined
  return Math.min(100, Math.round((used / size) * 100))
}
