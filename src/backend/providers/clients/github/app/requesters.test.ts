/*
 * Checks how requests to GitHub fail: which error each fault turns into, how often a request is
 * repeated, and what a time-out or an abort ends as. Faults are set on a simulated host with
 * `hosts.intercept`, and `hosts.requests` then shows what was really sent. The last tests cover
 * names refused before sending and the current account of an Enterprise Server.
 */
import { inspect } from 'node:util'
import { expect, test, vi } from 'vitest'
import type { Fault } from '#test/kit/hosts/hosts.ts'
import { brokenJson, signInPage } from '#test/kit/hosts/stand-in.ts'
import { adasToken, enterprise, inApp, startGitHub } from '../testing/test-github.ts'

/**
 * GraphQL reports a refusal in the `errors` of its answer, not by a status, so no status is set
 * here.
 */
const refusal = (type: string): Fault => ({ json: { errors: [{ type, message: 'No' }] } })

// Rows without `requests` or `notices` expect one request and no notice. The 503 and the lost
// connection expect three requests, the first and two repeats, while a 500 isn't repeated.
test.each<{ name: string; fault: Fault; error: object; requests?: number; notices?: number }>([
  { name: 'a refused token', fault: { status: 401 }, error: { name: 'AuthenticationError', reason: 2 } },
  { name: 'a sign-in page', fault: signInPage, error: { name: 'AuthenticationError', reason: 2 } },
  { name: 'a lacking scope', fault: refusal('INSUFFICIENT_SCOPES'), error: { name: 'AuthenticationError', reason: 3 } },
  { name: 'a spent quota in GraphQL', fault: refusal('RATE_LIMITED'), error: { name: 'ProviderRateLimitError' } },
  {
    name: 'a spent quota by status',
    fault: {
      status: 403,
      headers: { 'x-ratelimit-reset': '2000000000' },
      json: { message: 'API rate limit exceeded' },
    },
    error: { name: 'ProviderRateLimitError', resetAt: 2_000_000_000 },
  },
  { name: 'broken JSON', fault: brokenJson, error: { name: 'UnexpectedResponseError' } },
  { name: 'an empty answer', fault: { body: '' }, error: { name: 'UnexpectedResponseError' } },
  { name: 'a server failure', fault: { status: 500 }, error: { status: 500 }, notices: 1 },
  { name: 'an unavailable server', fault: { status: 503 }, error: { status: 503 }, requests: 3, notices: 1 },
  { name: 'a lost connection', fault: 'cut', error: { message: 'fetch failed' }, requests: 3 },
])('$name has its own error, without the token', async ({ fault, error, requests = 1, notices = 0 }) => {
  await using world = await startGitHub()
  const { api, call, hosts } = world
  hosts.intercept('graphql', fault)

  // Turns the rejection into a value, so that several things can be checked on it. Should the read
  // succeed, its result would land here and fail the match below.
  const failure = await api.getIssue(call, inApp(1)).catch((thrown: unknown) => thrown)

  expect(failure).toMatchObject(error)
  expect(hosts.requests).toHaveLength(requests)
  expect(hosts.notices).toHaveLength(notices)
  // `showHidden` and the depth bring out nested causes and properties that aren't enumerable,
  // where a token could go unnoticed by `toMatchObject`.
  expect(inspect([failure, hosts.notices], { depth: 20, showHidden: true })).not.toContain(adasToken)
})

test('a server that never answers ends as a failure, and an abort as a cancellation', async () => {
  // The short time-out keeps the test quick; it applies to this world only.
  await using impatient = await startGitHub({ timeoutMs: 300 })
  impatient.hosts.intercept('graphql', 'hang')
  await expect(impatient.api.getIssue(impatient.call, inApp(1))).rejects.toMatchObject({ name: 'ProviderTimeoutError' })

  await using world = await startGitHub()
  world.hosts.intercept('graphql', 'hang')
  const controller = new AbortController()
  const read = world.api.getIssue({ ...world.call, signal: controller.signal }, inApp(1))
  // The abort has to wait until the request has reached the host. Otherwise it could come before
  // sending, and a running request would not be tested.
  await vi.waitFor(() => expect(world.hosts.requests).toHaveLength(1))
  controller.abort()
  await expect(read).rejects.toMatchObject({ name: 'CancellationError' })
})

test('a read is tried again after a passing failure, and a mutation never', async () => {
  await using world = await startGitHub()
  const { api, call, github, hosts } = world
  const { id, headSha } = github.addPullRequest('acme/app')
  // Fails once only, so the repeated read gets the real answer.
  hosts.intercept('getPullRequest', { status: 502 }, { times: 1 })
  // The connection is lost after the host has carried out the merge, so the client can't tell
  // whether it happened. This is why repeating a mutation is wrong.
  hosts.intercept('mergePullRequest', 'cut-after')

  expect(await api.getPullRequest(call, inApp(1))).toMatchObject({ state: 'opened' })
  await expect(api.mergePullRequest(call, id, headSha, 'squash')).rejects.toThrow('fetch failed')

  // One request shows that there was no second try, and the merged state below shows that the
  // first did its work.
  expect(hosts.requestsTo('mutation')).toHaveLength(1)
  expect(await api.getPullRequest(call, inApp(1))).toMatchObject({ state: 'merged' })
})

// `.` and `..` are resolved away in a URL's path, so a request with such a name would go to a
// different address.
test.each(['..', '.', ''])('the name %j is refused before anything is sent', async (repo) => {
  await using world = await startGitHub()
  await expect(world.api.getCommit(world.call, { owner: 'acme', repo }, 'main')).rejects.toThrow('cannot be used')
  expect(world.hosts.requests).toEqual([])
})

test('the current account of an Enterprise Server brings its picture along, and no e-mail without the scope', async () => {
  await using world = await startGitHub({ origin: enterprise })
  const { api, call, github, hosts } = world
  const { databaseId } = github.addUser('ada', { email: '7+ada@users.noreply.git.acme.example' })

  expect(await api.getCurrentAccount(call, 32)).toMatchObject({
    id: String(databaseId),
    username: 'ada',
    avatarUrl: `data:image/png;base64,${btoa('picture')}`,
  })
  // The size given to `getCurrentAccount` reaches the server as `s`, and the picture is fetched
  // once.
  expect(hosts.requestsTo('/api/v3/enterprise/avatars/u/7?s=32')).toHaveLength(1)

  // Without the picture the account still arrives, with an address in place of the data. The `+`
  // and `@` of the e-mail have to be encoded in it, since a bare `+` in a query reads as a blank.
  hosts.intercept('/enterprise/avatars/', 'cut')
  expect(await api.getCurrentAccount(call)).toMatchObject({
    username: 'ada',
    avatarUrl: expect.stringContaining('u/e?email=7%2Bada%40users.noreply'),
  })

  const accessToken = github.addToken('ghp_narrow', 'ada', ['repo'])
  // The spread would carry over any scopes noted for the first token, so they are cleared along
  // with the change of token.
  const narrow = { ...call, session: { ...call.session, accessToken, scopes: undefined } }
  // The lacking scope costs the e-mail only; the read itself succeeds.
  expect(await api.getCurrentAccount(narrow)).toMatchObject({ username: 'ada', email: undefined })
})
