/*
 * Runs the Bitbucket Server API against a simulated server and checks paging, identity,
 * permissions and versioned writes. Each test calls start, fills the server with people and pull
 * requests, and compares what the API answers with what the server holds. Where the simulated
 * server is too well behaved, changeLists alters its pull request lists, so that the reader meets
 * gaps, wrong order or broken positions.
 */
import { expect, test } from 'vitest'
import {
  type BitbucketServerOptions,
  createBitbucketServer,
} from '#test/kit/hosts/bitbucket-server/bitbucket-server.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { readAllProviderPages } from '#backend/providers/clients/core/collection-reads.ts'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { createBitbucketServerProviderApi } from './bitbucket-server-provider-api.ts'

const repo = { namespace: 'ACME', name: 'app' }

async function start(options?: BitbucketServerOptions) {
  const server = createBitbucketServer(options)
  const hosts = await startHosts([server])
  const api = createBitbucketServerProviderApi({
    request: createProviderRequest(hosts.http),
    token: server.token,
    baseUrl: server.baseUrl,
  })
  // Follows the pages to the end, so a test sees what all windows add up to. The page size sets
  // where the windows end, and with it which runs of equal update times they cut.
  const readAll = (pageSize: number) =>
    readAllProviderPages((page?: number) =>
      api.getPullRequestsForCurrentUser({ page, pageSize, states: ['OPEN', 'MERGED'] }),
    )
  // Takes the usual answer and overrides only the fields that `change` returns. The result of
  // intercept is handed back, so a test can end one change before it starts the next.
  const changeLists = (change: (page: { start: number; values: unknown[] }) => object) =>
    hosts.intercept('pull-requests', async (_, usual) => {
      const page = (await usual()).json as { start: number; values: unknown[] }
      return { json: { ...page, ...change(page) } }
    })
  // Passing on the hosts' disposal lets `await using` stop them at the end of a test, even when an
  // expectation fails.
  return { server, hosts, api, readAll, changeLists, [Symbol.asyncDispose]: hosts[Symbol.asyncDispose] }
}

test.each([
  { name: 'short runs', runs: [1, 3, 2, 5, 1, 1, 4, 7, 2, 3, 6, 1], options: { shufflesTies: true } },
  { name: 'a run longer than any page that is asked for', runs: [3, 70, 2, 41], options: { shufflesTies: true } },
  { name: 'a run longer than the server answers at once', runs: [2, 30, 4], options: { maxLimit: 7 } },
])('windows over $name hold each pull request once, newest first', async ({ runs, options }) => {
  await using t = await start(options)
  // Each run shares one update time, and later runs are older: [2, 30, 4] gives 2 pull requests
  // the time 1000, 30 the time 999 and 4 the time 998.
  for (const [age, length] of runs.entries()) {
    for (let n = 0; n < length; n++) t.server.addPullRequest(`ACME/app-${n % 2}`, { updatedAt: 1000 - age })
  }
  // Its update time isn't set here, so the order check below looks at open pull requests only.
  t.server.addPullRequest('ACME/app-0', { state: 'MERGED' })

  const { data, stalled } = await t.readAll(4)
  expect(stalled).toBe(false)
  // Sorted lists of URLs differ as soon as one pull request is lost or doubled. Numbers wouldn't
  // do, as they can repeat across the two repositories.
  expect(data.map(({ url }) => url!).sort()).toEqual(t.server.pullRequests.map(t.server.pullRequestUrl).sort())
  const times = data.filter(({ state }) => state === 'OPEN').map(({ updatedDate }) => updatedDate.getTime())
  expect(times).toEqual(times.toSorted((a, b) => b - a))
})

test('a list that is not newest first is read by plain offsets', async () => {
  await using t = await start()
  for (let n = 0; n < 9; n++) t.server.addPullRequest('ACME/app')
  // Times now rise with the offset. splitIntoRuns refuses a value newer than the one before it, so
  // readWindow falls back to readOffsetWindow.
  t.changeLists(({ values, start }) => ({
    values: values.map((value, index) => ({ ...(value as object), updatedDate: start + index })),
  }))
  expect((await t.readAll(4)).data.map(({ number }) => number)).toEqual([9, 8, 7, 6, 5, 4, 3, 2, 1])
})

