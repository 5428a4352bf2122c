/*
 * Opens a window onto a real SSH host from a running test desktop, starting with a host on which
 * no server has been installed. The calls go through the page's own native bridge, as the
 * interface makes them, and the suite is skipped where no SSH host can be run.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { openHost } from '#backend/remote/ssh/testing/signing-in.ts'
import { packServer } from '#test/kit/host-layers.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'
import { interfaceOf, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'

afterEach(() => void vi.unstubAllEnvs())

describe.skipIf(missingSshHost())('windows on another machine', { timeout: 600_000 }, () => {
  shareTestScreen()

  test('a window opens on a host that has nothing of Orvane', async () => {
    packServer()
    await using host = await openHost({ homeName: 'a tester' })
    const { root, folder } = openTestBackend()
    root.settingsWriter.set('remote.savedConnections', JSON.stringify([host.config]))
    const { windows, shell } = await startTestDesktop(root, folder)
    const first = windows.open()
    await interfaceOf(first)
    // Cutting the brackets off the JSON array leaves an argument list:
    // `[{"id":"a"},{"password":"b"}]` becomes `{"id":"a"},{"password":"b"}`, ready to stand
    // between the call's parentheses.
    const call = JSON.stringify([host.config, { password: host.password }]).slice(1, -1)
    await see(first, `__native.remote.openTargetWindow(${call}).then(() => 'opened', String)`).toBe('opened')
    // The first window stays as it is, so the one with another id is the window just opened.
    const window = shell.windows().find(({ id }) => id !== first.id)!
    await interfaceOf(window)
    await see(window, '__native.remote.getState().then(({ phase, config }) => phase + config.name)').toBe(
      'connectedTest host',
    )
  })
})
