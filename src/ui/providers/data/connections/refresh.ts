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
    refresh() {
      // The state of this render may be older than a click just now.
      if (queryClient.isMutating({ mutationKey: providerMutationKey }) === 0) mutate()
    },
    isRefreshing,
  }
}

/** Renders again once the time has come. Answers a count that changes with each such moment, and what raises it. */
export function useDeadlineTick(deadline: number | undefined): [tick: number, bump: () => void] {
  const [tick, bump] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const waitMs = deadline === undefined ? -1 : deadline - Date.now()
    if (waitMs < 0 || waitMs > longestTimerMs) return
    const timer = setTimeout(bump, waitMs)
    return () => clearTimeout(timer)
  }, [deadline])
  return [tick, bump]
}

/** Whether everything was read anew a moment ago, and until when that counts. */
export function useProviderRefreshCooldown(): { blocked: boolean; unblocksAt: number | undefined } {
  const { loaded, value } = useAppSetting(lastRefreshSetting)
  const unblocksAt = loaded ? (finiteNumberOf(value) ?? -refreshCooldownMs) + refreshCooldownMs : undefined
  const [, bump] = useDeadlineTick(unblocksAt)
  const now = Date.now()
  // A clock that was set back must not block for longer than ever intended.
  const blocked = unblocksAt !== undefined && now < unblocksAt && unblocksAt - now <= refreshCooldownMs
  useEffect(() => (blocked ? pageVisibility.onVisible(bump) : undefined), [blocked, bump])
  return { blocked, unblocksAt }
}
