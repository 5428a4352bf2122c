/*
 * Checks how requests to providers are sent, how their failures are named and classified, and how
 * credentials become headers. The first group runs the same cases along two roads, so the bare
 * request function with mapped errors and the client frame must behave alike. Later tests build
 * their own HTTP client to vary certificates and proxies, or call plain functions without a host.
 * Each test that needs hosts starts its own with `await using`, so recorded requests, notices and
 * intercepts stay within it.
 */
import { execFile } from 'node:child_process'
import { once } from 'node:events'
import { createServer as createPlainServer } from 'node:http'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { inspect, promisify } from 'node:util'
import { describe, expect, test } from 'vitest'
import { CancellationError } from '#common/async/cancellation.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { readProvenanceOf } from '#common/providers/models/read-provenance.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createCertificate, startHosts, type Fault, type TestHosts } from '#test/kit/hosts/hosts.ts'
import { basicAuthorization, brokenJson, signInPage, type StandIn } from '#test/kit/hosts/stand-in.ts'
import { createClientFrame } from '../frame/client-frame.ts'
import { takeDeferredFailureNotice } from '../frame/failure-notices.ts'
import { path } from './addresses.ts'
import { authorizationHeader, sessionAuthorization } from './authorization.ts'
import { classifyProviderFailure, isTransientProviderFailure } from './classify-failure.ts'
import { AuthenticationError } from './errors.ts'
import { createHttpClient } from './http-client.ts'
import { isProviderNotFoundError, mapProviderError } from './map-provider-error.ts'
import { createProviderRequest } from './request.ts'
import { toTokenWithInfo } from './token.ts'

/**
 * Rejects when the child exits with a code other than zero, so a script that crashes fails its
 * test.
 */
const run = promisify(execFile)

const url = 'https://git.example.com/api/items'
/**
 * The second name is the target of the redirect test. The answer is an array because provenance is
 * checked on one of its rows.
 */
const host: StandIn = { hostNames: ['git.example.com', 'other.example.com'], handle: () => ({ json: [{ id: 1 }] }) }
/**
 * The token is a word that occurs nowhere else, so a search through printed errors finds any leak.
 * The id comes back as the `connectionId` of a notice.
 */
const session = toTokenWithInfo('gitlab', { id: 'c1', accessToken: 'marked-token', type: 'pat' })
/**
 * A JSON refusal whose `message` is the first field that `readProviderErrorMessage` looks at.
 */
const refusal = (status: number, message = 'No', headers = {}) => ({ status, headers, json: { message } })
/**
 * Turns a rejection into a value, so that several traits of one error can be checked.
 */
const failureOf = (work: Promise<unknown>) => work.then(() => expect.unreachable()).catch((err: Error) => err)

/**
 * The first road is put together from core functions: it unwraps `body` itself and hands a failure
 * to `mapProviderError`. The second leaves both to the frame.
 */
const roads = {
  'the provider core': ({ http }: TestHosts, signal?: AbortSignal) =>
    createProviderRequest(http)({ url, headers: { Authorization: sessionAuthorization(session) }, signal }).then(
      ({ body }) => body,
      (err: unknown) => mapProviderError(session, err),
    ),
  'the client frame': ({ context }: TestHosts, signal?: AbortSignal) =>
    createClientFrame(context, 'gitlab').request({ integration: undefined, session, signal }, url),
}

/**
 * Sends the first byte of an array and then waits on a promise that never settles. Headers and a
 * part of the body arrive, so only a time limit that also covers the reading of the body can end
 * the call.
 */
async function* stalledBody() {
  yield Buffer.from('[')
  await new Promise(() => {})
}

