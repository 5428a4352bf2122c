import { afterEach, describe, expect, test, vi } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { openHost } from '#backend/remote/ssh/testing/signing-in.ts'
import { localOrigin } from '#platform/shell.ts'
import { packServer } from '#test/kit/host-layers.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'
import { interfaceOf, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'

afterEach(() => void vi.unstubAllEnvs())

describe.skipIf(missingSshHost())('a window that changes its machine', { timeout: 600_000 }, () => {
  shareTestScreen()

  test('connects only when the person goes through with it, and comes back', async () => {
    packServer()
    await using host = await openHost()
    const { root, folder } = openTestBackend()
    root.settingsWriter.set('remote.savedConnections', JSON.stringify([host.config]))
    const { windows, state } = await startTestDesktop(root, folder)
    const window = windows.open()
    await interfaceOf(window)
    const openHere = (credentials: object = {}) =>
      `__native.remote.openTargetHere(${JSON.stringify(host.config)}, ${JSON.stringify(credentials)}, '#/settings')`
    const phase = '__native.remote.getState().then(({ phase }) => phase)'
    const clients = () => expect.poll(() => host.listClients(), { timeout: 60_000 })

    await see(window, `void (globalThis.outcome = ${openHere()}.catch(({ message }) => message))`).toBeUndefined()
    await see(window, `!!document.querySelector('input[type=password]')`).toBe(true)
    await see(window, phase).toBe('connecting')
    await see(window, '__native.remote.cancelConnect()').toBe(true)
    await see(window, phase).toBe('disconnected')
    await see(window, `!!document.querySelector('input[type=password]')`).toBe(false)
    await see(window, 'globalThis.outcome').toContain('Operation cancelled')
    await clients().toEqual([])
    expect([host.signIns(), windows.machineOf(window)]).toEqual([{ accepted: 0, failed: 0 }, 'local'])

    await see(window, `void ${openHere({ password: host.password })}`).toBeUndefined()
    await see(window, `__native.bindingKind`).toBe('remote')
    await interfaceOf(window)
    await see(window, `location.hash`).toContain('#/settings')
    expect(windows.machineOf(window)).toBe(host.config.id)
    // The page of a host learns nothing of others, and may not name where to connect.
    await see(window, '__native.remote.getSaved()').toEqual([])
    await see(window, `${openHere()}.catch(({ message }) => message)`).toContain('only for pages of this computer')
    await see(window, `__native.remote.connectSavedHere('test-host').catch(({ message }) => message)`).toContain(
      'only when you have just clicked',
    )

    await see(window, `void __native.remote.disconnect()`).toBeUndefined()
    await see(window, 'location.origin').toBe(localOrigin)
    await interfaceOf(window)
    expect([windows.machineOf(window), state.connectionManager!.getBinding(window.id)]).toEqual(['local', undefined])
    await clients().toEqual([])
  })
})
