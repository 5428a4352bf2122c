/*
 * Runs the Data Center pull request search and the repository discovery against a simulated
 * Bitbucket server. `start` sets up that server, a connection to it and a `search` with defaults
 * that a test can override; `searchAll` follows the cursors to the last page. The tests add pull
 * requests or repositories, sometimes intercept a request to make it fail or change its answer,
 * and compare what comes back over all pages.
 */
import { expect, test } from 'vitest'
import {
  type BitbucketServerOptions,
  createBitbucketServer,
} from '#test/kit/hosts/bitbucket-server/bitbucket-server.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { clientCall } from '#backend/providers/clients/testing/client-call.ts'
import { discoverDataCenterRepositories } from './discovery.ts'
import { type DataCenterPageSearch, searchBitbucketServerPullRequestsPage } from './search-page.ts'

const repos = ['a', 'b', 'c'].map((name) => ({ namespace: 'ACME', name }))

/**
 * The query is spread last, so a test can replace a default, even with `currentUser: undefined`.
 * The page size of 4 is small enough that a handful of pull requests already needs a second page.
 */
async function start(options?: BitbucketServerOptions) {
  const server = createBitbucketServer(options)
  const hosts = await startHosts([server])
  const {
    integration: provider,
    session: token,
    baseUrl,
  } = clientCall('bitbucket-server', server.token, `${server.baseUrl}/rest/api/1.0`)
  const dataCenter = { request: createProviderRequest(hosts.http), token, baseUrl, connectionId: 'one' }
  const currentUser = { id: String(server.me.id), username: 'ada' }
  const search = (query: Partial<DataCenterPageSearch>) =>
    searchBitbucketServerPullRequestsPage(dataCenter, {
      provider,
      projection: 'search',
      currentUser,
      pageSize: 4,
      ...query,
    })
  // The query is sent again with every cursor, because a cursor is refused when it comes with a
  // different one.
  async function searchAll(query: Partial<DataCenterPageSearch>) {
    const pages = [await search(query)]
    while (pages.at(-1)!.hasMore) pages.push(await search({ ...query, cursor: pages.at(-1)!.cursor }))
    return { titles: pages.flatMap(({ values }) => values.map(({ title }) => title)), last: pages.at(-1)! }
  }
  return { server, hosts, dataCenter, search, searchAll, [Symbol.asyncDispose]: hosts[Symbol.asyncDispose] }
}

test.each(['updated:desc', 'updated:asc'] as const)('several repositories come as one list by %s', async (sort) => {
  await using t = await start()
  const states = ['OPEN', 'DECLINED', 'DECLINED', 'MERGED', 'OPEN'] as const
  // The repositories are filled unevenly: of every seven pull requests five go to `a` and one each
  // to `b` and `c`, so 60 make 44, 8 and 8. Merging them by taking turns would give a wrong order.
  // Two of every five are declined, which leaves 36 to find, or nine pages of 4.
  for (let n = 0; n < 60; n++)
    t.server.addPullRequest(`ACME/${'aaaabac'[n % 7]}`, { title: `${n}`, state: states[n % 5] })
  // The order of adding stands for the order of updating, oldest first.
  const oldestFirst = t.server.pullRequests.filter(({ state }) => state !== 'DECLINED').map(({ title }) => title)

  // `acme/A` is `ACME/a` in other letter case. If it counted as a repository of its own, the rows
  // of `a` would come twice.
  const { titles, last } = await t.searchAll({
    repos: [...repos, { namespace: 'acme', name: 'A' }],
    criteria: { states: ['open', 'merged'], sort },
  })
  expect(titles).toEqual(sort === 'updated:asc' ? oldestFirst : oldestFirst.toReversed())
  expect(last.truncated).toBe(false)
})

// Without a scope the search reads the user's dashboard, and with one it reads `ACME/a`. Both have
// to find the same pull requests.
test.each([undefined, repos.slice(0, 1)])('each relationship finds its own pull requests', async (scope) => {
  await using t = await start()
  const { me: person } = t.server
  const author = t.server.addPerson('bob')
  t.server.addPullRequest('ACME/a', { title: 'written' })
  t.server.addPullRequest('ACME/a', { title: 'asked', author, reviewers: [{ person }] })
  // A reviewer who has answered with `NEEDS_WORK` has reviewed, so this one belongs to
  // `reviewed-by` and no longer to `review-requested`.
  t.server.addPullRequest('ACME/a', { title: 'sent back', author, reviewers: [{ person, status: 'NEEDS_WORK' }] })
  // The user takes part here without being a reviewer. On the dashboard that is the `PARTICIPANT`
  // role, which is why `reviewed-by` reads two lists.
  t.server.addPullRequest('ACME/a', {
    title: 'approved unasked',
    author,
    participants: [{ person, status: 'APPROVED' }],
  })
  const find = async (criteria: DataCenterPageSearch['criteria']) =>
    (await t.searchAll({ repos: scope, criteria })).titles

  expect(await find({ relationships: ['review-requested'] })).toEqual(['asked'])
  expect(await find({ relationships: ['reviewed-by'] })).toEqual(['approved unasked', 'sent back'])
  // The text is trimmed and matched in any letter case: `EN` is found in `sent back` and
  // `written`, but not in `approved unasked`.
  expect(await find({ relationships: ['reviewed-by', 'author'], text: ' EN' })).toEqual(['sent back', 'written'])
  // Archived repositories are left out unless the criteria include them, so `written` is no longer
  // found.
  t.server.addRepository('ACME/a', { isArchived: true })
  expect(await find({ relationships: ['author'] })).toEqual([])
})

