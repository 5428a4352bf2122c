import { expect, onTestFinished, test, vi } from 'vitest'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { openProviderPage } from './testing/provider-page.ts'

async function start() {
  const github = new GitHubStandIn()
  const page = await openProviderPage([github])
  await page.connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  return { ...page, github, reads: page.root.providerData.reads }
}

/**
 * Only `Date` is faked: timers stay real, so awaited work goes on while the clock has jumped
 * ahead. Real time returns when the test ends, even if it fails.
 */
function passTime(ms: number) {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + ms, shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
}

test('the last of a quota is kept for what the person asks, and a spent one stops the connection for an hour at most', async () => {
  const { provider, github, hosts, root, reads } = await start()
  using repository = await createRepository()
  await repository.git('remote', 'add', 'origin', 'git@github.com:ada/app.git')
  // The row has no more than a path and a trust mark, and `as never` gets it past the type of a
  // full one.
  vi.spyOn(root.db, 'getRepos').mockReturnValue([{ path: repository.path, trusted: true } as never])
  github.addPullRequest('ada/app', { author: 'ada', updatedAt: new Date().toISOString() })
  // This reset time has passed by the time of the sweep below, which must be held back all the
  // same.
  github.rateLimitReset = Date.now()
  expect(await provider.listRepoPullRequests()).toMatchObject({ pullRequests: { length: 1 } })

  // A full read has to follow, since the back end learns from the host's answers how much of the
  // quota is left.
  github.remainingRequests = 100
  await reads.listAllPullRequestsComplete()
  let sent = hosts.requests.length
  // With so little left, this list comes from the kept copy: the item is marked as carried, the
  // provider as incomplete, and the count shows that nothing was sent.
  expect(await provider.listRepoPullRequests({ updatedWithinDays: 30 })).toMatchObject({
    pullRequests: [{ carried: true }],
    incompleteProviderIds: ['github'],
  })
  expect(hosts.requests).toHaveLength(sent)
  // A refresh that the person asks for may still use the last of the quota.
  await provider.refreshRepoList('pullRequests')
  github.remainingRequests = 1
  expect((await provider.listRepoPullRequests()).fetchFailed).toBeFalsy()

  sent = hosts.requests.length
  // Forced in both ways, and still not allowed past a spent quota: it brings the kept pull request
  // and a warning, without a request.
  const sweep = () => reads.listAllPullRequestsComplete({ forceRefresh: true, forceSync: true })
  expect(await sweep()).toMatchObject({ carriedPullRequests: { length: 1 }, warnings: [{ kind: 'rate-limit' }] })
  expect(hosts.requests).toHaveLength(sent)

  github.remainingRequests = 5000
  // 3,601,000 ms is an hour and one second, just past the longest stop, so the next sweep reaches
  // the host again.
  passTime(3_601_000)
  expect(await sweep()).toMatchObject({ pullRequests: { length: 1 }, warnings: [] })
})

test('a REST API that other programs have used up is left alone, and the lists go on', async () => {
  const { github, hosts, reads } = await start()
  github.addPullRequest('ada/app', { author: 'ada', headRef: 'fix' })
  github.isRestLimitSpent = true
  const targets = [{ key: 'fix', owner: 'ada', repo: 'app', branch: 'fix' }]
  // The first lookup runs into the limit. The second has to give the same warning without asking,
  // which is why only one request to '/pulls?' is expected.
  for (const _ of [1, 2]) {
    expect(await reads.lookUpBranchPullRequests({ providerId: 'github', targets })).toMatchObject({
      lookups: [],
      warnings: [{ kind: 'rate-limit' }],
    })
  }
  expect(hosts.requestsTo('/pulls?')).toHaveLength(1)
  // The list comes whole and without a warning, so a spent REST limit must not stop the entire
  // connection.
  expect(await reads.listAllPullRequestsComplete({ forceRefresh: true, forceSync: true })).toMatchObject({
    pullRequests: { length: 1 },
    warnings: [],
  })
})

