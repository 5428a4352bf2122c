import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { serviceWorkerPath } from '#common/remote-access/service-worker.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { turnOnPush, type PushOutcome } from '#ui/shell/notifications/web-push.ts'
import { readPushSupport, type PushSupport } from './push-support.ts'

const findSubscription = async () => (await navigator.serviceWorker.ready).pushManager.getSubscription()

/** Whether this browser gets notices, and the key with which it can be turned on. */
export function usePhonePushState(enabled: boolean) {
  const { tunnel } = useBackendClient()
  return useQuery({
    queryKey: queryKeys.phonePush(),
    async queryFn() {
      await navigator.serviceWorker.register(serviceWorkerPath, { scope: '/' })
      await navigator.serviceWorker.ready
      const [{ vapidPublicKeyBase64Url }, { subscribed }, subscription] = await Promise.all([
        tunnel.getPushConfig(),
        tunnel.getPushStatus(),
        findSubscription(),
      ])
      return { vapidPublicKeyBase64Url, on: subscription !== null && subscribed }
    },
    enabled,
    retry: false,
    staleTime: 0,
    gcTime: 0,
  })
}

export type PushOffOutcome = 'off' | 'failed'

/** The browser forgets it first: a notice that still comes would have nobody to show it. */
export async function unsubscribePhonePush(
  tunnel: Pick<BackendClient['tunnel'], 'unsubscribePush'>,
): Promise<PushOffOutcome> {
  try {
    const subscription = await findSubscription()
    if (!subscription) return 'off'
    await subscription.unsubscribe()
    await tunnel.unsubscribePush(subscription.endpoint)
    return 'off'
  } catch {
    return 'failed'
  }
}

/** Notices of this browser, as a switch. `refresh` is called after each change, however it went. */
export function usePhonePushSwitch(support: PushSupport, refresh: () => void, enabled = true) {
  const { tunnel } = useBackendClient()
  const state = usePhonePushState(enabled && support === 'ready')
  return {
    state,
    async turnOn(this: void): Promise<PushOutcome> {
      const key = state.data?.vapidPublicKeyBase64Url
      const outcome = key ? await turnOnPush(tunnel, key) : 'failed'
      refresh()
      return outcome
    },
    async turnOff(this: void): Promise<PushOffOutcome> {
      const outcome = await unsubscribePhonePush(tunnel)
      refresh()
      return outcome
    },
  }
}

/** The support of this browser, read again by `refresh`. */
export function usePushSupport(): { support: PushSupport; refresh: () => void } {
  const [support, setSupport] = useState(readPushSupport)
  return { support, refresh: () => setSupport(readPushSupport()) }
}