test.each([
  { name: 'doubles no other in short pages', pageSize: 4, runLength: 1 },
  { name: 'costs no other that was updated in one moment', pageSize: 30, runLength: 3 },
])('a pull request that the user may not see $name', async ({ pageSize, runLength }) => {
  await using t = await start()
  // With runLength 3, n = 0, 1, 2 get the time 0 and n = 3, 4, 5 get 1. Number 71 is n = 70 and
  // shares the time 23 with n = 69 and 71, so it is missing from the middle of a run.
  for (let n = 0; n < 100; n++) t.server.addPullRequest('ACME/app', { updatedAt: Math.floor(n / runLength) })
  const hidden = 71
  // The offsets still count the hidden pull request: a page that held it has one value fewer than
  // nextPageStart suggests, and readUpdateOrderedWindow gives up on such a gap.
  t.changeLists(({ values }) => ({ values: values.filter((value) => (value as { id: number }).id !== hidden) }))
  const others = t.server.pullRequests.map(({ id }) => id).filter((id) => id !== hidden)
  expect((await t.readAll(pageSize)).data.map(({ number }) => number).sort((a, b) => a - b)).toEqual(others)
})

test('a list that does not say where it goes on is cut short, and one that goes back fails', async () => {
  await using t = await start()
  t.server.addPullRequest('ACME/app')
  // More is promised without a usable nextPageStart. readOffsetWindow then keeps the values it has
  // and reports that it can't continue, which surfaces as `stalled`.
  const end = t.changeLists(() => ({ isLastPage: false }))
  expect(await t.readAll(4)).toMatchObject({ data: [{ number: 1 }], stalled: true })
  end()
  // A position that doesn't move forward would make the reader loop forever, so it throws instead.
  t.changeLists(() => ({ isLastPage: false, nextPageStart: 0 }))
  await expect(t.readAll(4)).rejects.toThrow('nextPageStart 0 for start 0; pagination cannot advance')
})

test('the user is the one whom the headers name, and only their reviews can be asked for', async () => {
  await using t = await start()
  // Thirty longer names that begin with "bob" are there first, so taking the first partial match
  // would find the wrong person.
  for (let n = 0; n < 30; n++) t.server.addPerson(`bob${n}`)
  const bob = t.server.addPerson('bob')
  const options = { token: t.server.addToken('of-bob', bob) }
  t.server.addPullRequest('ACME/app', { reviewers: [{ person: bob }] })
  // Written by bob but not reviewed by him, so it must be absent from the review list below.
  t.server.addPullRequest('ACME/app', { author: bob })

  expect((await t.api.getCurrentUser({}, options)).data).toMatchObject({ id: String(bob.id), username: 'bob' })
  // The login matches regardless of case. toMatchObject also compares the length of an array, so a
  // second pull request would fail this.
  expect((await t.api.getPullRequestsForCurrentUser({ reviewerLogin: 'BOB' }, options)).data).toMatchObject([
    { number: 1 },
  ])
  await expect(t.api.getPullRequestsForCurrentUser({ reviewerLogin: 'ada' }, options)).rejects.toThrow(
    `"ada" isn't the authenticated user.`,
  )
})

test('rights are those of the named user alone, and none for who may not see them', async () => {
  await using t = await start()
  // "ada" contains "ad" and has higher rights, so a partial match on the name would show up as
  // isAdmin.
  t.server.addRepository('ACME/app', { permissions: { ada: 'REPO_ADMIN', ad: 'REPO_WRITE' } })
  const read = async (token: string) =>
    (await t.api.getRepoPermissionsForUsername({ repo, username: 'ad' }, { token })).data
  expect(await read(t.server.token)).toEqual({ canPush: true, canCreateWebhook: false, isAdmin: false })
  // The user "ad" can push, but asking with their own token gives no rights instead of an error.
  expect(await read(t.server.addToken('of-ad', t.server.addPerson('ad')))).toMatchObject({ canPush: false })
})

test('a write names the version that was seen', async () => {
  await using t = await start()
  const stored = t.server.addPullRequest('ACME/app')
  const read = async () => (await t.api.getPullRequestsForRepos({ repos: [repo] })).data[0]!
  const stale = await read()
  await expect(t.api.closePullRequest({ pullRequest: { ...stale, version: undefined } })).rejects.toThrow(
    'requires "version"',
  )
  // This write still succeeds with the version first read, and moves the stored version on. The
  // same object is therefore out of date for the merge below, which gets a 409.
  await t.api.setPullRequestReviewers({ pullRequest: stale, reviewers: [{ username: 'bob' }] })
  await expect(t.api.mergePullRequest({ pullRequest: stale })).rejects.toMatchObject({ status: 409 })
  await t.api.mergePullRequest({ pullRequest: await read(), mergeStrategyId: 'squash' })
  expect(stored).toMatchObject({ state: 'MERGED', mergeStrategy: 'squash', reviewers: [{ person: { name: 'bob' } }] })
})
