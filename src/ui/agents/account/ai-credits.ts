import { useQuery } from '@tanstack/react-query'
import { areCreditsUsedUp } from '#common/account/account.ts'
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
