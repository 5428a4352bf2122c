import { useQueryClient } from '@tanstack/react-query'
import { hookHealthNoticeKey, parseHookHealthNotice } from '#common/settings/hook-health-notice.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import {
  findSettingText,
  parseSettingText,
  useAppSetting,
  useSetSetting,
  type StoredSetting,
} from '#ui/foundation/settings/app-settings.ts'

/** The notice that the hooks of agents have gone silent. */
export function useHookHealthNotice() {
  const queryClient = useQueryClient()
  const notice = parseHookHealthNotice(useAppSetting(hookHealthNoticeKey).value)
  const { mutate } = useSetSetting()
  const pending = notice !== null && !notice.acknowledged
  return {
    pending,
    observedAt: pending ? notice.observedAt : undefined,
    /** The agents that say nothing. */
    adapterIds: (pending && notice.adapterIds) || [],
    /** Takes the time of the notice that was shown: a newer one stays pending. */
    acknowledge: (observedAt: number): void => {
      const settings = queryClient.getQueryData<StoredSetting[]>(queryKeys.settings()) ?? []
      const stored = parseSettingText(hookHealthNoticeKey, findSettingText(settings, hookHealthNoticeKey))
      const latest = parseHookHealthNotice(stored)
      if (latest?.observedAt !== observedAt || latest.acknowledged) return
      mutate({ key: hookHealthNoticeKey, value: JSON.stringify({ ...latest, acknowledged: true }) })
    },
  }
}
