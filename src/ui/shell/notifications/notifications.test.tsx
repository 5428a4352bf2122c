/*
 * Tests the way of a notice from request to desktop or toast, the answers to clicks, the one-time
 * introduction, the sound preference and web push. A stubbed native bridge stands for the desktop,
 * and its `show` mock both decides whether a notice counts as shown and records what was asked.
 * Push has its own stub of the browser's interfaces, which logs the order of steps.
 */
import { QueryClient } from '@tanstack/react-query'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toast } from '#ui/components/toasts/toast.tsx'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'
import { maybeShowNotificationIntro } from './notification-intro.ts'
import {
  answerNotification,
  connectNotifications,
  showNotification,
  type NotificationRequest,
} from './show-notification.ts'
import { openTestWindow } from '../testing/test-window.tsx'
import { useNotificationPreferences } from './notification-preferences.ts'
import { resyncPushSubscription, turnOnPush } from './web-push.ts'

type Show = NonNullable<NonNullable<HostBridge['notifications']>['show']>
const show = vi.fn<Show>()

// The focused document lets toasts appear even though the bridge offers notifications. The client
// is kept in a module variable, and without one `showNotification` would not ask the desktop at
// all.
beforeEach(() => {
  vi.stubGlobal('__native', { notifications: { show, onActioned: () => () => {} } } satisfies HostBridge)
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  show.mockResolvedValue({ shown: false })
  connectNotifications(fakeClient({}))
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // `show` is shared by all tests, and several of them count its calls, so neither calls nor
  // answers may carry over.
  show.mockReset()
})

const [on, off] = [true, false]
// The last pair says whether the desktop was asked and whether a toast appeared. A refusal or an
// error of the desktop leads to the toast, but `force` alone overrides channels that are off.
test.each<[string, Partial<NotificationRequest>, { shown: boolean } | Error, [asked: boolean, toasted: boolean]]>([
  ['the desktop shows it', {}, { shown: true }, [on, off]],
  ['the person is in the window', {}, { shown: false }, [on, on]],
  ['the desktop fails', {}, new Error('no bus'), [on, on]],
  ['only the window is on', { channels: { desktop: off, inApp: on } }, { shown: true }, [off, on]],
  ['only the desktop is on', { channels: { desktop: on, inApp: off } }, { shown: false }, [on, off]],
  ['both are off', { channels: { desktop: off, inApp: off } }, { shown: true }, [off, off]],
  ['both are off, and it must be', { channels: { desktop: off, inApp: off }, force: on }, { shown: false }, [on, on]],
  ['it was dealt with meanwhile', { stillWanted: () => false }, { shown: false }, [on, off]],
])('where a notice goes: %s', async (name, request, answer, expected) => {
  if (answer instanceof Error) show.mockRejectedValue(answer)
  else show.mockResolvedValue(answer)
  // The row's name serves as the group key, which becomes the toast's id, so the lookup below
  // cannot find a toast of another row.
  await showNotification({ title: 'Hello', groupKey: name, ...request })
  expect([show.mock.calls.length > 0, toast.get(name) !== undefined]).toEqual(expected)
})

