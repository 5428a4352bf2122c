import { useQuery } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { UsageSnapshot, UsageWindow } from '#common/agents/usage.ts'
import { isRecord } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { agentUsageQuery } from '#ui/work/usage/use-agent-usage.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

export type RateLimitWindow = UsageWindow & { resetAt: number }

/** The used-up window of an account's plan; of several, the one that is reset last. */
export function rateLimitWindow(snapshot: UsageSnapshot | null | undefined, now: number): RateLimitWindow | undefined {
  const limiting = (snapshot?.windows ?? []).filter(
    (window): window is RateLimitWindow =>
      // A window with a label limits only one model, and the agent can go on with others.
      window.label === undefined && window.usedPct >= 100 && window.resetAt !== null && window.resetAt > now,
  )
  return limiting.toSorted((one, other) => other.resetAt - one.resetAt)[0]
}

/** The longest delay that a browser's timer takes. */
const longestTimerMs = 2 ** 31 - 1

/** Until when the account has used up its limit, as far as that is known. It reads no usage itself. */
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

/** How much of the model's context is used, in whole per cent. */
export function contextPercent({ usage, lastUsage }: Pick<SessionRecord, 'usage' | 'lastUsage'>): number | undefined {
  const reading: unknown = usage ?? lastUsage
  if (!isRecord(reading)) return undefined
  const { used, size } = reading
  if (typeof used !== 'number' || typeof size !== 'number' || size <= 0) return undefined
  return Math.min(100, Math.round((used / size) * 100))
}
