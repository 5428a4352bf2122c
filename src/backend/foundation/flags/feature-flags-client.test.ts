/*
 * Runs the flags client against a real HTTP server on this machine that gives scripted answers in
 * turn. Each test starts the service, changes the account it is signed in with, and then compares
 * three things: what the client answers, which requests arrived, and what was saved, assigned or
 * announced. The server is one object for the whole file, so it is closed and stripped of its
 * handler after each test before the next one listens again.
 */
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { FeatureFlag } from './feature-flag.ts'
import { createFeatureFlagsClient, type FeatureFlagsClientOptions } from './feature-flags-client.ts'

const server = createServer()
// Without dropping the handler, the one of an earlier test would answer the next test's requests
// as well.
afterEach(() => void server.close().removeAllListeners('request'))

const flag = (key: string): FeatureFlag => ({ key, enabled: true })
const answerOf = (...keys: string[]) => ({ status: 200, body: JSON.stringify({ flags: keys.map(flag) }) })

/** An account service that gives these answers in turn, and a client of it that is signed in as `anna`. */
async function startService(...answers: { status: number; body: string; whileAnswering?: () => void }[]) {
  const requests: IncomingMessage[] = []
  server.on('request', (request, response) => {
    // The number of requests so far picks the answer, so this has to come before the push: the
    // first request gets `answers[0]`.
    const { status, body, whileAnswering } = answers[requests.length]!
    requests.push(request)
    // Runs before the response is sent, while the client's load is still pending.
    whileAnswering?.()
    response.writeHead(status).end(body)
  })
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo

  // The client's callbacks read this object at each call, so a test can change the account after
  // the client was created.
  const account = { tenure: 1, token: 'secret' as string | undefined, id: 'anna' }
  const told: Record<string, unknown[]> = { saved: [], assigned: [], heard: [] }
  const create = (changes?: Partial<FeatureFlagsClientOptions>) =>
    createFeatureFlagsClient({
      auth: {
        getCredentialTenure: () => account.tenure,
        getAccessToken: () => (account.token === undefined ? undefined : { reveal: () => account.token! }),
      },
      telemetry: {
        getDeviceID: () => 'device 1',
        assignExperiments: (flags, id) => void told.assigned!.push([id, ...flags.map(({ key }) => key)]),
      },
      apiUrl: `http://127.0.0.1:${port}`,
      logger: createRecordingLogger().logger,
      persistence: {
        // Seeded with the time 0 and therefore stale: the first call still asks the service, and
        // `stored` turns up in no expected answer.
        loadAuthenticatedFlags: () => [flag('stored')],
        saveAuthenticatedFlags: (flags) => void told.saved!.push(flags.map(({ key }) => key)),
      },
      providerFetch: fetch,
      accountId: async () => account.id,
      onAuthenticatedFlags: (_flags, id) => void told.heard!.push(id),
      ...changes,
    })
  return { create, requests, account, told }
}

test('flags are read once per credential, kept, and handed to usage analytics', async () => {
  const { create, requests, account, told } = await startService(answerOf('a'), answerOf('b'), answerOf('c'))
  const client = create()
  // The second call starts while the first is loading and joins it, and the third finds the kept
  // entry, so three calls cost one request.
  const [first, second] = await Promise.all([client.listFlags(), client.listFlags()])
  expect([first, second, await client.listFlags()]).toEqual([[flag('a')], [flag('a')], [flag('a')]])
  account.tenure = 2
  expect(await client.listFlags()).toEqual([flag('b')])
  expect(await client.listFlags({ forceRefresh: true })).toEqual([flag('c')])
  expect(requests.map(({ url, headers }) => [url, headers.authorization])).toEqual(
    Array(3).fill(['/v1/feature-flags?installId=device%201', 'Bearer secret']),
  )
  expect(told).toEqual({
    saved: [['a'], ['b'], ['c']],
    assigned: [
      ['anna', 'a'],
      ['anna', 'b'],
      ['anna', 'c'],
    ],
    heard: ['anna', 'anna', 'anna'],
  })
})

test('an answer for an account that has left meanwhile is neither kept nor assigned', async () => {
  // The load began under tenure 1 and ends under tenure 2. Its caller still gets the flags, but
  // they are not kept, so the next call makes a second request.
  const signOut = () => void (account.tenure = 2)
  const { create, account, told } = await startService({ ...answerOf('a'), whileAnswering: signOut }, answerOf('b'))
  const client = create()
  await client.listFlags()
  expect(told).toEqual({ saved: [], assigned: [], heard: [] })
  expect(await client.listFlags()).toEqual([flag('b')])
})

test('the token goes only with an authenticated request that has one', async () => {
  const { create, requests, account, told } = await startService(answerOf(), answerOf())
  // A failed lookup of the account counts as null: the flags are still saved and announced, but no
  // experiment is assigned.
  const client = create({ accountId: () => Promise.reject(new Error('offline')) })
  await client.listFlags({ mode: 'anonymous' })
  account.token = undefined
  await client.listFlags()
  expect(requests.map(({ headers }) => headers.authorization)).toEqual([undefined, undefined])
  expect(told).toEqual({ saved: [[]], assigned: [], heard: [null] })
})

// A refusal is reported by the service's own message if it has one, else by its status. A
// successful answer without a list names the address, without the query that carries the
// installation's id.
test.each([
  { answer: { status: 503, body: '' }, expected: /^feature-flags fetch failed: HTTP 503$/ },
  { answer: { status: 403, body: '{"message":"No such account"}' }, expected: /^feature-flags fetch failed: No such/ },
  { answer: { status: 200, body: '<html>' }, expected: /^feature-flags fetch failed: http:\S+flags$/ },
  { answer: { status: 200, body: '{}' }, expected: /^feature-flags fetch failed: http/ },
])('an answer of $answer.status "$answer.body" is a failure', async ({ answer, expected }) => {
  const { create, told } = await startService(answer)
  await expect(create().listFlags()).rejects.toThrow(expected)
  expect(told.saved).toEqual([])
})

test('without the service the call fails, and without an address there are no flags', async () => {
  const { create } = await startService()
  await expect(create({ apiUrl: 'http://127.0.0.1:1' }).listFlags()).rejects.toThrow('feature-flags fetch failed')
  expect(await create({ apiUrl: '' }).listFlags()).toEqual([])
})
