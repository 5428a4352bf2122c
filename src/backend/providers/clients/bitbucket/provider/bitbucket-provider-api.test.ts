/*
 * Runs the Bitbucket provider API against a simulated Bitbucket Cloud and checks both what the API
 * returns and what the simulated host has stored or been sent. Each test starts its own host,
 * fills it with repositories and pull requests, and then calls the API as an application would.
 * State is not shared between tests, so numbers and counts start afresh in each.
 */
import { expect, test } from 'vitest'
import { createBitbucketCloud } from '#test/kit/hosts/bitbucket-cloud/bitbucket-cloud.ts'
import { uuidOf } from '#test/kit/hosts/bitbucket-cloud/bitbucket-state.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { readAllProviderPages } from '#backend/providers/clients/core/collection-reads.ts'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { createBitbucketProviderApi } from './bitbucket-provider-api.ts'

const repo = { namespace: 'acme', name: 'my-app' }

/**
 * The display name `My App` differs from the slug `my-app` on purpose: a route built from the name
 * would not match the slug.
 */
async function start() {
  const bitbucket = createBitbucketCloud()
  bitbucket.addRepository('acme/my-app', { name: 'My App' })
  const hosts = await startHosts([bitbucket])
  const api = createBitbucketProviderApi({
    request: createProviderRequest(hosts.http),
    token: bitbucket.token,
    isPAT: true,
  })
  // Hands on the disposer of the hosts, so `await using` stops them even when an assertion fails.
  return { bitbucket, hosts, api, [Symbol.asyncDispose]: hosts[Symbol.asyncDispose] }
}

test("a fork's draft is read with its reviews, and merged under its repository's slug", async () => {
  await using t = await start()
  // One reviewer has approved and one hasn't acted, which must come back as APPROVED and
  // REVIEW_REQUESTED in this order.
  const reviewers = [{ person: { name: 'bob' }, review: 'approved' as const }, { person: { name: 'eve' } }]
  const stored = t.bitbucket.addPullRequest('acme/my-app', {
    isDraft: true,
    reviewers,
    fork: t.bitbucket.addRepository('ada/fork'),
  })
  const [pullRequest] = (await t.api.getPullRequestsForRepo({ repo })).data
  expect(pullRequest).toMatchObject({
    isDraft: true,
    isCrossRepository: true,
    headRepository: { name: 'fork', remoteInfo: { cloneUrlSSH: 'git@bitbucket.org:ada/fork.git' } },
    reviews: [{ state: 'APPROVED' }, { state: 'REVIEW_REQUESTED' }],
  })

  await expect(
    t.api.setPullRequestReviewers({ pullRequest: pullRequest!, reviewers: [{ username: null }] }),
  ).rejects.toThrow('requires "username"')
  // Replaces the whole list instead of adding to it: of the two reviewers only `eve` is left in
  // the stored pull request below.
  await t.api.setPullRequestReviewers({ pullRequest: pullRequest!, reviewers: [{ username: 'eve' }] })
  await t.api.mergePullRequest({ pullRequest: pullRequest!, mergeStrategy: 'SQUASH' })
  // `stored` is the host's own object, so this checks what arrived there, including the strategy
  // in lower case.
  expect(stored).toMatchObject({ state: 'MERGED', mergeStrategy: 'squash', reviewers: [{ person: { name: 'eve' } }] })
})

test('quotes in a search add no condition', async () => {
  await using t = await start()
  // Holds a backslash, quotes and an operator. If they weren't escaped, the text could end the
  // quoted value and add a condition. Only the second pull request has it in its title, so only
  // number 2 may be found.
  const query = '\\" OR title ~ "'
  t.bitbucket.addPullRequest('acme/my-app')
  t.bitbucket.addPullRequest('acme/my-app', { title: `Escape ${query}` })
  expect((await t.api.getPullRequestsForRepo({ repo, query })).data).toMatchObject([{ number: 2 }])
  expect((await t.api.getPullRequestsForRepo({ repo, reviewerId: 'x" OR state="OPEN' })).data).toEqual([])
})

test('lists are read to their end, and a first page alone says that it is partial', async () => {
  await using t = await start()
  // 110 open and 10 superseded make 120. All are expected below, which holds only if asking for
  // CLOSED covers SUPERSEDED too.
  for (let n = 0; n < 120; n++) t.bitbucket.addPullRequest('acme/my-app', { state: n < 110 ? 'OPEN' : 'SUPERSEDED' })
  // 201 is one more than two pages of 100, so reading must go on to a third page at that size.
  t.bitbucket.addRepository('acme/my-app', { tags: Array.from({ length: 201 }, (_, n) => `v${n}`) })

  const own = await readAllProviderPages((page?: number) =>
    t.api.getPullRequestsForUserAndWorkspace({
      workspaceSlug: 'acme',
      userId: uuidOf('ada'),
      states: ['OPEN', 'CLOSED'],
      page,
      pageSize: 500,
    }),
  )
  // Counting distinct ids catches a page that was read twice in place of another, which a plain
  // length would miss.
  expect(new Set(own.data.map(({ id }) => id)).size).toBe(120)
  expect((await readAllProviderPages((cursor?: string) => t.api.getTags({ repo, cursor }))).data).toHaveLength(201)
  expect((await t.api.getPullRequestsForRepos({ repos: [repo] })).metadata?.completeness).toBe('partial')
})

test('a repository has the rights of the highest role that lists it', async () => {
  await using t = await start()
  t.bitbucket.addRepository('acme/own', { role: 'admin' })
  t.bitbucket.addRepository('acme/read', { role: 'member' })
  const { data } = await t.api.getAllReposForWorkspaceWithPermissions({ workspace: 'acme' })
  // `my-app` was added without a role and may push but not administer; `member` may do neither.
  expect(data.map(({ name, permissions }) => [name, permissions?.canPush, permissions?.isAdmin])).toEqual([
    ['my-app', true, false],
    ['own', true, true],
    ['read', false, false],
  ])
})

test('a refresh token arrives as it is, and a bad name is never sent', async () => {
  await using t = await start()
  await expect(t.api.getBranches({ repo: { namespace: '..', name: 'user' } })).rejects.toThrow("'..' cannot be used")
  // Must come before the token refresh, which does send a request. An empty list proves that the
  // name was refused before anything went out.
  expect(t.hosts.requests).toEqual([])
  // `+`, `&` and `=` have a meaning in a form body. Unencoded, the token would be split at `&` and
  // its plus read as a space.
  const { data } = await t.api.refreshToken({ base64ClientIDColonClientSecret: 'aWQ6cw==', refreshToken: 'a+b&c=d' })
  expect(data).toMatchObject({ refresh_token: 'a+b&c=d' })
})
