/*
 * Checks the helpers that decide where a provider's token may go: item paths, installation
 * addresses, media downloads and Jira's API base. Network access is replaced by mocks, whose
 * recorded calls show whether a token was sent and whether a cache was used. Most cases are
 * refusals, in which the expected result is undefined, null or a `refused` status.
 */
import { expect, test, vi } from 'vitest'
import { parseGitHostItemPath, resolveApiRootForPath } from './item-paths.ts'
import { createJiraApiBaseResolver } from './jira-api-base.ts'
import { fetchAuthorizedMedia, matchProviderForMediaUrl, readBodyWithinLimit } from './media.ts'
import { childSegmentsBelow } from '#backend/providers/uncalled/path-divergence.ts'

test('item paths are read whole or not at all', () => {
  expect(parseGitHostItemPath('githubEnterprise', '/acme/app/pull/3/')).toMatchObject({
    owner: 'acme',
    type: 'pull',
    number: '3',
  })
  expect(parseGitHostItemPath('github', '/acme/app/pull/3/files')).toBeUndefined()
  expect(parseGitHostItemPath('gitlab', '/a/b/c/-/work_items/5')).toMatchObject({ projectPath: 'a/b/c', iid: '5' })
  expect(parseGitHostItemPath('bitbucket', '/acme/app/issues/3')).toBeUndefined()
})

// Context paths are compared by whole segments, so `codes` isn't below `code`. The encoded `..`
// must be refused, since it would lead out of the context path once decoded.
test.each([
  ['code/team/app', 'lab.example.com/code/', { apiRoot: 'https://lab.example.com/code', path: 'team/app', depth: 1 }],
  ['team/app', 'lab.example.com', { apiRoot: 'https://lab.example.com', path: 'team/app', depth: 0 }],
  ['codes/team/app', 'lab.example.com/code', undefined],
  ['code/%2e%2e/app', 'lab.example.com/code', undefined],
])('the project %s under %s', (projectPath, domain, expected) => {
  expect(resolveApiRootForPath(new URL('https://lab.example.com/x'), projectPath, domain)).toEqual(expected)
})

// The deepest matching base wins, so `lab/jira` beats `lab`. Two providers with the same base
// leave the choice open, and then neither gets the address.
test.each([
  ['https://h.example.com/lab/uploads/a.png', 'gitlabSelfHosted'],
  ['https://h.example.com/lab/jira/secure/a.png', 'jiraServer'],
  ['https://h.example.com/both/a.png', undefined],
  ['https://h.example.com/lab/..%2Fother/a.png', undefined],
  ['https://user@h.example.com/lab/a.png', undefined],
  ['http://h.example.com/lab/a.png', undefined],
])('%s may get the token of %s', (address, providerId) => {
  const at = (...paths: string[]) => paths.map((path) => ({ baseUrl: `https://h.example.com/${path}` }))
  const providers = [
    { id: 'gitlabSelfHosted' as const, connections: at('lab', 'both') },
    { id: 'jiraServer' as const, connections: at('lab/jira', 'both') },
  ]
  expect(matchProviderForMediaUrl(providers, address)?.providerId).toBe(providerId)
})

// `tokens` has one entry per request, true where the Authorization header was sent. The CDN is
// fetched without it, and the unknown host isn't fetched at all. A redirect loop ends after six
// requests: the first and five redirects.
test.each([
  { to: 'https://cdn.example.com/a', tokens: [true, false], outcome: { response: { status: 200 } } },
  { to: 'https://evil.example.com/a', tokens: [true], outcome: { refused: 302 } },
  { to: '/again', tokens: Array(6).fill(true), outcome: { refused: 302 } },
])('a redirect to $to', async ({ to, tokens, outcome }) => {
  const fetch = vi.fn<(address: string, headers: object) => Promise<Response>>(async (address) =>
    address.includes('host.') ? new Response(null, { status: 302, headers: { location: to } }) : new Response('image'),
  )
  const classify = ({ host }: URL) =>
    host.startsWith('host.') ? 'authed' : host.startsWith('cdn.') ? 'anonymous' : undefined
  const get = (address: string) => fetchAuthorizedMedia(fetch, address, { Authorization: 'secret' }, classify)
  // A first address that isn't classed as `authed` is refused before any request, so it adds
  // nothing to the calls counted below.
  expect(await get('https://cdn.example.com/a')).toEqual({ refused: 403 })
  expect(await get('https://host.example.com/a')).toMatchObject(outcome)
  expect(fetch.mock.calls.map(([, headers]) => 'Authorization' in headers)).toEqual(tokens)
})

test('a body that never ends is given up, and an empty one is none', async () => {
  const cancel = vi.fn<() => void>()
  // Each pull adds 1 MiB and the stream never closes, so the read ends only if the limit is
  // enforced while reading. The cancel call shows that the source is told to stop.
  const endless = new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(1 << 20)), cancel })
  expect(await readBodyWithinLimit(new Response(endless))).toBeNull()
  expect(cancel).toHaveBeenCalled()
  expect(await readBodyWithinLimit(new Response(''))).toBeNull()
  expect(String(await readBodyWithinLimit(new Response('png')))).toBe('png')
})

test('installations that may lie below another are named, clearly or not', () => {
  const candidates = ['git/team', 'GIT/other/deep', 'git', 'gitlab', 'git;v=2/x'].map(
    (path) => `https://h.example.com/${path}`,
  )
  // Letter case is ignored and only the first segment below the base is named: `GIT/other/deep`
  // gives `other`. `gitlab` shares the first letters but not the segment.
  expect(childSegmentsBelow('https://h.example.com/git', [...candidates, 'https://else.example.com/git/x'])).toEqual([
    'team',
    'other',
    '',
  ])
})

test("a Jira site's cloud id comes from the token's resources, or for a personal token from the site", async () => {
  // The 401 comes first to show that a failed search isn't cached: the next call with the same
  // origin asks again and finds the site.
  const authedGet = vi.fn<() => Promise<Response>>().mockResolvedValueOnce(new Response(null, { status: 401 }))
  authedGet.mockResolvedValueOnce(
    Response.json([
      { id: 'x', url: 'https://other.atlassian.net' },
      { id: 'a/1', url: 'https://a.atlassian.net' },
    ]),
  )
  const get = vi.fn<() => Promise<Response>>(async () => Response.json({ cloudId: 'b' }))
  const resolver = createJiraApiBaseResolver<{ type: string }>({ authedGet, get })
  const resolve = (host: string, type: string) =>
    resolver({ url: `https://${host}/browse/A-1`, base: '' }, 'jira', { type })

  expect(await resolve('a.atlassian.net', 'oauth')).toBeUndefined()
  // The mock has just one list to give, so the second pass succeeds only from the cache. The id
  // `a/1` is escaped to stay one path segment.
  for (let n = 0; n < 2; n++)
    expect(await resolve('a.atlassian.net', 'oauth')).toBe('https://api.atlassian.com/ex/jira/a%2F1')
  expect(await resolve('b.atlassian.net', 'pat')).toBe('https://api.atlassian.com/ex/jira/b')
  expect(await resolve('intranet.example.com', 'pat')).toBeUndefined()
  // The one request was for `b.atlassian.net`. The intranet host isn't a Jira Cloud host, so it is
  // never asked.
  expect(get).toHaveBeenCalledTimes(1)
})
