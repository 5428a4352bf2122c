/*
 * Checks that request signatures keep the kind of a request but drop names, that rate-limit
 * headers are read strictly and by our clock, and that a failing recorder can't disturb a fetch.
 */
import { expect, test, vi } from 'vitest'
import { createMeteredFetch, rateLimitObservation, type RequestRecorder } from './metered-fetch.ts'
import { requestSignature } from './request-signature.ts'

/**
 * The id must not show up in a signature; the operation's name and the type of its fragment may.
 * The body goes along with all the addresses, but counts just for the GraphQL path.
 */
const write = JSON.stringify({ query: 'query WritePullRequest { node(id: "secret") { ... on PullRequest { id } } }' })

// `search` and `issues` are known words, yet become `*` after `repos`, which takes the next two
// segments as names. Repeated query keys are merged and sorted, without their values.
test.each([
  ['https://api.github.com/repos/search/issues/pulls/42?b=1&a=2&a=3', 'api.github.com GET /repos/*/*/pulls/*?a&b'],
  ['https://jira.acme.example/jira2/rest/API/2/issue/AB-1', 'self-hosted GET /*/rest/api/2/issue/*'],
  ['https://acme.atlassian.net/_edge/tenant_info', '*.atlassian.net GET /*/*'],
  [
    'https://dev.azure.com/acme/search/_apis/git/repositories/app/pullRequests',
    'dev.azure.com GET /*/*/_apis/git/repositories/*/pullrequests',
  ],
  ['https://api.github.com/graphql', 'api.github.com GET /graphql WritePullRequest:PullRequest'],
  ['no address', 'unparseable GET'],
])('the signature of %s names nobody', (address, signature) => {
  expect(requestSignature(address, 'get', write)).toBe(signature)
})

test.each([
  [{ used: '1', reset: '9', resource: 'core' }, 'core'],
  [{ used: '1', reset: '9' }, 'unknown'],
  [{ used: '1', reset: '9', resource: 'Core' }, undefined],
  [{ reset: '9', resource: 'core' }, undefined],
])('the rate-limit headers %o give the resource %s', (values, resource) => {
  const headers = new Headers(
    Object.entries(values).map(([name, value]): [string, string] => [`x-ratelimit-${name}`, value]),
  )
  expect(rateLimitObservation('https://api.github.com', headers)?.resource).toBe(resource)
})

test('a limit of a host whose clock is years ahead ends by ours', () => {
  // 4e12 milliseconds lie in the year 2096, and the reset is 60 seconds later by that same clock.
  const headers = { date: new Date(4e12).toUTCString(), 'x-ratelimit-used': '1', 'x-ratelimit-reset': String(4e9 + 60) }
  const observed = rateLimitObservation('https://api.github.com', new Headers(headers))
  // A precision of -1 tolerates a difference of less than 5 seconds, which covers the time that
  // the test takes and the whole seconds of the `date` header.
  expect(observed?.resetAt).toBeCloseTo(Date.now() / 1000 + 60, -1)
})

test('the caller gets its answer or its failure, whatever the recorder does', async () => {
  // Throws on every call, so the results below also show that the wrapper swallows the recorder's
  // errors.
  const record = vi.fn<RequestRecorder['record']>(() => {
    throw new Error('full')
  })
  const metered = createMeteredFetch(fetch, { record, answered() {} })
  // A `data:` address is answered without a network, and the relative address below rejects before
  // anything is sent.
  expect(await (await metered('data:,hello')).text()).toBe('hello')
  await expect(metered('nowhere')).rejects.toThrow('nowhere')
  expect(record.mock.calls.map((fields) => fields[2])).toEqual([200, 'error'])
})
