import { withTimeout } from '#common/async/cancellation.ts'
import type { WebPushSubscription } from '#common/remote-access/web-push.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

type PushClient = Pick<BackendClient['tunnel'], 'getPushConfig' | 'subscribePush'>

/** A page without a service worker would wait for ever. */
const readyTimeoutMs = 10_000
/** A browser that can't reach its push service, as behind a firewall, neither subscribes nor fails. */
const subscribeTimeoutMs = 20_000

export type PushOutcome = 'on' | 'blocked' | 'failed'

/** Lets the back end notify this device also while no page is open. */
export async function turnOnPush(client: PushClient, vapidPublicKey: string): Promise<PushOutcome> {
  try {
    // The browser asks the person only for what they have just pressed, so nothing may be awaited before.
    const permission =
      Notification.permission === 'granted' ? Notification.permission : await Notification.requestPermission()
    if (permission !== 'granted') return 'blocked'
    const { pushManager } = await withTimeout(navigator.serviceWorker.ready, readyTimeoutMs)
    const options = subscriptionOptions(vapidPublicKey)
    const subscribing = pushManager.subscribe(options).catch(async () => {
      // One that was made with an earlier key stands in the way.
      await (await pushManager.getSubscription())?.unsubscribe()
      return pushManager.subscribe(options)
    })
    const subscription = await withTimeout(subscribing, subscribeTimeoutMs)
    if (await client.subscribePush(toRecord(subscription))) return 'on'
    await subscription.unsubscribe()
  } catch {
    // The person is told that it failed, and can press again.
  }
  return 'failed'
}

const subscriptionOptions = (vapidPublicKey: string) => ({
  userVisibleOnly: true,
  applicationServerKey: decodeKey(vapidPublicKey),
})

/** A live subscription has every field of its record. */
const toRecord = (subscription: PushSubscription) => subscription.toJSON() as WebPushSubscription

const decodeKey = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text.replaceAll('-', '+').replaceAll('_', '/')), (character) => character.charCodeAt(0))

const isPushGranted = () =>
  isSecureContext && 'serviceWorker' in navigator && 'PushManager' in window && Notification.permission === 'granted'

/** Renews this device's subscription, which the back end may have lost, or have changed its key since. */
export async function resyncPushSubscription(client: PushClient): Promise<void> {
  if (!isPushGranted()) return
  try {
    const registration = await navigator.serviceWorker.getRegistration('/')
    const subscription = await registration?.pushManager.getSubscription()
    if (!registration || !subscription) return
    const { vapidPublicKeyBase64Url } = await client.getPushConfig()
    if (isMadeWith(subscription, decodeKey(vapidPublicKeyBase64Url))) {
      await client.subscribePush(toRecord(subscription))
      return
    }
    await subscription.unsubscribe()
    const renewed = await registration.pushManager.subscribe(subscriptionOptions(vapidPublicKeyBase64Url))
    await client.subscribePush(toRecord(renewed))
  } catch {
    // The next start tries again.
  }
}

function isMadeWith({ options }: PushSubscription, key: Uint8Array): boolean {
  const known = new Uint8Array(options.applicationServerKey ?? new ArrayBuffer())
  return known.length === key.length && known.every((byte, index) => byte === key[index])
}
