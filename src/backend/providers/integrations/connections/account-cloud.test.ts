/*
 * Checks that connections to self-hosted Jira servers stay in step with the tokens that an account
 * keeps in the cloud, even when requests fail, answers get lost or rows change midway. A test
 * calls `start`, which joins a local account service to a connected world and adds helpers to it.
 * It then breaks chosen requests with `fail`, acts, mends the fault and lists again, as `listed`
 * first retries what is pending. The outcome is read from the cloud's rows, the pending
 * registrations and the provider list. Rows get ids in order of creation, which is why tests can
 * name `cloud-1` or `cloud-3`.
 */
import { describe, expect, test } from 'vitest'
import type { RegistrationRequest } from '#common/providers/registration.ts'
import { AuthenticationError } from '#backend/providers/clients/core/errors.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { createAccountTokens } from '#test/kit/account-tokens.ts'
import { startConnected } from '../testing/connected.ts'
import { jiraServers } from '../testing/jira-servers.ts'
import type { AccountCloud } from './owner-context.ts'

const [siteA, siteB, siteC] = ['https://jira.test/a', 'https://jira.test/b', 'https://jira.test/c'] as const
/**
 * The access tokens carry the name of the person they belong to, so `secret-ada` goes with the
 * expected account `id-ada`, and a test can tell by the name whose token is in use.
 */
const who = { providerId: 'jiraServer', expectedAccountId: 'id-ada' } as const

/** Starts a stand-in for the account service, to which ada is signed in. */
async function start() {
  const service = await startAccountService()
  const stored = createAccountTokens()
  service.routes.push(stored.route)
  // This one object is changed in place by `signInAs`. The request function reads it at the time
  // of a call, so later requests go out under the new account without a restart.
  const credential = { fingerprint: service.addAccount('ada'), tenure: 1 }
  const request: AccountCloud['request'] = (path, init) =>
    fetch(`${service.url}/${path}`, { ...init, headers: { authorization: `Bearer ${credential.fingerprint}` } })
  const fetchAccountInfo = async () => (await (await request('user', {})).json()) as { id: string }
  // `getCredential` hands out a copy. What the code under test has kept from an earlier call
  // therefore does not change when somebody else signs in, and it can notice the difference.
  const world = await startConnected([jiraServers], {
    cloud: { getCredential: () => ({ ...credential }), request, fetchAccountInfo },
  })
  // Fetched before `Object.assign` puts a new disposer on the same object. Looked up later, it
  // would be the new one, which would then call itself.
  const dispose = world[Symbol.asyncDispose]

  return Object.assign(world, {
    stored,
    requests: service.requests,
    rows: stored.of('ada'),
    // `more` is spread last, so a test can override the provider, domain or token as well as add a
    // type or an account name.
    add: (domain: string, accessToken: string, more = {}) =>
      stored.add('ada', { provider: 'jiraServer', domain, accessToken, ...more }),
    register: (more: Partial<RegistrationRequest> = {}) =>
      world.tokens.registerSelfHosted({ ...who, domain: siteA, pat: 'secret-ada', ...more }),
    move: (tokenId: string, storage: string) => world.tokens.moveSelfHostedConnection({ ...who, tokenId, storage }),
    pending: async () => (await world.tokens.getAccount())!.pending,
    /** Answers the provider list after trying all pending registrations again. */
    async listed() {
      // Awaiting the retry first matters, because listing alone starts one without waiting for it,
      // and the answer could then miss its effect.
      await world.tokens.retryPending(true)
      return (await world.catalogue.listProviders({ force: true })).find(({ id }) => id === 'jiraServer')!
    },
    // Both fields change together: the new account has its own fingerprint, and the tenure goes
    // from 1 to 2.
    signInAs: (name: string) => Object.assign(credential, { fingerprint: service.addAccount(name), tenure: 2 }),
    /** Makes requests fail. Answers a function that ends this. With `done`, the cloud first carries out the request. */
    fail(pattern: RegExp, status: number, { done = false, body = {} as unknown, meanwhile = () => {} } = {}) {
      let isOn = true
      // Put in front of the routes already there, so that it sees a request before the stored
      // tokens do. Answering undefined leaves the request to them.
      service.routes.unshift(async (call) => {
        if (!isOn || !pattern.test(`${call.request.method} ${call.url.pathname}`)) return undefined
        // The real answer is discarded. The row has changed in the cloud, but the caller sees only
        // the failing status, as if the answer had been lost.
        if (done) await stored.route(call)
        // Runs after the request has been carried out, if it was, and before the caller gets an
        // answer. Tests use this moment to change a row or the account.
        meanwhile()
        return [status, body]
      })
      return () => void (isOn = false)
    },
    // The world goes first and the service after it, so the service is still there for requests
    // made while the world shuts down.
    async [Symbol.asyncDispose]() {
      await dispose()
      service[Symbol.dispose]()
    },
  })
}