describe.each(Object.entries(roads))('%s', (_name, read) => {
  test('answers the parsed body with its provenance', async () => {
    await using hosts = await startHosts([host])
    const [item] = (await read(hosts)) as object[]
    // The request function stamps the whole body, but the lookup is made on a row: the stamp has
    // to reach the elements of an array.
    expect(readProvenanceOf(item)).toBeDefined()
    expect(hosts.requests[0]?.headers.authorization).toBe('Bearer marked-token')
  })

  const limited = { name: 'ProviderRateLimitError', resetAt: 1_900_000_000 }
  const reset = { 'ratelimit-reset': '1900000000' }
  // The host's clock reads 4e12 ms, which is 4e9 s, and the reset is given as 4e9 + 60 s. Measured
  // against the host's own `date` that is one minute away; measured against the local clock it
  // would be decades.
  const yearsAhead = { date: new Date(4e12).toUTCString(), 'ratelimit-reset': String(4e9 + 60) }
  // A precision of -2 accepts a difference below 10² / 2 = 50 seconds. The expected time is
  // computed when the tests are collected, so it is a little older than the answer.
  const inAMinute = { ...limited, resetAt: expect.closeTo(Date.now() / 1000 + 60, -2) }
  // A row holds a name, the fault, fields that the error must have, its failure kind and whether
  // it is transient. Status 403 occurs twice: a plain one concerns the credentials, one that
  // speaks of a rate limit is a spent quota.
  test.each<[string, Fault, object, string, boolean]>([
    ['401', refusal(401), { name: 'AuthenticationError', reason: 2 }, 'authentication', false],
    ['403', refusal(403), { name: 'AuthenticationError', reason: 3 }, 'authentication', false],
    ['a sign-in page', signInPage, { name: 'AuthenticationError', reason: 2 }, 'authentication', false],
    ['403 for a spent quota', refusal(403, 'API rate limit exceeded', reset), limited, 'rate-limit', false],
    ['429', refusal(429, 'Slow down', reset), limited, 'rate-limit', false],
    ['429 by a clock that is years ahead', refusal(429, 'Slow down', yearsAhead), inAMinute, 'rate-limit', false],
    ['410', refusal(410), { name: 'ProviderNotFoundError' }, 'not-found', false],
    ['418', refusal(418), { name: 'ProviderClientError' }, 'provider', false],
    ['502', refusal(502), { name: 'ProviderFetchError', status: 502 }, 'provider', true],
    ['broken JSON', brokenJson, { name: 'UnexpectedResponseError' }, 'provider', false],
    ['markup as JSON', { ...brokenJson, body: '<html>' }, { name: 'UnexpectedResponseError' }, 'provider', false],
    ['a cut connection', 'cut', { message: 'fetch failed' }, 'network', true],
    ['no answer', 'hang', { name: 'ProviderTimeoutError' }, 'network', true],
    [
      'half an answer',
      () => ({ ...brokenJson, body: stalledBody() }),
      { name: 'ProviderTimeoutError' },
      'network',
      true,
    ],
  ])('%s has its own error, without the token', async (name, fault, expected, kind, isTransient) => {
    // Only `no answer` and `half an answer` contain the word; they have to wait until the time
    // runs out, so their limit is short.
    await using hosts = await startHosts([host], { timeoutMs: name.includes('answer') ? 300 : undefined })
    hosts.intercept('items', fault)
    const error = await failureOf(read(hosts))
    expect(error).toMatchObject(expected)
    expect([classifyProviderFailure(error), isTransientProviderFailure(error)]).toEqual([kind, isTransient])
    // Without a depth limit, `inspect` also prints nested causes, requests and responses, where a
    // token could hide.
    expect(inspect([error, hosts.notices], { depth: null })).not.toContain('marked-token')
  })

  test('an abort is a cancellation, and before the request nothing is sent', async () => {
    await using hosts = await startHosts([host])
    // This signal is aborted from the start, so `throwIfCancelled` ends the call before `fetch` is
    // reached.
    await expect(read(hosts, AbortSignal.abort())).rejects.toBeInstanceOf(CancellationError)
    expect(hosts.requests).toEqual([])
    const controller = new AbortController()
    // Aborts once the request has arrived and never answers, so nothing but the abort can end the
    // call. The caller's own reason is a text, yet the error must say `aborted`.
    hosts.intercept('items', () => new Promise(() => controller.abort('changed my mind')))
    await expect(read(hosts, controller.signal)).rejects.toMatchObject({ name: 'CancellationError', reason: 'aborted' })
  })

  test('a redirect to another host does not take the token along', async () => {
    await using hosts = await startHosts([host])
    hosts.intercept('git.example.com', { status: 302, headers: { location: 'https://other.example.com/' } })
    await read(hosts)
    // One `undefined` proves two things: the redirect was followed exactly once, and that request
    // had no authorization header. An empty list would fail.
    expect(hosts.requestsTo('other.example.com').map(({ headers }) => headers.authorization)).toEqual([undefined])
  })
})

