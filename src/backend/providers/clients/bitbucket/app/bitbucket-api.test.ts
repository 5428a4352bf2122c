/*
 * Runs the Bitbucket API against simulated Cloud and Data Center hosts and checks the models and
 * errors that it answers. Each test starts its own hosts, fills them with records, and calls the
 * API with the matching token and base URL. Some tests also count requests or notices, or replace
 * an answer through `intercept`, so the order of their steps matters.
 */
import { expect, test } from 'vitest'
import { createBitbucketCloud } from '#test/kit/hosts/bitbucket-cloud/bitbucket-cloud.ts'
import { createBitbucketServer } from '#test/kit/hosts/bitbucket-server/bitbucket-server.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { signInPage } from '#test/kit/hosts/stand-in.ts'
import { clientCall } from '#backend/providers/clients/testing/client-call.ts'
import { bitbucketApiUrl } from '../model/cloud-records.ts'
import { createBitbucketApi } from './bitbucket-api.ts'

const app = { owner: 'acme', repo: 'app' }

/**
 * Starts both hosts and builds one call for each. The disposer is handed on so that `await using`
 * also ends the hosts when a test fails.
 */
async function start() {
  const [cloud, server] = [createBitbucketCloud(), createBitbucketServer()]
  const hosts = await startHosts([cloud, server])
  const call = clientCall('bitbucket', cloud.token, bitbucketApiUrl)
  const serverCall = clientCall('bitbucket-server', server.token, `${server.baseUrl}/rest/api/1.0`)
  return {
    cloud,
    server,
    hosts,
    call,
    serverCall,
    api: createBitbucketApi(hosts.context),
    [Symbol.asyncDispose]: hosts[Symbol.asyncDispose],
  }
}

test("branches find their own pull requests in every state in one request, and a fork's only by the fork's owner", async () => {
  await using t = await start()
  // The quote and the backslash would break a query that inserted the name without escaping it.
  const branch = 'a"b\\c'
  t.cloud.addPullRequest('acme/app', { branch, state: 'DECLINED' })
  t.cloud.addPullRequest('acme/app', { branch })
  t.cloud.addPullRequest('acme/app', { branch, fork: t.cloud.addRepository('bob/app') })
  t.cloud.addPullRequest('acme/app', { branch, fork: null })
  t.cloud.addPullRequest('acme/app', { branch: 'fix' })
  // `BOB` finds the pull request of `bob/app`, so the owner is compared without regard to case. A
  // head without an owner means a branch of the repository itself.
  const heads = [{ branch }, { branch, headOwner: 'BOB' }, { branch: 'fix' }, { branch: 'new' }]
  const find = async () =>
    (await t.api.getPullRequestsForBranches(t.call, app, heads, { limit: 10 })).map(({ pullRequests }) =>
      pullRequests.map(({ id }) => id),
    )
  // Pull requests are numbered from 1 in the order they were added. Number 4 is in no list,
  // because its fork is gone and it belongs neither to the repository nor to `bob`.
  const expected = [['2', '1'], ['3'], ['5'], []]
  expect(await find()).toEqual(expected)
  expect(t.hosts.requests).toHaveLength(1)
  // Fifty more from deleted forks must neither appear under `new` nor crowd the others out of the
  // answer.
  for (let n = 0; n < 50; n++) t.cloud.addPullRequest('acme/app', { branch: 'new', fork: null })
  expect(await find()).toEqual(expected)
  // Read by its number, the pull request with the deleted fork is still found and keeps its branch
  // name.
  expect(await t.api.getPullRequest(t.call, app, 4)).toMatchObject({ refs: { head: { exists: false, branch } } })
})

test('a single pull request says where its fork can be fetched from', async () => {
  await using t = await start()
  t.cloud.addPullRequest('acme/app', { fork: t.cloud.addRepository('bob/app') })
  const head = { cloneHttps: 'https://bitbucket.org/bob/app.git', cloneSsh: 'git@bitbucket.org:bob/app.git' }
  expect(await t.api.getPullRequest(t.call, app, 1)).toMatchObject({ refs: { head } })
})

// A request for changes outweighs an approval, and one approval is enough while another reviewer
// is silent. Silence alone leaves the review required, but a mere comment decides nothing.
test.each([
  { reviews: ['approved', 'changes_requested'], decision: 'CHANGES_REQUESTED' },
  { reviews: ['approved', undefined], decision: 'APPROVED' },
  { reviews: [undefined], decision: 'REVIEW_REQUIRED' },
  { reviews: ['commented'], decision: undefined },
] as const)('the reviews $reviews decide $decision', async ({ reviews, decision }) => {
  await using t = await start()
  t.cloud.addPullRequest('acme/app', { reviewers: reviews.map((review, n) => ({ person: { name: `r${n}` }, review })) })
  expect((await t.api.getPullRequest(t.call, app, 1))?.reviewDecision).toBe(decision)
})

