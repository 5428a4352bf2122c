import { useQuery } from '@tanstack/react-query'
import { areCreditsUsedUp, type AiUsageBreakdown } from '#common/account/account.ts'
import { isRecord } from '#common/json/read.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useCurrentOrganization, useIsSignedIn } from './account-data.ts'

/** The back end caches the credits for the same time. */
const creditsStaleMs = 60_000

/** What the person's organisation has left of the maker's own models. */
export function useAiCredits() {
  const { account } = useBackendClient()
  const id = useCurrentOrganization().current?.id ?? null
  const isSignedIn = useIsSignedIn()
  return useQuery({
    queryKey: queryKeys.aiCredits(id),
    queryFn: () => (id === null ? null : account.getAiCredits(id)),
    enabled: isSignedIn && id !== null,
    staleTime: creditsStaleMs,
  })
}

/** What the organisation's credits were spent on. @uncalled */
export function useAiUsageBreakdown({
  organizationId = null,
  usageId = '',
}: {
  organizationId?: string | null
  usageId?: string
}) {
  const { account } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.aiUsageBreakdown(organizationId, usageId),
    queryFn: () => (organizationId && usageId ? account.getAiUsageBreakdown(organizationId, usageId) : null),
    enabled: usageId !== '',
    staleTime: creditsStaleMs,
  })
}

export function useAiCreditsExhausted(): { exhausted: boolean; resetsOn: string | null } {
  const { data } = useAiCredits()
  return data ? { exhausted: areCreditsUsedUp(data), resetsOn: data.resetsOn } : { exhausted: false, resetsOn: null }
}

/** The stored notice that the credits are used up. The back end stores at most one in each cycle. */
export interface AiQuotaNotice {
  cycleKey: string
  observedAt: string
  acknowledged: boolean
}

const isNotice = (value: unknown): value is AiQuotaNotice =>
  isRecord(value) &&
  typeof value.cycleKey === 'string' &&
  typeof value.observedAt === 'string' &&
  typeof value.acknowledged === 'boolean'

const noticeKey = 'ai.quotaNotice'

export function useAiQuotaNotice(): { pending: boolean; acknowledge: () => void } {
  const { value } = useAppSetting(noticeKey)
  const { mutate } = useSetSetting()
  const notice = isNotice(value) && !value.acknowledged ? value : undefined
  return {
    pending: notice !== undefined,
    acknowledge() {
      if (notice) mutate({ key: noticeKey, value: JSON.stringify({ ...notice, acknowledged: true }) })
    },
  }
}

export interface AiUsageShare {
  /** Null for the share of all smaller entries together. */
  action: string | null
  /** In per cent. */
  share: number
}

const namedSegments = 5

/** A breakdown as the shares of a bar, the largest first. @uncalled */
export function buildAiUsageShares(entries: AiUsageBreakdown): { rows: AiUsageShare[]; segments: AiUsageShare[] } {
  const sums = new Map<string, number>()
  for (const { action, tokensUsed } of entries) sums.set(action, (sums.get(action) ?? 0) + tokensUsed)
  const kept = [...sums].filter(([, sum]) => sum > 0).toSorted(([, one], [, other]) => other - one)
  const total = kept.reduce((all, [, sum]) => all + sum, 0)
  const rows = kept.map(([action, sum]): AiUsageShare => ({ action, share: (sum * 100) / total }))
  const rest = rows.slice(namedSegments).reduce((all, { share }) => all + share, 0)
  return { rows, segments: [...rows.slice(0, namedSegments), ...(rest > 0 ? [{ action: null, share: rest }] : [])] }
}