test('a server failure is told at once, or travels with its error', async () => {
  await using hosts = await startHosts([host])
  hosts.intercept('items', refusal(500))
  const frame = createClientFrame(hosts.context, 'gitlab')
  const error = await failureOf(frame.request({ integration: undefined, session, deferFailure: true }, url))
  // Has to come before the second request, which adds a notice to the same list.
  expect(hosts.notices).toEqual([])
  expect(takeDeferredFailureNotice(error)?.connectionId).toBe('c1')
  await failureOf(frame.request({ integration: undefined, session }, url))
  expect(hosts.notices.map(({ message }) => message)).toEqual([expect.stringContaining('[GitLab status page](')])
})

test.each(['directly', 'through a proxy'])(
  'only the call that opts out accepts a strange certificate, %s',
  async (way) => {
    using folder = temporaryFolder()
    await using hosts = await startHosts([host])
    await using server = createServer(createCertificate(folder.path, []), (_request, response) => response.end())
    // Port 0 lets the system choose a free port, which `address()` can tell only once the server
    // listens.
    await once(server.listen(0, '127.0.0.1'), 'listening')
    await using http = createHttpClient({ env: hosts.env })
    const address = way === 'directly' ? `https://127.0.0.1:${(server.address() as AddressInfo).port}` : url
    // The calls start together, without waiting for each other. The strict one in the middle must
    // be refused although both neighbours opt out, so the choice may not leak through shared state
    // or a reused connection.
    const calls = [true, false, true].map((optOut) => http.wrapForForcedInsecureSSL(optOut, () => http.fetch(address)))
    const outcomes = await Promise.allSettled(calls)
    expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  },
)

test('another proxy that the environment names after the first request is used from then on', async () => {
  await using hosts = await startHosts([host])
  const env: NodeJS.ProcessEnv = { https_proxy: 'http://127.0.0.1:9' }
  await using http = createHttpClient({ env })
  // Opts out of the certificate check, which this host would fail, so that the outcome depends on
  // the proxy alone.
  const read = () => http.wrapForForcedInsecureSSL(true, () => http.fetch(url))
  await expect(read()).rejects.toThrow('fetch failed')
  // Changes the very object that the client was given. A client that had copied the proxy settings
  // when it was made would fail again.
  Object.assign(env, hosts.env)
  expect((await read()).ok).toBe(true)
})

test('a server on this machine is reached without the proxy', async () => {
  await using server = createPlainServer((_request, response) => response.end('Here'))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  // The proxy is a dead end and `no_proxy` covers another domain only, so the exception for this
  // machine has to come from the client.
  await using http = createHttpClient({ env: { http_proxy: 'http://127.0.0.1:9', no_proxy: '.corp' } })
  const { port } = server.address() as AddressInfo
  for (const name of ['localhost', '127.0.0.1']) {
    expect(await (await http.fetch(`http://${name}:${port}`)).text()).toBe('Here')
  }
})