test('change detection takes at most 50 pull requests, and never a part of its answer for the whole', async () => {
  await using t = await start()
  t.cloud.addPullRequest('acme/app', { state: 'MERGED' })
  const read = (numbers: number[]) => t.api.getPullRequestsEtagFields(t.call, app, numbers)
  // The answer follows the order of the numbers asked for, and the missing 2 keeps its place as
  // undefined.
  expect(await read([2, 1])).toMatchObject([undefined, { id: 1, state: 'MERGED' }])
  await expect(read(Array.from({ length: 51 }, (_, n) => n))).rejects.toThrow('more than 50')
  // The page is empty but names a next one. Reading it as complete would report pull request 1 as
  // missing.
  t.hosts.intercept('pullrequests', { json: { values: [], next: 'more' } })
  await expect(read([1])).rejects.toThrow('a partial page of acme/app')
})

test('an unknown commit has no pull request only in a repository that has answered before', async () => {
  await using t = await start()
  const { headSha, repository } = t.cloud.addPullRequest('acme/app')
  const find = (sha: string) => t.api.getPullRequestForCommit(t.call, app, sha)

  // Both lookups fail, but only one notice appears, because the workspace is remembered after the
  // first.
  repository.commitLinks = 'app-missing'
  for (let n = 0; n < 2; n++)
    await expect(find(headSha)).rejects.toMatchObject({
      commitUrl: `https://bitbucket.org/acme/app/commits/${headSha}`,
    })
  expect(t.hosts.notices).toHaveLength(1)
  repository.commitLinks = 'indexing'
  await expect(find(headSha)).rejects.toThrow('still indexing the pull requests of acme/app')
  repository.commitLinks = 'indexed'
  // This must run before the first successful lookup. Afterwards the same unknown commit answers
  // undefined instead of an error.
  await expect(find('abc')).rejects.toThrow('no such commit in acme/app')
  expect(await find(headSha)).toMatchObject({ id: '1' })
  expect(await find('abc')).toBeUndefined()
})

test.each([
  { fault: { status: 500 }, name: 'ProviderFetchError' },
  { fault: { status: 429 }, name: 'ProviderRateLimitError' },
  { fault: signInPage, name: 'AuthenticationError' },
])('a number names a pull request, else an issue, else nothing; a failure is a $name', async ({ fault, name }) => {
  await using t = await start()
  t.cloud.addPullRequest('acme/app')
  t.cloud.addIssue('acme/app', { id: 2, state: 'wontfix' })
  const find = (number: string) => t.api.getIssueOrPullRequest(t.call, app, number)
  expect(await Promise.all(['1', '2', '3'].map(find))).toMatchObject([
    { type: 'pullrequest' },
    { type: 'issue', closed: true },
    undefined,
  ])
  // Number 2 is no pull request, so the lookup goes on to the issues and fails there. That failure
  // must surface and not pass for a number that names nothing.
  t.hosts.intercept('/issues/', fault)
  await expect(find('2')).rejects.toMatchObject({ name })
})

test("a commit's author without an account is a name and an address", async () => {
  await using t = await start()
  // Cloud gives the author as one raw text, and the server as separate fields. Both must lead to
  // the same account with an empty id.
  t.cloud.addRepository('acme/app', { commits: { abc: { raw: 'Old Bot <bot@example.com>' } } })
  t.server.addRepository('acme/app', { commits: { abc: { name: 'Old Bot', emailAddress: 'bot@example.com' } } })
  const expected = { id: '', name: 'Old Bot', email: 'bot@example.com' }
  expect(await t.api.getAccountForCommit(t.call, app, 'abc')).toMatchObject(expected)
  expect(await t.api.getServerAccountForCommit(t.serverCall, app, 'abc')).toMatchObject(expected)
})

test("on a server a branch's pull requests into another repository are left out", async () => {
  await using t = await start()
  const own = t.server.addPullRequest('acme/app', { branch: 'fix' })
  // This pull request has the same source repository and branch but targets `upstream/app`, so
  // only the first may be found.
  t.server.addPullRequest('upstream/app', { branch: 'fix', fork: own.repository })
  expect(await t.api.getServerPullRequestsForBranch(t.serverCall, app, 'fix', { limit: 5 })).toMatchObject({
    pullRequests: [{ url: t.server.pullRequestUrl(own), projection: 'batch' }],
    truncated: false,
  })
  expect(await t.api.getServerPullRequestForCommit(t.serverCall, app, own.headSha)).toMatchObject({ id: '1' })
})