/**
 * Matches only the creation of a row. An update is a PUT and needs a pattern of its own.
 */
const upload = /^POST .*provider-tokens$/

describe('uploads', () => {
  // With `done` the row exists although the caller saw a 503, and without it there is none. The
  // retry after the restart must find the first and create the second, and end with `cloud-1` both
  // times.
  test.each([false, true])('one without an answer (done: %s) ends in one row after a restart', async (done) => {
    await using world = await start()
    const mend = world.fail(upload, 503, { done })
    // A missing answer is no failure for the person: the registration is accepted and waits.
    expect(await world.register()).toMatchObject({ ok: true, status: 'pending' })
    mend()
    world.restart()
    expect((await world.listed()).connections).toMatchObject([{ tokenId: 'cloud-1', status: 'ok' }])
    expect(world.rows).toMatchObject([{ accessToken: 'secret-ada' }])
    expect(await world.pending()).toEqual([])
  })

  test.each([
    { name: 'create that arrived', method: upload, done: true },
    { name: 'create that was lost', method: upload, done: false },
    { name: 'update that arrived', method: /^PUT/, done: true },
    { name: 'update that was lost', method: /^PUT/, done: false },
  ])('another token after an unanswered $name takes its place', async ({ method, done }) => {
    await using world = await start()
    // A create starts from an empty cloud, and an update needs a row to replace, so only the
    // latter two cases add one.
    const reconnectTokenId = method === upload ? undefined : world.add(siteA, 'secret-old').tokenId
    const mend = world.fail(method, 503, { done })
    await world.register({ reconnectTokenId })
    mend()
    // The second token must be uploaded at once and also supersede the waiting one. Otherwise a
    // later retry could bring `secret-ada` back.
    expect(await world.register({ reconnectTokenId, pat: 'secret-new' })).toMatchObject({ status: 'synced' })
    expect(world.rows).toMatchObject([{ accessToken: 'secret-new' }])
    expect(await world.listed()).not.toHaveProperty('pendingRegistrations')
  })

  test('a row that the person did not know of, or that changed meanwhile, is not overwritten', async () => {
    await using world = await start()
    const row = world.add(siteA, 'secret-bob')
    // Null says that the person knows of no row for this server. There is one, so the upload must
    // stop as a conflict and leave `secret-bob` alone.
    await world.register({ expectedExistingTokenId: null })
    const [waiting] = (await world.listed()).pendingRegistrations!
    expect(waiting?.registration.reason).toBe('cloud-conflict')
    // Clears the first conflict, so that the one found below can only come from the second half.
    await world.catalogue.disconnect('jiraServer', waiting!.connectionId)

    // The row changes while the update is being refused. The retry in `listed` then meets
    // `secret-eve` where the registration had seen `secret-bob`, and must not write over it.
    const mend = world.fail(/^PUT/, 503, { meanwhile: () => void (row.accessToken = 'secret-eve') })
    await world.register({ reconnectTokenId: row.tokenId })
    mend()
    expect((await world.listed()).pendingRegistrations).toMatchObject([{ registration: { reason: 'cloud-conflict' } }])
    expect(world.rows).toMatchObject([{ accessToken: 'secret-eve' }])
  })

  test('a withdrawn upload is found in the cloud and shown until its row is removed', async () => {
    await using world = await start()
    // The function that ends the fault is not kept, so uploads fail until the test is over. The
    // row `cloud-1` is created all the same.
    world.fail(upload, 503, { done: true })
    await world.register()
    const [{ id } = { id: '' }] = await world.pending()
    expect(await world.catalogue.disconnect('jiraServer', id)).toMatchObject({ remoteCleanupPending: true })
    await world.tokens.retryPending(true)
    // Looks at the last list that was announced, without asking for one, and polls because that
    // may come a little later than the retry.
    await expect
      .poll(() => world.announced.at(-1)?.find(({ id }) => id === 'jiraServer')?.pendingRegistrations)
      .toMatchObject([{ cleanupOnly: true, registration: { cleanup: { tokenId: 'cloud-1', available: true } } }])
    await world.catalogue.disconnect('jiraServer', 'cloud-1')
    world.restart()
    // Passes when the field is missing and also when it is undefined, since `expect.anything()`
    // matches neither.
    expect(await world.listed()).toEqual(expect.not.objectContaining({ pendingRegistrations: expect.anything() }))
  })

  test('a withdrawn upload that never arrived does not bar the next token', async () => {
    await using world = await start()
    // Without `done` the cloud never gets a row, so there is nothing to clean up and the next
    // token can be uploaded directly.
    const mend = world.fail(upload, 503)
    await world.register()
    await world.catalogue.disconnect('jiraServer')
    mend()
    expect(await world.register({ pat: 'secret-new' })).toMatchObject({ status: 'synced' })
    expect(await world.listed()).not.toHaveProperty('pendingRegistrations')
  })

  test('an unanswered upload to another installation is left for the person to remove', async () => {
    await using world = await start()
    const mend = world.fail(upload, 503, { done: true })
    await world.register()
    mend()
    // The waiting registration's own id serves as the one to reconnect, while the domain changes
    // from site A to site B. The unanswered upload has already left a row for site A.
    await world.register({ domain: siteB, reconnectTokenId: (await world.pending())[0]!.id })
    world.restart()
    expect(await world.pending()).toMatchObject([{ reason: 'cleanup-required' }])
    await world.listed()
    // Listing must neither delete the row of site A nor upload site B yet. Only after the person
    // has removed `cloud-1` does the next listing bring the new row.
    expect(world.rows).toMatchObject([{ domain: siteA }])
    await world.catalogue.disconnect('jiraServer', 'cloud-1')
    await world.listed()
    expect(world.rows).toMatchObject([{ domain: siteB }])
  })

  test('nothing of one account reaches the next, also in the middle of an upload', async () => {
    await using world = await start()
    // The status is 201, so the upload itself succeeds. Ada's row is stored first, then bob signs
    // in, and only then does the answer arrive.
    const mend = world.fail(upload, 201, { done: true, meanwhile: () => void world.signInAs('bob') })
    expect(await world.register()).toEqual({ ok: false, reason: 'account-changed' })
    mend()
    await world.followAccountChange()
    expect(await world.listed()).toMatchObject({ connections: [] })
    // Three places could leak something to bob: his rows in the cloud, the pending registrations
    // and the configured integrations.
    expect([world.stored.of('bob'), await world.pending(), world.service.getConfigured()]).toEqual([[], [], []])
  })
})

