/*
 * Drives the remote access settings in a browser against a fake tunnel client, and checks which
 * push support an iPhone is told of. The first test is one session whose steps build on each
 * other: switching on shows the pairing code, switching off ends in an error, and then a device is
 * signed out. The second alters `window` and `navigator`, which the whole page shares, so it puts
 * them back when it finishes.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { PairedDevice, TunnelState } from '#common/remote-access/tunnel.ts'
import { connectPageMeta } from '#common/server/http.ts'
import settingsPage from '#ui/settings/frame/settings.page.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { readPushSupport } from './push-support.ts'
import RemoteAccessSettingsPage from './settings-remote-access.page.tsx'
import sections from './settings-remote-access.sections.ts'

/**
 * With no label, its name comes from the user agent: "Safari on iPhone", which the sign-out button
 * below is found by.
 */
const phone: PairedDevice = {
  id: 'd1',
  role: 'client',
  label: null,
  userAgent: 'Mozilla/5.0 (iPhone; CPU iPhone OS 18_5 like Mac OS X) Version/18.5 Mobile/15E148 Safari/604.1',
  ipAddress: '10.0.0.7',
  pairedAt: '2026-01-01T10:00:00Z',
  lastConnectedAt: '2026-01-02T10:00:00Z',
  current: false,
  connected: false,
}
const active: TunnelState = {
  status: 'active',
  url: 'https://m.relay.example',
  shareUrl: 'https://console.example/pair/123',
}
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('remote access is switched, pairs phones by a code, and says what keeps them out', async () => {
  await page.viewport(1100, 800)
  const revokeDevice = vi.fn<(id: string) => Promise<boolean>>(async () => true)
  let state: TunnelState = { status: 'off' }
  // Stores the next state as well as returning it, so that a later `getState` agrees with what
  // `enable` or `disable` answered.
  const answer = (next: TunnelState) => async () => (state = next)
  await openTestWindow({
    address: '/settings/remote-access',
    pages: { settings: settingsPage, 'settings-remote-access': RemoteAccessSettingsPage },
    sections: { './settings-remote-access.sections.ts': { default: sections } },
    client: {
      tunnel: {
        getState: async () => state,
        listDevices: async () => [phone],
        revokeDevice,
        enable: answer(active),
        disable: answer({
          status: 'waiting',
          error: 'Too many',
          errorKind: 'session-limit',
          manageSessionsUrl: 'https://console.example',
        }),
      },
    },
  })
  const access = page.getByRole('switch', { name: 'Let paired devices in' })
  await access.click()
  await expect.element(page.getByRole('img', { name: 'Code that pairs a phone' })).toBeVisible()
  await access.click()
  await button('Turn off remote access').click()
  // `disable` answers here with `waiting` and a `session-limit` error instead of `off`, which is
  // what brings up this button.
  await expect.element(button('Manage sessions')).toBeVisible()
  await button('Sign out Safari on iPhone').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Sign out' }).click()
  // Polled because the click may return before the call is made. The nested array also proves that
  // there was one call, with the id alone.
  await expect.poll(() => revokeDevice.mock.calls).toEqual([['d1']])
})

test('an iPhone is sent to its home screen only where Orvane can be signed in to from there', () => {
  const pushManager = Object.getOwnPropertyDescriptor(window, 'PushManager')!
  // Takes push away from the test browser, which together with the iPhone user agent selects the
  // case under test.
  Reflect.deleteProperty(window, 'PushManager')
  const userAgent = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(phone.userAgent!)
  const mark = Object.assign(document.createElement('meta'), { name: connectPageMeta, content: 'https://relay.test' })
  onTestFinished(() => {
    Object.defineProperty(window, 'PushManager', pushManager)
    userAgent.mockRestore()
    mark.remove()
  })
  expect(readPushSupport()).toBe('none')
  // The mark is the only thing that changes between the two readings, so it alone turns `none`
  // into `install-steps`.
  document.head.append(mark)
  expect(readPushSupport()).toBe('install-steps')
})
