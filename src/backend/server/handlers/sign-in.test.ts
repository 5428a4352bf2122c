/*
 * Exercises signing in, pushed tokens, refusals and account user data against a local account
 * service double. Some tests start a whole server, so that restarts and files on disk can be
 * examined; the others call the handlers of an in-process backend through openWith. The recurring
 * question is whether something of one credential survives into a state where another, or none, is
 * in force.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { AuthChange } from '#common/account/auth-state.ts'
import { digestToken } from '#backend/account/credential.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { signInAt } from '#test/kit/requests.ts'
import { startServer } from '#test/kit/server.ts'
import { whoamiCacheKey } from '../accounts/active-organisation.ts'
import { runInRequestContext } from '../request-context.ts'
import { openTestBackend } from '../testing/test-backend.ts'

/**
 * Deliberately out of order, with the default in the middle and one lower-case name, so that the
 * choice and the sorting both show in the whoami answer.
 */
const organizations = [
  { id: 'z', name: 'Zeta' },
  { id: 'own', name: 'Own', role: 'owner', isDefault: true },
  { id: 'a', name: 'alpha', role: 'member' },
]

/**
 * Opens a backend whose account and flag addresses both point to the given service. In the result,
 * `account` is a set of handlers, while `accounts` holds the backend's own account services.
 */
function openWith({ url }: { url: string }) {
  // Stubbed before the backend is opened, so the addresses are in place while it is built.
  vi.stubEnv('ORVANE_ACCOUNT_URL', url)
  vi.stubEnv('ORVANE_FEATURE_FLAGS_URL', url)
  const { root, lines } = openTestBackend()
  const changes: AuthChange[] = []
  root.events.on('auth-changed', (change) => void changes.push(change))
  return { ...root, ...root.handlers, lines, changes }
}

test('without an address, every question about the account has its answer at once, and nothing warns', async () => {
  const { root, lines } = openTestBackend()
  const { app, account } = root.handlers
  const stored = JSON.stringify({
    user: { id: 'u', email: 'e' },
    organization: organizations[0],
    otherOrganizations: [],
  })
  // A remembered identity is planted to show that it is neither served without an account service
  // nor removed by the sign-out below.
  root.db.setSetting(whoamiCacheKey, stored)

  expect(await app.getAuthState()).toEqual({
    authenticated: false,
    credentialRejected: false,
    serviceConfigured: false,
  })
  // All five reads are started before any is awaited.
  const reads = [
    account.getUser(),
    account.whoami(),
    account.getAiCredits('o'),
    account.getAiUsageBreakdown('o', 'u'),
    root.accounts.activeOrganization.read(),
  ]
  expect(await Promise.all(reads.map(async (read) => read))).toEqual([null, null, null, null, null])
  expect([await account.refreshAccount(), await app.listFeatureFlags(), await app.listExperimentArms()]).toEqual([
    true,
    [],
    {},
  ])
  // A blank organisation id is refused even here, so the null answers above don't hide a bad
  // argument.
  await expect(account.getAiCredits(' ')).rejects.toThrow('getAiCredits requires an organizationId')
  for (const ask of [
    () => app.getLoginUrl(),
    () => app.exchangeAuthCode('c'),
    () => app.getConnectUrl('r', 'github'),
    () => app.setAccessToken('t'),
  ]) {
    await expect(ask()).rejects.toThrow('No account service is set up.')
  }
  // Neither call may throw when there is nothing to sign out of.
  await app.logout()
  await app.clearInMemoryAuth({ reason: 'sign-out' })
  // User data still works without an account service; the update is read back below.
  await root.accounts.userData.update(() => ({ hidden: 1 }))

  expect(await root.accounts.cloudAccount.getAccount()).toEqual({ id: 'local' })
  expect((await root.accounts.userData.read()).document).toEqual({ hidden: 1 })
  expect(root.db.getSetting(whoamiCacheKey)).toBe(stored)
  expect(lines.filter(({ level }) => level === 'warn' || level === 'error')).toEqual([])
})