describe('a reconnect to another installation', () => {
  async function startWithTwo() {
    const world = await start()
    // These become `cloud-1` and `cloud-2`. The reconnect replaces the first, and the second shows
    // that an uninvolved connection keeps its place.
    const [old] = [world.add(siteA, 'secret-old'), world.add(siteC, 'secret-eve')]
    return Object.assign(world, { reconnect: () => world.register({ domain: siteB, reconnectTokenId: old.tokenId }) })
  }

  // The faults strike at different steps. The last pattern has no anchor or method, so it stops
  // every request for provider tokens from the first one on, while the others let the new token be
  // uploaded.
  test.each([
    { name: 'a refused removal', fault: /^DELETE/, status: 404, reason: 'previous-removal-pending' },
    { name: 'a failed change of the primary', fault: /primary$/, status: 503, reason: 'primary-not-restored' },
    { name: 'a cloud that is away from the start', fault: /provider-tokens/, status: 503, reason: 'unreachable' },
  ])('after $name it still removes the old token and leads', async ({ fault, status, reason }) => {
    await using world = await startWithTwo()
    const mend = world.fail(fault, status)
    await world.reconnect()
    expect(await world.pending()).toMatchObject([{ reason }])
    mend()
    expect((await world.listed()).connections.filter(({ primary }) => primary)).toMatchObject([{ baseUrl: siteB }])
    // The order counts here: the new row has to stand before that of site C, as the old one did,
    // and the row of site A must be gone.
    expect(world.rows.map(({ domain }) => domain)).toEqual([siteB, siteC])
  })

  test('the read role follows, also when the list is read in between', async () => {
    await using world = await startWithTwo()
    await world.catalogue.setReadConnection('jiraServer', 'cloud-1')
    // Site B already has a row, `cloud-3`, before the reconnect, so the update that fails below
    // concerns that row and the read role has to end on it.
    world.add(siteB, 'secret-bob', { type: 'oauth' })
    // Moves the last row, that of site B, to the front.
    world.rows.unshift(world.rows.pop()!)
    // The list is read while the update is being refused and nobody waits for it. That reading
    // must not drop the read role which `cloud-1` still holds.
    const mend = world.fail(/^PUT/, 503, { meanwhile: () => void world.catalogue.listProviders({ force: true }) })
    await world.reconnect()
    mend()
    await world.listed()
    await expect.poll(() => world.db.getProviderValue('read-connections:id-ada')).toContain('cloud-3')
  })

  test.each(['choose another primary', 'disconnect'])('an unfinished one ends when they %s', async (act) => {
    await using world = await startWithTwo()
    const mend = world.fail(/primary$/, 503)
    await world.reconnect()
    await world.listed()
    // Retried without force while the fault lasts, so the reconnect is still unfinished when the
    // person acts.
    await world.tokens.retryPending()
    mend()
    if (act === 'disconnect') await world.catalogue.disconnect('jiraServer', 'cloud-3')
    else await world.service.setPrimaryConnection('jira-server', 'cloud-2')
    await world.listed()
    // Both acts leave `cloud-2` in the lead. An empty pending list shows that the unfinished
    // reconnect does not come back later to put `cloud-3` there.
    expect([world.rows[0]?.tokenId, await world.pending()]).toEqual(['cloud-2', []])
  })
})