test('a click on the desktop reaches the notice once', async () => {
  const [onClick, run] = [vi.fn<() => void>(), vi.fn<() => void>()]
  show.mockResolvedValue({ shown: true })
  const request = { title: 'A', onClick, osActions: [{ label: 'Allow', run }] }
  await showNotification(request)
  await showNotification(request)
  const [first, second] = show.mock.calls.map(([{ id, actions }]) => ({ id, actions }))
  expect(first!.actions).toEqual(['Allow'])
  // The first answer forgets its id, so the plain click after it does nothing. The second notice
  // has an id of its own, and its click reaches `onClick`: one call for each function.
  answerNotification(first!.id, 0)
  answerNotification(first!.id)
  answerNotification(second!.id)
  expect([run, onClick].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})

test('a newcomer is told once what notifications are for, and whoever has chosen already is not', async () => {
  const stored: { key: string; value: string }[] = []
  const setSetting = vi.fn<(key: string, value: string) => Promise<void>>(
    async (key, value) => void stored.push({ key, value }),
  )
  const client = fakeClient({ app: { getSettings: async () => [...stored], setSetting } })
  show.mockResolvedValue({ shown: true })
  // A new query client for each call makes it read `stored` again rather than a cached copy.
  const introduce = () => maybeShowNotificationIntro(client, new QueryClient())
  // The second call finds the first still running and returns. The call after both finds the
  // setting recorded, so one notice and one write remain.
  await Promise.all([introduce(), introduce()])
  await introduce()
  expect([show.mock.calls.length, setSetting.mock.calls.length]).toEqual([1, 1])
  // Replaces the record with a switch the person has set. That counts as having chosen: the
  // setting is written a second time, but nothing is shown.
  stored.splice(0, 1, { key: 'notifications.errors.desktop', value: 'false' })
  await introduce()
  expect([show.mock.calls.length, setSetting.mock.calls.length]).toEqual([1, 2])
})

test('notices of another machine sound as this computer wants it', async () => {
  const soundIs = (value: string) => async () => [{ key: 'notifications.sound', value }]
  // The back end says `true` and this computer's own preferences say `false`. For a remote binding
  // the local value must win.
  const { screen } = await openTestWindow({
    pages: { dashboard: SoundOfNotices },
    client: { app: { getSettings: soundIs('true') } },
    native: { bindingKind: 'remote', preferences: { getAll: soundIs('false'), set: async () => {} } },
  })
  await expect.element(screen.getByText('Silent')).toBeInTheDocument()
})

function SoundOfNotices() {
  const { pending, sound } = useNotificationPreferences()
  return pending ? null : sound ? 'Sounds' : 'Silent'
}

/**
 * Two equal bytes as base64 without padding: `key(2)` is `AgI`, from `AgI=`.
 */
const key = (byte: number) => btoa(String.fromCharCode(byte, byte)).replaceAll('=', '')
/**
 * Imitates the browser's push interfaces around one `current` subscription. `log` gathers
 * subscribing, unsubscribing and each endpoint sent to the back end, in order. A stale key starts
 * with a subscription made for byte 1, while the back end offers byte 2.
 */
function stubPush({ permission = 'granted', staleKey = false, accepts = true } = {}) {
  const log: string[] = []
  const subscriptionOf = (byte: number) => ({
    options: { applicationServerKey: new Uint8Array([byte, byte]).buffer },
    toJSON: () => ({ endpoint: `e${byte}` }),
    async unsubscribe() {
      current = undefined
      return log.push('unsubscribe') > 0
    },
  })
  let current: ReturnType<typeof subscriptionOf> | undefined = staleKey ? subscriptionOf(1) : undefined
  const pushManager = {
    async subscribe({ applicationServerKey: [byte] }: { applicationServerKey: Uint8Array }) {
      // A browser refuses to subscribe with a different key while a subscription exists, so the
      // old one has to be ended first.
      if (current) throw new Error('another key')
      log.push('subscribe')
      return (current = subscriptionOf(byte!))
    },
    getSubscription: async () => current,
  }
  const registration = { pushManager }
  // Asking always ends in a denial, so a permission of `default` comes out as blocked before any
  // step is logged.
  vi.stubGlobal('Notification', { permission, requestPermission: async () => 'denied' })
  vi.spyOn(navigator, 'serviceWorker', 'get').mockReturnValue({
    ready: Promise.resolve(registration),
    getRegistration: async () => registration,
  } as never)
  const client = {
    getPushConfig: async () => ({ vapidPublicKeyBase64Url: key(2) }),
    subscribePush: async ({ endpoint }: { endpoint: string }) => log.push(endpoint) > 0 && accepts,
  }
  return { log, client, isSubscribed: () => current !== undefined }
}

// Rows give the setup, the outcome, the logged steps and whether a subscription is left. When the
// back end does not accept the endpoint, the new subscription is taken back.
test.each([
  [{}, 'on', ['subscribe', 'e2'], true],
  [{ staleKey: true }, 'on', ['unsubscribe', 'subscribe', 'e2'], true],
  [{ accepts: false }, 'failed', ['subscribe', 'e2', 'unsubscribe'], false],
  [{ permission: 'default' }, 'blocked', [], false],
])('push with %j is %s', async (setup, outcome, steps, isLeft) => {
  const { log, client, isSubscribed } = stubPush(setup)
  expect([await turnOnPush(client, key(2)), log, isSubscribed()]).toEqual([outcome, steps, isLeft])
})

test('push fails in the end where the browser gets no answer from its push service', async () => {
  const { client } = stubPush()
  const { pushManager } = await navigator.serviceWorker.ready
  vi.spyOn(pushManager, 'subscribe').mockReturnValue(new Promise(() => {}))
  // The fake clock must be in place before `turnOnPush` sets its time limit. The subscription
  // never settles, so only that limit, within the 60 seconds advanced, can end the wait.
  vi.useFakeTimers()
  const outcome = turnOnPush(client, key(2))
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  expect(await outcome).toBe('failed')
})

test('a start renews a subscription, and makes a new one for a new key', async () => {
  const { log, client } = stubPush({ staleKey: true })
  await resyncPushSubscription(client)
  await resyncPushSubscription(client)
  // The first start replaces the subscription of the old key and sends `e2`. The second finds the
  // key unchanged and only sends `e2` again.
  expect(log).toEqual(['unsubscribe', 'subscribe', 'e2', 'e2'])
})
