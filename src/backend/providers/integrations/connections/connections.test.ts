import { describe, expect, test } from 'vitest'
import { createLinear } from '#test/kit/hosts/linear/linear.ts'
import { routes, signInPage, type StandIn } from '#test/kit/hosts/stand-in.ts'
import { startConnected } from '../testing/connected.ts'
import type { AccountCloud } from './owner-context.ts'

/** Two Jira Servers on one host, which know nothing but whose token they were given. */
const jiraServers: StandIn = {
  hostNames: ['jira.test'],
  handle: routes({
    'GET /:context/rest/api/2/myself': ({ headers }) => {
      const name = /^Bearer secret-(\w+)/.exec(headers.authorization ?? '')?.[1]
      return name ? { json: { key: name, name, displayName: name, avatarUrls: {} } } : { status: 401, json: {} }
    },
  }),
}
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

    world.keyring.isLocked = true
    world.restart()
    await expect(world.catalogue.listProviders()).rejects.toThrow('Unlock the keyring')
    expect(await world.service.listIssueTrackerIssuesPage({ providerId: 'linear' })).toMatchObject({
      fetchFailed: true,
    })
    expect(await world.tokens.registerSelfHosted(request)).toEqual({ ok: false, reason: 'storage-unavailable' })

    world.keyring.isLocked = false
    world.restart()
    expect(await listed(world, 'linear')).toMatchObject({
      readTokenId: tokenId,
      connections: [{ tokenId, primary: true, status: 'ok', registration: { sync: 'local' } }],
    })
    expect(await world.service.listIssueTrackerIssuesPage({ providerId: 'linear' })).toMatchObject({ warnings: [] })
    expect(
      JSON.stringify([world.lines, world.announced, world.db.getProviderValue('integrations:configured')]),
    ).not.toContain(linear.token)

    await world.catalogue.disconnect('linear')
    world.restart()
    expect(await listed(world, 'linear')).toMatchObject({ connected: false, connections: [] })
    expect(world.db.getProviderSecret(`session:cloud:linear|${tokenId}`)).toBeUndefined()
  })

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
    expect((await listed(world)).readTokenIds).toEqual([bob, eve])
    await world.catalogue.setReadConnection('jiraServer', ada)
    const renewed = await world.connect('jira-server', 'secret-ada-2', 'jira.test/a')
    expect((await listed(world)).readTokenIds?.toSorted()).toEqual([renewed, eve].toSorted())
    expect(await world.catalogue.disconnect('jiraServer')).toEqual({ ok: false, reason: 'ambiguous-connection' })
    await expect(world.catalogue.setReadConnection('jiraServer', ada)).rejects.toThrow('Choose a current')

    const integration = await world.service.get('jira-server', 'jira.test')
    const accounts = await Promise.all(
      [renewed, bob, eve].map(async (connectionId) => integration?.getCurrentAccount({ connectionId })),
    )
    expect(accounts.map((account) => account?.name)).toEqual(['ada', 'bob', 'eve'])
    expect(new Set(world.hosts.requestsTo('/b/').map(({ headers }) => headers.authorization))).toEqual(
      new Set(['Bearer secret-eve']),
    )
  })

  test('a token that is refused later is marked, never deleted, and recovers', async () => {
    const linear = createLinear()
    await using world = await startConnected([linear])
    await world.connect('linear', linear.token)
    const read = () => world.service.listIssueTrackerIssuesPage({ providerId: 'linear' })
    const mend = world.hosts.intercept('graphql', { status: 401, json: {} })
    for (let round = 0; round < 10; round++) expect(await read()).toMatchObject({ fetchFailed: true })
    expect((await listed(world, 'linear')).connections).toMatchObject([{ status: 'auth-failed' }])
    mend()
    expect(await read()).toMatchObject({ warnings: [] })
    expect((await listed(world, 'linear')).connections).toMatchObject([{ status: 'ok' }])
  })
})

function createCloud() {
  const rows: { tokenId: string; provider: string; domain: string; accessToken: string; type: string }[] = []
  const state = { rows, loses: undefined as 'upload' | 'answer' | undefined }
  const cloud: AccountCloud = {
    getCredential: () => ({ fingerprint: 'ada', tenure: 1 }),
    fetchAccountInfo: async () => ({ id: 'ada' }),
    async request(path, { method = 'GET', body }) {
      const row = rows.find(({ tokenId }) => path.endsWith(`/${tokenId}`))
      if (method === 'GET') return Response.json({ data: row ?? rows.map(({ accessToken: _token, ...rest }) => rest) })
      if (state.loses === 'upload') throw new Error('fetch failed')
      if (method === 'DELETE') rows.splice(rows.indexOf(row!), 1)
      else if (row) Object.assign(row, JSON.parse(body as string))
      else rows.push({ tokenId: `cloud-${rows.length}`, ...JSON.parse(body as string) })
      if (state.loses === 'answer') throw new Error('fetch failed')
      return Response.json({})
    },
  }
  return { cloud, state }
}

describe('tokens in the account cloud', () => {
  const signedIn = { ...request, expectedAccountId: 'ada' }

  test.each(['upload', 'answer'] as const)('a lost %s ends in one row after a restart', async (loses) => {
    const { cloud, state } = createCloud()
    await using world = await startConnected([jiraServers], { cloud })
    state.loses = loses
    expect(await world.tokens.registerSelfHosted(signedIn)).toMatchObject({ ok: true, status: 'pending' })
    state.loses = undefined
    world.restart()
    await world.tokens.retryPending(true)
    expect(state.rows).toMatchObject([{ tokenId: 'cloud-0', accessToken: 'secret-ada' }])
    await expect
      .poll(async () => (await listed(world)).connections)
      .toMatchObject([{ tokenId: 'cloud-0', status: 'ok' }])
  })

  test('a row that the person did not know of is not overwritten, and a known one moves to the device', async () => {
    const { cloud, state } = createCloud()
    state.rows.push({
      tokenId: 'theirs',
      provider: 'jiraServer',
      domain: request.domain,
      accessToken: 'secret-bob',
      type: 'pat',
    })
    await using world = await startConnected([jiraServers], { cloud })
    await world.tokens.registerSelfHosted({ ...signedIn, expectedExistingTokenId: null })
    expect(state.rows).toMatchObject([{ accessToken: 'secret-bob' }])
    const [waiting] = (await listed(world)).pendingRegistrations!
    expect(waiting?.registration.reason).toBe('cloud-conflict')
    await world.catalogue.disconnect('jiraServer', waiting!.connectionId)

    const move = { providerId: 'jiraServer', expectedAccountId: 'ada', tokenId: 'theirs', storage: 'local' }
    expect(await world.tokens.moveSelfHostedConnection(move)).toMatchObject({ ok: true, status: 'local' })
    expect(state.rows).toEqual([])
    expect((await listed(world)).connections).toMatchObject([{ accountName: 'bob', registration: { sync: 'local' } }])
  })
})