describe('moves', () => {
  test('to the device and back', async () => {
    await using world = await start()
    // The row leaves the cloud as part of the move, and the connection stays listed with the
    // account name that belongs to its token.
    const moved = await world.move(world.add(siteA, 'secret-bob').tokenId, 'local')
    expect(world.rows).toEqual([])
    expect((await world.listed()).connections).toMatchObject([{ accountName: 'bob', registration: { sync: 'local' } }])
    expect(await world.tokens.deviceOnlyInstallations('jiraServer', 'outgoing')).toHaveLength(1)
    // The empty id only satisfies the type. Had the first move failed, the second one would fail
    // on it as well.
    expect(await world.move(moved.ok ? moved.connectionId : '', 'cloud')).toMatchObject({ status: 'synced' })
    expect(world.rows).toMatchObject([{ accessToken: 'secret-bob' }])
  })

  test('a copy that another device replaced meanwhile stays, and one that would not go is told of', async () => {
    await using world = await start()
    const row = world.add(siteA, 'secret-bob')
    const replace = () => void (row.accessToken = 'secret-eve')
    // Changes the row during the move, at the moment when the Jira server is asked whose token it
    // is. This happens once, so later checks are not disturbed.
    world.hosts.intercept('myself', (_, usual) => Promise.try(replace).then(usual), { times: 1 })
    expect(await world.move(row.tokenId, 'local')).toEqual({ ok: false, reason: 'cloud-copy-replaced' })
    // `cloud-0` is the id of no row, so the copy that the person meant to replace has already
    // gone.
    const gone = { storage: 'local', expectedExistingTokenId: 'cloud-0' } as const
    expect(await world.register(gone)).toEqual({ ok: false, reason: 'cloud-copy-replaced' })
    // Deletions now fail. The token is kept on the device, but the answer has to say that the
    // cloud's copy may still exist.
    world.fail(/^DELETE/, 503)
    expect(await world.register({ ...gone, expectedExistingTokenId: row.tokenId })).toMatchObject({
      reason: 'cloud-removal-unconfirmed',
      allVisibleDropToken: expect.anything(),
    })
    expect(world.rows).toMatchObject([{ accessToken: 'secret-eve' }])
  })

  test.each(['cloud-conflict', 'domain-taken-by-oauth'])('%s leaves the connection on the device', async (reason) => {
    await using world = await start()
    await world.register({ storage: 'local' })
    const [{ id } = { id: '' }] = await world.pending()
    const error = { code: '400.1', message: 'User already has a connection for this domain' }
    // Either a row for the same server is in the way, or the cloud itself refuses the upload with
    // an error in its body. The local connection must keep its id in both cases.
    if (reason === 'cloud-conflict') world.add(siteA, 'secret-bob')
    else world.fail(upload, 400, { body: { error } })
    await world.move(id, 'cloud')
    expect((await world.listed()).connections.map(({ tokenId }) => tokenId)).toContain(id)
  })
})

