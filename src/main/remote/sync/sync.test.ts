import { expect, test, vi } from 'vitest'
import type { AuthChange } from '#common/account/auth-state.ts'
import { todoGuideId, welcomedAtKey } from '#common/settings/welcome-state.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestBackend, startTestServer } from '#backend/server/testing/test-backend.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import type { RemoteBinding } from '../../windows/first-load.ts'
import { createServerAccountDecider, type AskAccountChoice } from './account-decider.ts'
import { createServerSignIn } from './server-sign-in.ts'
import { createWelcomeSync, linkHostOf } from './welcome-state.ts'

const config = { id: 'far', name: 'Far', type: 'ssh', sshHost: 'far', sshUser: 'me' } as const

/** A host's server, and how this desktop is bound to it. */
async function startHost() {
  const host = await startTestServer()
  const binding: RemoteBinding = { kind: 'remote', baseUrl: host.server.origin, token: host.signIn().token, config }
  return { ...host, binding }
}

test('a server works with the sign-in of this desktop, follows it, and gives it back', async () => {
  using service = await startAccountService()
  vi.stubEnv('ORVANE_ACCOUNT_URL', service.url)
  const { root: server, binding } = await startHost()
  const { root: desktop } = openTestBackend()
  const { holders, account } = desktop.accounts
  const events = new BackendEventEmitter()
  const ask = vi.fn<AskAccountChoice>()
  const signIn = createServerSignIn({
    auth: { isConfigured: true, exportTokenSnapshot: () => holders.exportTokenSnapshot() },
    events,
    logger: createRecordingLogger().logger,
    holderId: 'desk',
    decide: createServerAccountDecider({
      db: desktop.db,
      readLocalIdentity: async () => (await account.whoami({ forceRefresh: true }))?.user ?? null,
      remoteDirName: '.orvane-server',
      log: createRecordingLogger().logger,
    }),
  })
  const bind = vi.fn<() => void>()
  const connect = async () => (await signIn.beginServerSignInSync(binding, ask)).commit(bind)
  const tokenOfServer = () => server.accounts.holders.getAccessToken()?.reveal()
  const change = (state: Partial<AuthChange>) =>
    events.emit('auth-changed', { authenticated: true, credentialRejected: false, serviceConfigured: true, ...state })

  await expect(connect()).rejects.toThrow('Sign in here first')
  const ada = service.addAccount('ada')
  holders.setAccessToken(ada, null)
  await connect()
  expect([tokenOfServer(), bind.mock.calls.length]).toEqual([ada, 1])

  // Whose account the server keeps is asked once for each pair.
  const bob = service.addAccount('bob')
  holders.setAccessToken(bob, null)
  ask.mockResolvedValue('keep')
  await connect()
  await connect()
  expect([tokenOfServer(), ask.mock.calls]).toEqual([
    ada,
    [[{ connectionName: 'Far', serverEmail: 'ada@example.com', localEmail: 'bob@example.com' }]],
  ])

  holders.setAccessToken(ada, null)
  const stop = signIn.fanOutSignIn(
    () => [binding],
    () => ask,
  )
  change({ authenticated: false, explicitSignOut: true })
  await expect.poll(tokenOfServer).toBeUndefined()
  change({})
  await expect.poll(tokenOfServer).toBe(ada)
  // Whoever changes the account here says whether the servers follow.
  const carol = service.addAccount('carol')
  holders.setAccessToken(carol, null)
  ask.mockResolvedValue('switch')
  change({})
  await expect.poll(tokenOfServer).toBe(carol)
  stop()
  await signIn.releaseServerSignIn(binding, {}, 30_000)
  expect(tokenOfServer()).toBeUndefined()

  vi.stubEnv('ORVANE_ACCOUNT_URL', '')
  const { binding: withoutAccounts } = await startHost()
  await (await signIn.beginServerSignInSync(withoutAccounts, ask)).commit(bind)
  expect(bind).toHaveBeenCalledTimes(4)
})

test('what a newcomer has been shown here is not shown on a host, and the other way round once', async () => {
  const { root: host, binding } = await startHost()
  const { root: desktop } = openTestBackend()
  const welcome = createWelcomeSync(desktop, createRecordingLogger().logger)
  const seen = { [todoGuideId]: { status: 'dismissed', at: 5, revision: 1 } }
  host.settingsWriter.set('onboarding.seenGuides', JSON.stringify(seen))
  desktop.settingsWriter.set(welcomedAtKey, '1000')

  expect(await welcome.syncConnectionWelcomeState(binding)).toBe(true)
  expect(host.db.getSettingParsed(welcomedAtKey)).toBe(1000)
  expect(desktop.db.getSettingParsed('onboarding.seenGuides')).toMatchObject({ [todoGuideId]: { at: 5 } })
  desktop.settingsWriter.delete('onboarding.seenGuides')
  await welcome.syncConnectionWelcomeState(binding)
  expect(desktop.db.getSettingParsed('onboarding.seenGuides')).toBeUndefined()

  const stop = welcome.syncSettingsToRemotes(desktop.events, () => [binding], 0)
  desktop.settingsWriter.set('onboarding.toolbarSetupHidden', 'true')
  await expect.poll(() => host.db.getSettingParsed('onboarding.toolbarSetupHidden')).toBe(true)
  stop()
  await welcome.reportLinkHost(binding)
  expect(host.db.getSettingParsed('links.desktopHost')).toBe('ssh-remote+me@far')
  // A server of a newer version keeps what it has.
  host.settingsWriter.set('onboarding.seenGuides', '[]')
  expect(await welcome.syncConnectionWelcomeState(binding)).toBe(false)
  expect(await welcome.syncConnectionWelcomeState({ ...binding, token: 'bad' })).toBe(false)
})

test.each([
  [{ type: 'wsl', wslDistro: 'Ubuntu' }, 'wsl+Ubuntu'],
  [{ type: 'ssh', sshHost: '::1', sshPort: 2222 }, 'ssh-remote+[::1]:2222'],
  [{ type: 'loopback' }, undefined],
] as const)('links name the machine of %j as %s', (address, expected) =>
  expect(linkHostOf({ id: 'a', name: '', ...address })).toBe(expected),
)