test('a repository gets a second try, and one that is lost marks every later page', async () => {
  await using t = await start()
  // Each repository gets six pull requests. `b` fails once and recovers on the second try, while
  // `c` fails every time, so the 12 titles are those of `a` and `b`.
  for (let n = 0; n < 18; n++) t.server.addPullRequest(`ACME/${'abc'[n % 3]}`)
  t.hosts.intercept('/repos/b/', { status: 503 }, { times: 1 })
  t.hosts.intercept('/repos/c/', { status: 403 })
  const { titles, last } = await t.searchAll({ repos })
  expect(titles).toHaveLength(12)
  // The last page still names `c`, so a caller who looks only at the end learns that rows are
  // missing.
  expect(last).toMatchObject({
    truncated: true,
    metadata: { failures: [{ kind: 'authentication', scope: { repositoryId: 'ACME/c' } }] },
  })
})

test('a cursor serves its own query only, and an edited one makes the search truncated', async () => {
  await using t = await start()
  // Five pull requests at 4 a page leave one for the second page, the oldest, with the id `1`.
  for (let n = 0; n < 5; n++) t.server.addPullRequest('ACME/a')
  const query = { repos: repos.slice(0, 1) }
  const { cursor = '' } = await t.search(query)
  // Another `draft` value gives another search key, so the cursor no longer fits.
  await expect(t.search({ ...query, cursor, criteria: { draft: true } })).rejects.toThrow(
    'search cursor for this connection or query',
  )
  // The cursor is readable text, and its page number can be changed without touching the key. The
  // remaining row still comes, but the result is marked as truncated.
  expect(await t.search({ ...query, cursor: cursor.replace('"page":2', '"page":3') })).toMatchObject({
    values: [{ id: '1' }],
    truncated: true,
  })
})

// Each row pairs a query with a part of the expected message. The last one, without repositories
// or a relationship, would have no facet to read.
test.each([
  [{ org: 'ACME' }, 'to a project'],
  [{ repos, criteria: { createdAfter: '2026-01-01' } }, 'by date'],
  [{ repos, criteria: { sort: 'created:asc' } }, "by 'created:asc'"],
  [{ criteria: { relationships: ['mention'] } }, "by the 'mention' relationship"],
  [{ criteria: { relationships: ['author'] }, currentUser: undefined }, 'requires the current user'],
  [{ repos: [{ namespace: 'ACME', name: '..' }] }, 'Invalid Bitbucket Data Center repository'],
  [{}, 'must be scoped'],
] satisfies [Partial<DataCenterPageSearch>, string][])(
  'what the server cannot search by is refused: %j',
  async (query, message) => {
    await using t = await start()
    await expect(t.search(query)).rejects.toThrow(message)
    // The refusal has to come before the first request to the server.
    expect(t.hosts.requests).toEqual([])
  },
)

test('discovery answers a repository that moves between pages once, with addresses on the server only', async () => {
  await using t = await start({ maxLimit: 2 })
  for (const path of ['ACME/a', '~ADA/b', 'ACME/c']) t.server.addRepository(path)
  // The answer is taken before the list changes. Page one therefore holds `a` and `b`; the row put
  // in front then pushes `b` to index 2, where page two starts, so `b` is answered twice and has
  // to be reported once.
  t.hosts.intercept('start=0', async (_, usual) => {
    // One clone address now points to another host. The expected `httpsUrl` of `a` lies on the
    // server's own base address all the same.
    const body = JSON.stringify((await usual()).json).replace(
      'ada@git.example.com/bitbucket/scm/acme/a',
      'evil.example.com/bitbucket/scm/acme/a',
    )
    t.server.repositories.unshift({ ...t.server.repositories[0]!, id: 99 })
    return { json: JSON.parse(body) }
  })
  const { values } = await drainPages((cursor) => discoverDataCenterRepositories(t.dataCenter, { cursor }))
  expect(values).toMatchObject([
    { httpsUrl: `${t.server.baseUrl}/scm/ACME/a.git`, sshUrl: 'ssh://git@git.example.com:7999/acme/a.git' },
    { httpsUrl: `${t.server.baseUrl}/scm/~ada/b.git`, webUrl: `${t.server.baseUrl}/users/ada/repos/b/browse` },
    { name: 'c' },
  ])

  const { paging } = await discoverDataCenterRepositories(t.dataCenter)
  // A discovery cursor is tied to its connection, as a search cursor is.
  const foreign = discoverDataCenterRepositories({ ...t.dataCenter, connectionId: 'two' }, { cursor: paging?.cursor })
  await expect(foreign).rejects.toThrow('discovery cursor for this connection or scope')
})
