/*
 * Follows one host through three states of its account, with a real SSH host, a local account
 * service and a desktop window. The server first has this computer's account, then gets another
 * from elsewhere, and lastly this computer changes its own while connected. After each step the
 * server itself is asked who it is, so the test doesn't rely on what the page shows. The steps
 * build on each other and have to run in this order.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { openHost } from '#backend/remote/ssh/testing/signing-in.ts'
import type { ShellWindow } from '#platform/window.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { packServer } from '#test/kit/host-layers.ts'
import { missingSshHost } from '#test/kit/ssh-host.ts'
import { interfaceOf, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'
import { askServer } from './sync/call-server.ts'

// Takes back the account service address stubbed in the test, so that later tests don't see it.
afterEach(() => void vi.unstubAllEnvs())

describe.skipIf(missingSshHost())('the account of a host', { timeout: 600_000 }, () => {
  shareTestScreen()

  test('is the one that the person chooses, when the server has another than this computer', async () => {
    packServer()
    using service = await startAccountService()
    const [ada, bob, carol] = ['ada', 'bob', 'carol'].map((name) => service.addAccount(name)) as [
      string,
      string,
      string,
    ]
    // The host's SSH server hands the address to its sessions, while `stubEnv` below sets it for
    // this process. Both sides have to use the same service, or the accounts would not match.
    await using host = await openHost({ settings: [`SetEnv ORVANE_ACCOUNT_URL=${service.url}`] })
    vi.stubEnv('ORVANE_ACCOUNT_URL', service.url)
    const { root, folder } = openTestBackend()
    const { holders } = root.accounts
    holders.setAccessToken(ada, null)
    root.settingsWriter.set('remote.savedConnections', JSON.stringify([host.config]))
    const { windows, state } = await startTestDesktop(root, folder)
    const window = windows.open()
    await interfaceOf(window)

    // Read anew on each call, because disconnecting and connecting again changes the window's
    // binding.
    const binding = () => state.connectionManager!.getBinding(window.id)!
    const accountOfServer = async () => {
      const whoami = (await askServer(binding(), 'account.whoami', [])) as { user: { name: string } }
      return whoami.user.name
    }
    const connect = async () => {
      const credentials = JSON.stringify({ password: host.password })
      // `void` makes the expression give undefined at once instead of the promise. Connecting can
      // stop at the account dialog, which the test has yet to answer.
      await see(
        window,
        `void __native.remote.openTargetHere(${JSON.stringify(host.config)}, ${credentials}, '#/settings')`,
      ).toBeUndefined()
    }
    // Waits for the local binding and a ready page, so that the next `connect` doesn't run in the
    // page that is going away.
    const leave = async () => {
      await see(window, 'void __native.remote.disconnect()').toBeUndefined()
      await see(window, '__native.bindingKind').toBe('local')
      await interfaceOf(window)
    }
    const connected = async () => {
      await see(window, '__native.bindingKind').toBe('remote')
      await interfaceOf(window)
    }

    await connect()
    await connected()
    // No question appears the first time: the server simply takes on ada, this computer's account.
    expect(await accountOfServer()).toBe('ada')
    // As another computer of the person does.
    await askServer(binding(), 'app.setAccessToken', [bob, null, 'another desktop'])
    await leave()

    // This computer still has ada and the server now has bob, so connecting asks. Choosing bob
    // keeps the server's account.
    await connect()
    await choose(window, 'bob@example.com')
    await connected()
    expect(await accountOfServer()).toBe('bob')

    // The page of the host asks, too, and this time the server changes.
    holders.setAccessToken(carol, null)
    // The window is still connected here, so changing the local account to carol is enough to
    // bring the dialog up in the host's page.
    await choose(window, 'carol@example.com')
    // Nothing in the page marks the end of the change, so the server is asked repeatedly for up to
    // a minute.
    await expect.poll(accountOfServer, { timeout: 60_000 }).toBe('carol')
  })
})

async function choose(window: ShellWindow, email: string): Promise<void> {
  // Waits for the dialog before anything is clicked; until it is there, the optional chain gives
  // undefined and not an error.
  await see(window, `document.querySelector('[role=dialog] h2')?.textContent`).toBe('Choose the account for Test host')
  // The label is found by the email it contains, so the emails offered must not contain one
  // another. The button has to match its text exactly.
  const pick = `[...document.querySelectorAll('[role=dialog] label')].find((each) => each.textContent.includes('${email}'))`
  const use = `[...document.querySelectorAll('[role=dialog] button')].find((each) => each.textContent === 'Use account')`
  await see(window, `void ${pick}.click()`).toBeUndefined()
  await see(window, `void ${use}.click()`).toBeUndefined()
}
