import { useMutation, useQueryClient, type QueryClient } from '@tanstack/react-query'
import { useEffect, useReducer } from 'react'
import { finiteNumberOf } from '#common/json/read.ts'
import { pageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useAppSetting, type StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { dropAllVisibleBefore } from '../issues/all-visible-issues.ts'
import { invalidateProviderLists } from '../lists/invalidate-lists.ts'
import { providerMutationKey, useIsProviderChanging } from './mutation-key.ts'

const lastRefreshSetting = 'provider.lastManualRefreshAt'
/** Hosts count requests, and what they tell changes slowly. */
export const refreshCooldownMs = 30_000
/** A timer can't wait longer. */
const longestTimerMs = 2 ** 31 - 1

/** Asks the back end to read everything of all providers anew, and takes in what that outdates. */
export async function refreshProviders(
  { provider }: Pick<BackendClient, 'provider'>,
  queryClient: QueryClient,
  options?: { connectReturn?: 'link' | 'focus' },
): Promise<void> {
  const { providers, allVisibleDropToken } = await provider.refresh(options)
  queryClient.setQueryData(queryKeys.providers(), providers)
  dropAllVisibleBefore(queryClient, allVisibleDropToken)
}

/** Whoever refreshes by hand waits a moment before the next time, in every window. */
export function recordProviderManualRefresh(
  { app }: Pick<BackendClient, 'app'>,
  queryClient: QueryClient,
  now = Date.now(),
): void {
  const entry = { key: lastRefreshSetting, value: JSON.stringify(now) }
  queryClient.setQueryData<StoredSetting[]>(
    queryKeys.settings(),
    (settings) => settings && [...settings.filter(({ key }) => key !== entry.key), entry],
  )
  // It only spares the hosts a read.
  void app.setSetting(entry.key, entry.value).catch(() => {})
}

export function useProviderRefresh(onSettled?: () => void) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const isRefreshing = useIsProviderChanging()
  const { mutate } = useMutation({
    mutationKey: providerMutationKey,
    mutationFn: () => refreshProviders(client, queryClient),
    onMutate: () => recordProviderManualRefresh(client, queryClient),
    onSettled() {
      invalidateProviderLists(queryClient)
      onSettled?.()
    },
  })
  return {
    refresh: () => {
      // The state of this render may be older than a click just now.
      if (queryClient.isMutating({ mutationKey: providerMutationKey }) === 0) mutate()
    },
    isRefreshing,
  }
}

/** The time, as far as `deadline` cares: read anew when that is set and when it has come. The second value reads it now. */
export function useDeadlineTick(deadline: number | undefined): [now: number, tick: () => void] {
  const [now, tick] = useReducer(
    () => Date.now(),
    undefined,
    () => Date.now(),
  )
  useEffect(() => {
    if (deadline === undefined) return
    const waitMs = deadline - Date.now()
    const timers = [setTimeout(tick)]
    if (waitMs > 0 && waitMs <= longestTimerMs) timers.push(setTimeout(tick, waitMs))
    return () => timers.forEach(clearTimeout)
  }, [deadline])
  return [now, tick]
}

/** Whether everything was read anew a moment ago, and until when that counts. */
export function useProviderRefreshCooldown(): { blocked: boolean; unblocksAt: number | undefined } {
  const { loaded, value } = useAppSetting(lastRefreshSetting)
  const refreshedAt = finiteNumberOf(value) ?? 0
  const unblocksAt = loaded ? refreshedAt + refreshCooldownMs : undefined
  const [now, tick] = useDeadlineTick(unblocksAt)
  // A clock that was set back must not block for longer than ever intended.
  const blocked = loaded && now >= refreshedAt && now < refreshedAt + refreshCooldownMs
  useEffect(() => (blocked ? pageVisibility.onVisible(tick) : undefined), [blocked, tick])
  return { blocked, unblocksAt }
}