test('a sign-in outlives a restart, its token is readable nowhere, and a sign-out leaves nothing of it', async () => {
  using service = await startAccountService()
  const token = service.addAccount('ada', { organizations })
  // Disposal runs in reverse order, so the server is disposed of before the account service it
  // depends on.
  await using server = await startServer({ env: { ORVANE_ACCOUNT_URL: service.url } })
  const request = await signInAt(server.signInAddress)

  // No login address has been asked for yet, so there is no pending sign-in that a code could
  // complete.
  await expect(request('/api/auth/exchange-code', { code: 'early' })).rejects.toThrow('auth_no_pending_sign_in')
  const loginUrl = await request<string>('/api/auth/login-url')
  // A wrong code doesn't use up the pending sign-in: the next exchange succeeds with the same
  // login address.
  await expect(request('/api/auth/exchange-code', { code: 'wrong' })).rejects.toThrow('auth_code_expired')
  await request('/api/auth/exchange-code', { code: service.signInAt(loginUrl, token) })
  // Whatever whoami answers from here on must come from a sign-in that was kept across the
  // restart.
  await server.restart()

  // The default organisation is the active one and loses its isDefault mark. The others are sorted
  // by name regardless of case: alpha, then Zeta.
  expect(await request('/api/account/whoami')).toEqual({
    user: { id: 'id-ada', name: 'ada', email: 'ada@example.com' },
    organization: { id: 'own', name: 'Own', role: 'owner' },
    otherOrganizations: [organizations[2], organizations[0]],
  })
  expect(await request('/api/account/ai-credits?organizationId=own')).toEqual({
    own: { limit: 1000, used: 250 },
    shared: null,
    resetsOn: null,
  })
  // Every file under the data directory is searched for the raw token, so a new place of storage
  // is covered without changing the test.
  const files = readdirSync(server.dataDir, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  expect(files.filter(({ parentPath, name }) => readFileSync(join(parentPath, name)).includes(token))).toEqual([])

  await request('/api/auth/logout', {})
  // The second restart shows that the sign-out was kept too, and didn't only clear memory.
  await server.restart()
  expect(await request('/api/auth/state')).toMatchObject({ authenticated: false, serviceConfigured: true })
  expect(JSON.stringify(await request('/api/settings'))).not.toContain('ada@')
})

test('pushed tokens take turns, a refused one is not taken, and nothing of one account is served to the next', async () => {
  using service = await startAccountService()
  const [ada, bob] = [service.addAccount('ada'), service.addAccount('bob')]
  const { app, account, changes } = openWith(service)
  // Asks for the name and the experiment arms together, since both have to change with the
  // account.
  const whoIsIt = async () => [(await account.whoami())?.user.name, await app.listExperimentArms()]

  // The service doesn't know this token, so the push is answered with an error code and doesn't
  // throw.
  expect(await app.setAccessToken('forged')).toMatchObject({ authenticated: false, errorCode: 'auth_token_rejected' })
  await app.setAccessToken(ada, null, 'laptop')
  expect(await whoIsIt()).toEqual(['ada', { 'new-start': 'ada' }])
  // Taken while ada is active, to be used after bob has taken over.
  const epoch = await app.getCredentialEpoch()
  await app.setAccessToken(bob, null, 'desk')
  // The same token gets a second holder, which matters for the release by 'desk' below.
  await app.setAccessToken(bob, null, 'phone')
  expect(await whoIsIt()).toEqual(['bob', { 'new-start': 'bob' }])
  // The epoch belongs to ada's turn, so connecting a provider for it is refused now that bob is
  // active.
  await expect(app.getConnectUrl('back', 'github', epoch)).rejects.toMatchObject({ name: 'AuthSupersededError' })

  // 'desk' isn't the holder that pushed ada's token, so the token stays and can come back below.
  await app.clearInMemoryAuth({ tokenDigest: digestToken(ada), holderId: 'desk' })
  // 'phone' still holds bob's token after 'desk' lets go of it.
  await app.clearInMemoryAuth({ tokenDigest: digestToken(bob), holderId: 'desk' })
  // Three accepted pushes and two releases have announced three changes in all.
  expect(changes).toHaveLength(3)
  // Revoking drops the token whatever its holders. This is the fourth change, and ada's token,
  // which was kept, takes over again.
  await app.clearInMemoryAuth({ tokenDigest: digestToken(bob), mode: 'revoke' })
  expect([changes.length, (await whoIsIt())[0]]).toEqual([4, 'ada'])

  // This token expired a millisecond before the push, so ada stays active although bob's came
  // later.
  await app.setAccessToken(bob, Date.now() - 1, 'late')
  expect((await whoIsIt())[0]).toBe('ada')
  // The last token goes, and the reason given marks the change as an explicit sign-out.
  await app.clearInMemoryAuth({ tokenDigest: digestToken(ada), holderId: 'laptop', reason: 'sign-out' })
  expect(changes.at(-1)).toMatchObject({ authenticated: false, explicitSignOut: true })
})

test('a paired device signs in to its owner’s account only', async () => {
  using service = await startAccountService()
  const { app } = openWith(service)
  // The owner id has the form in which the service names its accounts, 'id-' and the name, so only
  // ada matches.
  const device = { role: 'client', ownerAccountDeviceUserId: 'id-ada', sessionId: 's' } as Parameters<
    typeof runInRequestContext
  >[0]
  // Both requests run inside the device's context, because the handlers read the owner from it.
  const signInAs = async (name: string) =>
    runInRequestContext(device, async () =>
      app.exchangeAuthCode(service.signInAt(await app.getLoginUrl(), service.addAccount(name))),
    )
  await expect(signInAs('mallory')).rejects.toMatchObject({ code: 'auth_account_mismatch' })
  expect(await signInAs('ada')).toMatchObject({ authenticated: true })
})

test('a refusal marks the credential only when a probe confirms it, and probes keep their distance', async () => {
  using service = await startAccountService()
  const token = service.addAccount('ada')
  const { app, account, accounts } = openWith(service)
  await app.setAccessToken(token)
  // Placed before the service's other routes. It refuses only /roles; undefined leaves other paths
  // to the routes behind it.
  service.routes.unshift(({ url }) => (url.pathname === '/roles' ? [403] : undefined))

  expect(await account.whoami()).toMatchObject({ user: { name: 'ada' } })
  // The token is still good, so this probe doesn't confirm the refusal.
  await accounts.rejections.report('test')
  service.revoke(token)
  // The token is revoked by now, but this report comes too soon after the last probe, so the state
  // stays unmarked.
  await accounts.rejections.report('test')
  expect(await app.getAuthState()).toMatchObject({ credentialRejected: false })
  // Forcing skips the distance between probes, and the revoked token is found out. The sign-in
  // itself remains, so authenticated is still true.
  await accounts.rejections.report('test', { force: true })
  expect(await app.getAuthState()).toMatchObject({ authenticated: true, credentialRejected: true })
  // A rejected credential gives no account at all, unlike the 'local' one of a backend without a
  // service.
  expect(await accounts.cloudAccount.getAccount()).toBeUndefined()

  await app.setAccessToken(service.addAccount('ada'))
  expect(await app.getAuthState()).toMatchObject({ credentialRejected: false })
})

test('updates of the user data see each other, and none lands in another account', async () => {
  using service = await startAccountService()
  const {
    app,
    accounts: { userData },
  } = openWith(service)
  await app.setAccessToken(service.addAccount('ada'))
  const count = () => userData.update(({ count: before = 0 }) => ({ count: Number(before) + 1 }))
  // Started together but applied one after another: the count goes from 0 to 1, the update that
  // returns undefined writes nothing, and the last one makes 2. Hence two POST requests for three
  // updates.
  await Promise.all([count(), userData.update(() => undefined), count()])
  const { document, credential } = await userData.read()
  expect([document, service.requests.filter((line) => line.startsWith('POST')).length]).toEqual([{ count: 2 }, 2])

  await app.setAccessToken(service.addAccount('bob'))
  // The credential was read during ada's turn, so the write is refused and bob's document stays
  // empty.
  await expect(userData.update(() => document, { credential })).rejects.toMatchObject({ name: 'CredentialMovedError' })
  expect((await userData.read()).document).toEqual({})
})