test('a launch reads its issue afresh, and without the host has the copy that a page read', async () => {
  const { provider, github, hosts, reads } = await start()
  const issue = github.addIssue('ada/app', { title: 'Old', body: 'All of it' })
  const url = `https://github.com/ada/app/issues/${issue.number}`
  // `fresh` has to have the host's answer or fail, whereas `kept` makes do with the copy.
  const fresh = () => reads.readIssueForLaunch('github', url, { forceRefresh: true, requireAnswer: true })
  const kept = () => reads.readIssueForLaunch('github', url, { cachedOnly: true })
  // This read by the page leaves the copy that `kept` finds later.
  await provider.getIssue({ providerId: 'github', org: 'ada', repo: 'app', identifier: String(issue.number) })

  // Fails a single request. The fresh read must not pass off the old copy as an answer, and the
  // copy has to survive the failure.
  hosts.intercept('api.github.com', { status: 400 }, { times: 1 })
  await expect(fresh()).rejects.toMatchObject({ code: 'provider_read_failed' })
  expect(await kept()).toMatchObject({ title: 'Old' })
  issue.title = 'New'
  expect(await fresh()).toMatchObject({ title: 'New', description: 'All of it' })
  github.deleteIssue(issue)
  // The awaits in the array run in order, so the fresh read first finds the issue gone, and the
  // kept copy has to go with it.
  expect([await fresh(), await kept()]).toEqual([undefined, undefined])
})

test('items that have changed meanwhile are announced together', async () => {
  const { github, reads, record } = await start()
  const issues = Array.from({ length: 5 }, () => github.addIssue('ada/app', { title: 'Old' }))
  const readAll = () =>
    Promise.all(
      issues.map(({ number }) =>
        reads.readIssueForLaunch('github', `https://github.com/ada/app/issues/${number}`, { forceRefresh: true }),
      ),
    )
  // The first pass comes before the recording starts and gives the second something to differ
  // from.
  await readAll()
  const announced = record('provider-correlations-changed')
  for (const issue of issues) issue.title = 'New'
  await readAll()
  // Five changed titles have to arrive as one event, and it may come some time after the reads are
  // done.
  await vi.waitFor(() => expect(announced).toHaveLength(1))
})

test('while the connections cannot be listed, the hosts are read through those of the last list', async () => {
  const { provider, github, root } = await start()
  github.addPullRequest('ada/app', { author: 'ada' })
  // From here on only the listing fails; the connection itself was made in `start`.
  vi.spyOn(root.providers.catalogue, 'listProviders').mockRejectedValue(new Error('Not now'))
  expect(await provider.listAllPullRequests()).toMatchObject({ pullRequests: { length: 1 }, fetchFailed: false })
  // An outright refresh has no such fallback and has to fail; the pattern accepts any message that
  // is not empty.
  await expect(provider.refresh()).rejects.toThrow(/./)
})

test("a pull request's comments and reviews come as activity, and a missing one is named", async () => {
  const { github, reads } = await start()
  const pullRequest = github.addPullRequest('ada/app', { author: 'ada' })
  github.addComment(pullRequest, { author: 'grace', body: 'Why?' })
  github.addReview(pullRequest, { author: 'ada', state: 'APPROVED', body: 'Fine' })
  // There is no pull request 99, so the key '#99' has to come back marked as not found while the
  // other page stays whole.
  const targets = [pullRequest.number, 99].map((number) => ({ key: `#${number}`, owner: 'ada', repo: 'app', number }))
  const { pages, ...marks } = await reads.getPullRequestActivity({ providerId: 'github', targets })
  expect(marks).toEqual({ supported: true, fetchFailed: false })
  expect(pages).toMatchObject([{ hasMore: false }, { key: '#99', notFound: true }])
  // Sorted by kind, so that the test does not depend on the order of the items. `byViewer` holds
  // for Ada alone, because her token does the reading.
  expect(pages[0]?.items.toSorted((a, b) => a.kind.localeCompare(b.kind))).toMatchObject([
    { kind: 'comment', author: 'grace', body: 'Why?', byViewer: false },
    { kind: 'review', author: 'ada', body: 'Fine', byViewer: true },
  ])
})