describe('sessions', () => {
  // Reads without a connection id go to the provider's default, and with one to that connection.
  // Both must share a single renewal.
  test.each([undefined, 'cloud-1'])('a refused token is renewed once for all readers of %s', async (connectionId) => {
    await using world = await start()
    const row = world.add(siteA, 'stale', { type: 'oauth' })
    await world.listed()
    const integration = (await world.service.get('jira-server', 'jira.test'))!
    const read = () => integration.getCurrentAccount({ connectionId, expiryOverride: true })
    await expect(read()).rejects.toThrow(AuthenticationError)
    row.accessToken = 'secret-ada'
    // Three readers start together, and `allSettled` accepts that some of them may still fail.
    // What matters is the read after them.
    await Promise.allSettled([read(), read(), read()])
    expect(await read()).toMatchObject({ name: 'ada' })
    // Counted over the whole test, so the first, failing read is included as well.
    expect(world.requests.filter((request) => request.endsWith('/refresh'))).toHaveLength(1)
  })

  test('a disconnected integration reads nothing until it connects, and says when its session changes', async () => {
    await using world = await start()
    const row = world.add(siteA, 'secret-ada')
    await world.listed()
    const integration = (await world.service.get('jira-server', 'jira.test'))!
    const states: unknown[] = []
    integration.onDidChange(() => void states.push(integration.maybeConnected))
    await integration.disconnect()
    expect(await integration.getCurrentAccount()).toBeUndefined()
    expect(await integration.connect()).toBe(true)
    // The token changes in the cloud while the session holds the old one. Only a reauthentication
    // that fetches it again can answer `bob`.
    row.accessToken = 'secret-bob'
    await integration.reauthenticate()
    // One event came from the disconnect, one from the connect and one from the reauthentication,
    // in that order.
    expect([(await integration.getCurrentAccount())?.name, states]).toEqual(['bob', [false, true, true]])
  })
})

describe('the list', () => {
  test('a deleted connection stays gone while the cloud is away', async () => {
    await using world = await start()
    world.add(siteA, 'secret-ada')
    await world.listed()
    // From here on the cloud's list can not be read, not even after the restart, so the deletion
    // has to be remembered on this side.
    world.fail(/^GET .*provider-tokens$/, 503)
    await world.catalogue.disconnect('jiraServer')
    world.restart()
    expect([(await world.listed()).connections, (await world.tokens.getAccount())?.cloud]).toEqual([[], []])
  })

  test('a connection whose token can not be read is listed, and its reads fail', async () => {
    await using world = await start()
    const { tokenId: connectionId } = world.add(siteA, 'secret-ada')
    // Matches the request for a single token but not that for the list. The connection is
    // therefore known while its secret is not.
    const mend = world.fail(/^GET .*tokens\/cloud/, 503)
    expect((await world.listed()).connections).toMatchObject([{ tokenId: connectionId }])
    const integration = (await world.service.get('jira-server', 'jira.test'))!
    await expect(integration.getCurrentAccount({ connectionId })).rejects.toThrow('unavailable')
    mend()
    expect(await integration.getCurrentAccount({ connectionId })).toMatchObject({ name: 'ada' })
  })

  test.each([false, true])('a new sign-in inherits the read role (the cloud drops the old one: %s)', async (drops) => {
    await using world = await start()
    const signIn = (accountName: string) => world.add(siteA, 'secret-any', { type: 'oauth', accountName })
    const [bob, old] = [signIn('bob'), signIn('ada')]
    await world.catalogue.setReadConnection('jiraServer', old.tokenId)
    expect(await world.catalogue.armReconnect('jiraServer', 'unknown')).toBe(false)
    expect(await world.catalogue.armReconnect('jiraServer', old.tokenId)).toBe(true)
    // Removes the last row, which is ada's old one. The role must then pass on without the old
    // connection being listed.
    if (drops) world.rows.pop()
    const successor = signIn('ada')
    expect(await world.catalogue.resolveReturn(true)).toEqual(['jiraServer'])
    // In either case the old row is gone: the cloud dropped it, or the return deleted it once the
    // successor was there.
    expect(world.rows).toEqual([bob, successor])
    expect(await world.listed()).toMatchObject({
      readTokenIds: [successor.tokenId],
      qmMcpActsAs: [{ readTokenId: bob.tokenId }],
    })
  })
})