test('a host for which the operating system alone vouches is trusted', async () => {
  using folder = temporaryFolder()
  // `certPath` is kept for the child's environment; the rest goes to the server as its TLS
  // options.
  const { certPath, ...certificate } = createCertificate(folder.path, [])
  await using server = createServer(certificate, (_request, response) => response.end('Here'))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `https://127.0.0.1:${(server.address() as AddressInfo).port}`
  // The import needs an absolute URL, since code passed with `-e` has no file of its own against
  // which a relative path to this folder would resolve.
  const script = `
    const { createHttpClient } = await import('${new URL('http-client.ts', import.meta.url).href}')
    console.log(await (await createHttpClient({ env: {} }).fetch('${address}')).text())`
  // Node reads this variable at its start and adds the certificates to those it trusts. Left in,
  // it could make the test pass without the system's store, for which `SSL_CERT_FILE` stands here.
  const { NODE_EXTRA_CA_CERTS: _extra, ...env } = process.env
  const options = { env: { ...env, SSL_CERT_FILE: certPath } }
  const { stdout } = await run(process.execPath, ['--input-type=module', '-e', script], options)
  expect(stdout).toBe('Here\n')
})

// The same token takes different forms: Azure DevOps puts a personal one behind an empty user name
// but sends others as Bearer, while Bitbucket Server gets even a text with a colon whole, as
// Bearer.
test.each<[IntegrationId, string, boolean, string]>([
  ['cloud-github-enterprise', 't', true, 'Bearer t'],
  ['azureDevOps', 't', true, basicAuthorization(':t')],
  ['azureDevOps', 't', false, 'Bearer t'],
  ['bitbucket', 'a@b.c:t', true, basicAuthorization('a@b.c:t')],
  ['bitbucket-server', 'a:t', true, 'Bearer a:t'],
  ['jira', 'a@b.c:t', true, basicAuthorization('a@b.c:t')],
  ['linear', 't', true, 't'],
  ['trello', 't', true, 'OAuth oauth_consumer_key="k", oauth_token="t"'],
])('%s takes %s (personal: %s) as %s', (providerId, token, isPAT, header) => {
  expect(authorizationHeader(providerId, { token, isPAT, appKey: 'k' })).toBe(header)
})

test('a token that cannot be sent is refused without being quoted', () => {
  // The lookahead rejects a message with the word anywhere in it. The `s` flag lets it see past a
  // line break, which the token itself contains.
  expect(() => authorizationHeader('github', { token: 'marked\ntoken' })).toThrow(/^(?!.*marked)/s)
})

test('a name stays one segment of a path', () => {
  expect(path`repos/${'a/../b?x'}/${7}`).toBe('repos/a%2F..%2Fb%3Fx/7')
  // Encoding leaves dots as they are, and a URL parser would resolve `.` and `..` away, so the
  // request would go to another path. An empty name would drop its segment.
  for (const name of ['.', '..', '']) expect(() => path`repos/${name}`).toThrow('cannot be used')
})

// Only the first row counts as a missing issue. Each of the others changes one condition: no
// explanation from the host, another method, or a path below the issue.
test.each([
  { method: 'GET', route: 'issue/AB-1', errorMessages: ['Issue does not exist'], isMissing: true },
  { method: 'GET', route: 'issue/AB-1', errorMessages: [], isMissing: false },
  { method: 'POST', route: 'issue/AB-1', errorMessages: ['No'], isMissing: false },
  { method: 'GET', route: 'issue/AB-1/comment', errorMessages: ['No'], isMissing: false },
])('a Jira 404 for $method $route with $errorMessages', async ({ method, route, errorMessages, isMissing }) => {
  await using hosts = await startHosts([{ ...host, handle: () => ({ status: 404, json: { errorMessages } }) }])
  // `createProviderRequest` notes the method and path of a failed request beside its error, which
  // the status and body alone don't tell.
  const read = createProviderRequest(hosts.http)({ url: `https://git.example.com/rest/api/2/${route}`, method })
  expect(isProviderNotFoundError('jira', await failureOf(read))).toBe(isMissing)
})

test('an authentication error describes the token without showing it', () => {
  // The spread keeps the `microHash` of the session, which the message may show in place of the
  // token.
  const token = { ...session, scopes: ['read', 'write'], expiresAt: new Date(0) }
  expect(String(new AuthenticationError(token, 2))).toBe(
    `AuthenticationError: Your 'gitlab' credentials are either invalid or expired (token details: self-managed, pat, ${session.microHash}, expiresAt=1970-01-01T00:00:00.000Z, [read,write])`,
  )
})
