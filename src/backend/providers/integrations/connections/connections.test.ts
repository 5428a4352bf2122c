/*
 * Exercises connecting, reading, restarting and disconnecting against hosts that run inside the
 * test. Each test builds its own world, connects through it, and then checks what the provider
 * list and the issue pages report. A restart between two checks shows that the result comes from
 * what was stored and not from memory. `await using` disposes of the world when the test ends,
 * also after a failed expectation.
 */
import { describe, expect, test } from 'vitest'
import { createLinear } from '#test/kit/hosts/linear/linear.ts'
import { signInPage } from '#test/kit/hosts/stand-in.ts'
import { startConnected } from '../testing/connected.ts'
import { jiraServers } from '../testing/jira-servers.ts'

/**
 * A registration that would succeed as it stands, so a test can spoil one field at a time. It
 * names the provider `jiraServer`, while `world.connect` takes the integration id `jira-server`.
 */
const request = {
  providerId: 'jiraServer',
  domain: 'https://jira.test/a',
  pat: 'secret-ada',
  expectedAccountId: 'local',
}

type World = Awaited<ReturnType<typeof startConnected>>
const listed = async (world: World, id = 'jiraServer') =>
  (await world.catalogue.listProviders()).find((provider) => provider.id === id)!

describe('tokens on this device', () => {
  test('a connection outlives a restart and a locked keyring, and leaves nothing behind', async () => {
    const linear = createLinear()
    await using world = await startConnected([linear])
    const tokenId = await world.connect('linear', linear.token)

    // The lock comes before the restart, so the restarted world has to start without access to its
    // tokens.
    world.keyring.isLocked = true
    world.restart()
    await expect(world.catalogue.listProviders()).rejects.toThrow('Unlock the keyring')
    // Reading issues reports the failure in its result, whereas listing the providers rejects.
    expect(await world.service.listIssueTrackerIssuesPage({ providerId: 'linear' })).toMatchObject({
      fetchFailed: true,
    })
    expect(await world.tokens.registerSelfHosted(request)).toEqual({ ok: false, reason: 'storage-unavailable' })

    world.keyring.isLocked = false
    world.restart()
    // The same token id shows that neither the failed reads nor the refused registration replaced
    // what was stored.
    expect(await listed(world, 'linear')).toMatchObject({
      readTokenId: tokenId,
      connections: [{ tokenId, primary: true, status: 'ok', resourceName: 'Acme', registration: { sync: 'local' } }],
    })
    expect(await world.service.listIssueTrackerIssuesPage({ providerId: 'linear' })).toMatchObject({ warnings: [] })
    expect(
      JSON.stringify([world.lines, world.announced, world.db.getProviderValue('integrations:configured')]),
    ).not.toContain(linear.token)

    // The list alone could hide a secret that was left behind, so the stored secret is looked up
    // by its token id as well.
    await world.catalogue.disconnect('linear')
    world.restart()
    expect(await listed(world, 'linear')).toMatchObject({ connected: false, connections: [] })
    expect(world.db.getProviderSecret(`session:cloud:linear|${tokenId}`)).toBeUndefined()
  })

  test('when the key of the keyring is gone, the tokens are set aside, and the hosts can be connected again', async () => {
    const linear = createLinear()
    await using world = await startConnected([linear])
    await world.connect('linear', linear.token)
    expect(world.getCredentialRecovery()).toBe(null)

    // With another key the stored tokens can't be opened. Unlike a locked keyring, this must not
    // block the list: it comes back empty and a recovery is announced.
    world.keyring.key = 1
    world.restart()
    const recovery = world.getCredentialRecovery()
    expect(recovery).toEqual({ id: expect.any(String) })
    expect(await listed(world, 'linear')).toMatchObject({ connected: false, connections: [] })
    await world.connect('linear', linear.token)
    world.restart()
    expect(await listed(world, 'linear')).toMatchObject({ connections: [{ status: 'ok' }] })
    // Connecting again neither clears the recovery nor starts a new one, even across a restart.
    expect(world.getCredentialRecovery()).toEqual(recovery)
  })

  // Each `change` is spread last over a valid request that renews an existing connection. For `{
  // pat: 'wrong' }` the domain and account stay right, so only the token can cause the refusal.
  // The trailing space in `'secret-ada '` is the whole fault of that case.
  test.each([
    { reason: 'invalid-url', change: { domain: 'ftp://jira.test' } },
    { reason: 'invalid-url', change: { providerId: 'github', domain: 'https://jira.test' } },
    { reason: 'invalid-provider', change: { providerId: 'asana' } },
    { reason: 'invalid-pat', change: { pat: 'secret-ada ' } },
    { reason: 'account-changed', change: { expectedAccountId: 'other' } },
    { reason: 'token-rejected', change: { pat: 'wrong' } },
    { reason: 'unreachable', change: { domain: 'https://nowhere.test' } },
    { reason: 'unexpected-response', change: { domain: 'https://jira.test/page' } },
  ])('$reason leaves the connection that was there', async ({ reason, change }) => {
    await using world = await startConnected([jiraServers])
    world.hosts.intercept('/page/', signInPage)
    const tokenId = await world.connect('jira-server', request.pat, request.domain)
    expect(await world.tokens.registerSelfHosted({ ...request, reconnectTokenId: tokenId, ...change })).toEqual({
      ok: false,
      reason,
    })
    expect((await listed(world)).connections).toMatchObject([{ tokenId, status: 'ok' }])
  })

  test('each installation reads with its own token, and a new token keeps the read role', async () => {
    await using world = await startConnected([jiraServers])
    const ada = await world.connect('jira-server', 'secret-ada', 'jira.test/a')
    const bob = await world.connect('jira-server', 'secret-bob', 'jira.test/a')
    const eve = await world.connect('jira-server', 'secret-eve', 'jira.test/b')
    // Ada and Bob share the installation `/a`, where the later connection reads. Eve is alone on
    // `/b`, which gives one reader for each installation.
    expect((await listed(world)).readTokenIds).toEqual([bob, eve])
    await world.catalogue.setReadConnection('jiraServer', ada)
    const renewed = await world.connect('jira-server', 'secret-ada-2', 'jira.test/a')
    // The new token belongs to Ada too, so it takes over the role she was just given, and Bob
    // doesn't get it back. Both sides are sorted because the order doesn't matter here.
    expect((await listed(world)).readTokenIds?.toSorted()).toEqual([renewed, eve].toSorted())
    // Three connections are left, so a disconnect that names none of them is refused. Ada's old
    // token id is no longer a valid choice either.
    expect(await world.catalogue.disconnect('jiraServer')).toEqual({ ok: false, reason: 'ambiguous-connection' })
    await expect(world.catalogue.setReadConnection('jiraServer', ada)).rejects.toThrow('Choose a current')

    const integration = await world.service.get('jira-server', 'jira.test')
    const accounts = await Promise.all(
      [renewed, bob, eve].map(async (connectionId) => integration?.getCurrentAccount({ connectionId })),
    )
    expect(accounts.map((account) => account?.name)).toEqual(['ada', 'bob', 'eve'])
    // The requests are compared as a set because their number doesn't matter, only that no token
    // of `/a` was ever sent to `/b`.
    expect(new Set(world.hosts.requestsTo('/b/').map(({ headers }) => headers.authorization))).toEqual(
      new Set(['Bearer secret-eve']),
    )
  })

  test('a namesake in another workspace is a further connection', async () => {
    const linear = createLinear()
    await using world = await startConnected([linear])
    await world.connect('linear', linear.token)
    // Only the account id changes and the name stays, so connections must be told apart by id. The
    // assignment in the next call gives the host and the connection the same new token.
    linear.me.id = 'ada-elsewhere'
    await world.connect('linear', (linear.token = 'lin_api_other'))
    expect((await listed(world, 'linear')).connections).toHaveLength(2)
  })

  test('a token that is refused later is marked, never deleted, and recovers', async () => {
    const linear = createLinear()
    await using world = await startConnected([linear])
    await world.connect('linear', linear.token)
    const read = () => world.service.listIssueTrackerIssuesPage({ providerId: 'linear' })
    // `intercept` returns a function that ends the interception, which later lets the unchanged
    // token work again.
    const mend = world.hosts.intercept('graphql', { status: 401, json: {} })
    // Ten refusals in a row show that repetition doesn't remove the connection either.
    for (let round = 0; round < 10; round++) expect(await read()).toMatchObject({ fetchFailed: true })
    expect((await listed(world, 'linear')).connections).toMatchObject([{ status: 'auth-failed' }])
    mend()
    expect(await read()).toMatchObject({ warnings: [] })
    expect((await listed(world, 'linear')).connections).toMatchObject([{ status: 'ok' }])
  })
})
