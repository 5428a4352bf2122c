/*
 * Runs the two Bitbucket integrations through the connected service, with simulated hosts holding
 * the repositories, pull requests and grants. Each describe block has its own start, which builds
 * a host, connects a token to it and returns the connected world together with the host and the
 * ids that address the connection. A test first seeds the host, then calls the service and
 * compares the answer, and sometimes changes the host between two calls. The last test needs no
 * host, because it only parses addresses.
 */
import { describe, expect, test } from 'vitest'
import { createBitbucketCloud } from '#test/kit/hosts/bitbucket-cloud/bitbucket-cloud.ts'
import { createBitbucketServer } from '#test/kit/hosts/bitbucket-server/bitbucket-server.ts'
import { startConnected } from '../testing/connected.ts'
import { parseBitbucketCloudPullRequestUrl, parseBitbucketServerPullRequestUrl } from './pull-request-urls.ts'

/**
 * The same repository in the two shapes that the service's inputs take: owner and repo for single
 * targets, namespace and name for lists.
 */
const app = { owner: 'acme', repo: 'app' }
const repos = [{ namespace: 'acme', name: 'app' }]
/**
 * Sorting makes the comparisons independent of the order in which a host answers. The default sort
 * puts capitals first, so "Bob's" comes before 'mine'.
 */
const titlesOf = ({ items }: { items: { title: string }[] }) => items.map(({ title }) => title).sort()

describe('Bitbucket Cloud', () => {
  // The world itself is extended and returned, not a copy, so `await using` in a test still
  // disposes of it when the test ends.
  async function start() {
    const cloud = createBitbucketCloud()
    for (const path of ['acme/app', 'side/tool']) cloud.addRepository(path)
    // Of the two seeded repositories only acme/app is open. side/tool is left out, so its pull
    // requests can't be found by way of an open remote.
    const world = await startConnected([cloud], {
      openRemotes: ['git@bitbucket.org:acme/app.git', 'git@github.com:acme/other.git'],
    })
    const on = { providerId: 'bitbucket', connectionId: await world.connect('bitbucket', cloud.token) } as const
    return Object.assign(world, { cloud, on })
  }

  test('a sweep finds what the person wrote in every workspace, and what they review in the open repositories', async () => {
    await using t = await start()
    const [author, person] = [{ name: 'bob' }, t.cloud.me]
    // With no author given, a pull request belongs to the connected person. These sit in the
    // repository that isn't open, so finding all 110 shows that authorship is searched beyond the
    // open remotes.
    for (let n = 0; n < 110; n++) t.cloud.addPullRequest('side/tool', { title: 'mine' })
    t.cloud.addPullRequest('acme/app', { title: 'asked', author, reviewers: [{ person }] })
    t.cloud.addPullRequest('acme/app', { title: 'approved', author, reviewers: [{ person, review: 'approved' }] })
    t.cloud.addPullRequest('acme/app', { title: "Bob's", author })

    const sweep = await t.service.sweepPullRequests({ targets: [t.on] })
    expect(sweep).toMatchObject({ warnings: [], page: { allPages: true } })
    // "Bob's" is missing although its repository is open, because the person neither wrote it nor
    // reviews it.
    expect(titlesOf(sweep)).toEqual(['approved', 'asked', ...Array(110).fill('mine')])
    expect(sweep.items[0]?.mergeableState).toBe('UNKNOWN')
    // An approval ends the request for a review, so 'approved' drops out here while the sweep
    // above still has it.
    expect(titlesOf(await t.service.listPullRequestsPage({ ...t.on, filters: ['review-requested'] }))).toEqual([
      'asked',
    ])
    // Naming a repository without a filter brings all three of its pull requests, Bob's included,
    // and none of the 110 from side/tool.
    expect((await t.service.listPullRequestsPage({ ...t.on, repos })).items).toHaveLength(3)
    expect((await t.service.listRepos(t.on)).items.map(({ name }) => name)).toEqual(['app', 'tool'])
  })

  test('an unchanged draft has the same etag from its cheap read, and its author reviews nothing by commenting', async () => {
    await using t = await start()
    const reviewers = [{ person: { name: 'bob' } }, { person: t.cloud.me, review: 'commented' as const }]
    const stored = t.cloud.addPullRequest('acme/app', { isDraft: true, reviewers })
    // Number 1 is the first pull request of a freshly built host. Without an etag the read brings
    // the whole pull request; with one it may answer only that nothing changed.
    const read = async (etag?: string) =>
      (
        await t.service.getPullRequestsBatch({
          ...t.on,
          targets: [{ ...app, key: 'k', number: 1, etag }],
          etagIncludes: ['reviewDecision'],
        })
      ).items[0]!
    const { etag, pullRequest } = await read()
    // Bob hasn't reviewed and the author has only commented, which is no decision. The batch read
    // and the list have to agree on that.
    const undecided = { reviewDecision: 'REVIEW_REQUIRED', latestReviews: [] }
    expect([pullRequest, ...(await t.service.listPullRequestsPage({ ...t.on, repos })).items]).toMatchObject([
      undecided,
      undecided,
    ])
    expect(await read(etag)).toMatchObject({ unchanged: true })
    // This changes the host's own record, so the next read with the old etag must notice the
    // approval and bring the pull request again.
    stored.reviewers[0]!.review = 'approved'
    // The time of an approval tells it from the next one of the same person.
    expect((await read(etag)).pullRequest).toMatchObject({
      reviewDecision: 'APPROVED',
      latestReviews: [{ reviewId: stored.updatedAt, submittedAt: stored.updatedAt }],
    })
  })

  test('unknown commits have no pull request only once the repository has answered', async () => {
    await using t = await start()
    const { headSha, branch } = t.cloud.addPullRequest('acme/app')
    const read = (...shas: string[]) => t.service.getPullRequestsForCommits({ ...t.on, repository: app, shas })
    // Asked alone, an unknown commit leaves it open whether the repository answered at all, so the
    // result is a failed fetch and not "no pull request".
    expect(await read('a'.repeat(40))).toMatchObject({ items: [], fetchFailed: true })
    // The known head commit proves that the repository answers. The unknown commit now gets an
    // item without a pull request, in the order asked.
    expect((await read('a'.repeat(40), headSha)).items.map(({ pullRequest }) => pullRequest?.id)).toEqual([
      undefined,
      '1',
    ])
    const ofBranch = await t.service.getPullRequestsForBranches({ ...t.on, targets: [{ ...app, key: 'b', branch }] })
    expect(ofBranch.items).toMatchObject([{ pullRequests: [{ id: '1', authoredByMe: true }] }])
  })

  test('a token that was revoked fails its reads and its check, whatever is remembered of its account', async () => {
    await using t = await start()
    // This first sweep succeeds, so whatever the service keeps about the account is in place
    // before the grants are cleared.
    await t.service.sweepPullRequests({ targets: [t.on] })
    t.cloud.grants.clear()
    // A sweep reports the failed provider and an auth warning in its result instead of throwing,
    // whereas connecting with the same token rejects.
    expect(await t.service.sweepPullRequests({ targets: [t.on] })).toMatchObject({
      failedProviderIds: ['bitbucket'],
      warnings: [{ kind: 'auth' }],
    })
    await expect(t.connect('bitbucket', t.cloud.token)).rejects.toThrow('rejected')
  })

  test('issues are listed by repository only', async () => {
    await using t = await start()
    t.cloud.addIssue('acme/app', { title: 'mine' })
    t.cloud.addIssue('acme/app', { title: "Bob's", reporter: { name: 'bob' } })
    t.cloud.addIssue('acme/app', { title: 'done', state: 'resolved' })
    // Without a state only open issues are listed, and the resolved one counts as closed. It turns
    // up below, where the closed state is asked for and the person is its reporter.
    expect(titlesOf(await t.service.listIssuesPage({ ...t.on, repos }))).toEqual(["Bob's", 'mine'])
    expect(
      (await t.service.listIssuesPage({ ...t.on, repos, filters: ['author'], state: 'closed' })).items,
    ).toMatchObject([{ closed: true }])
    // Leaving out the repositories gives a warning in the page, not a rejected call.
    expect((await t.service.listIssuesPage(t.on)).warnings[0]?.message).toContain(
      'there is no account-wide issue search',
    )
  })
})

describe('Bitbucket Data Center under a context path', () => {
  // Connecting takes the base URL as a third argument here, since each server has an address of
  // its own.
  async function start() {
    const server = createBitbucketServer()
    const world = await startConnected([server])
    const on = {
      providerId: 'bitbucket-server',
      connectionId: await world.connect('bitbucket-server', server.token, server.baseUrl),
    } as const
    return Object.assign(world, { server, on })
  }

  test("sweeps, searches and counts the person's pull requests", async () => {
    await using t = await start()
    const [author, person] = [t.server.addPerson('bob'), t.server.me]
    // 120 is more than the hundred rows the integration asks for per page when it counts, so the
    // count below has to follow a cursor.
    for (let n = 0; n < 120; n++) t.server.addPullRequest('acme/app', { title: 'mine' })
    t.server.addPullRequest('acme/tool', { title: 'asked', author, reviewers: [{ person }] })
    const approval = { person, status: 'APPROVED', lastReviewedCommit: 'c1' } as const
    t.server.addPullRequest('acme/tool', { title: 'approved', author, reviewers: [approval] })

    const sweep = await t.service.sweepPullRequests({ targets: [t.on] })
    // 122 is the person's 120 plus the two of Bob's that name the person as reviewer.
    expect(sweep).toMatchObject({ warnings: [], items: { length: 122 }, page: { allPages: true } })
    expect(sweep.items.filter(({ authoredByMe }) => authoredByMe)).toHaveLength(120)
    // Only the approval yields a review, and the last commit the reviewer saw serves as its id.
    expect(sweep.items.flatMap(({ latestReviews = [] }) => latestReviews)).toMatchObject([{ reviewId: 'c1' }])
    expect(titlesOf(await t.service.listPullRequestsPage({ ...t.on, filters: ['review-requested'] }))).toEqual([
      'asked',
    ])
    expect(
      titlesOf(await t.service.searchPullRequestsPage({ ...t.on, criteria: { relationships: ['reviewed-by'] } })),
    ).toEqual(['approved'])
    // The scope names acme/app alone, so the two pull requests in acme/tool aren't counted.
    expect((await t.service.countPullRequests({ ...t.on, scopes: [{ key: 'k', repos }] })).items).toMatchObject([
      { count: 120 },
    ])
  })

  test('a wrong token is rejected, but not one whose user only lacks a licence', async () => {
    await using t = await start()
    const connect = (token: string) => t.connect('bitbucket-server', token, t.server.baseUrl)
    await expect(connect('wrong')).rejects.toThrow('rejected')
    // The status is 401 but the header names a user, which shows that the token was recognised.
    // The error must therefore not call the token rejected.
    t.hosts.intercept('/users', { status: 401, headers: { 'x-ausername': 'ada' } })
    await expect(connect(t.server.token)).rejects.toThrow('unexpected-response')
  })

  test('a branch finds its pull request, and a remote its repository', async () => {
    await using t = await start()
    // The project is stored as ACME while the target below says acme, so the branch lookup has to
    // work across the difference in case. The resolved identity keeps the server's spelling.
    const { branch, repository } = t.server.addPullRequest('ACME/app')
    const ofBranch = await t.service.getPullRequestsForBranches({ ...t.on, targets: [{ ...app, key: 'b', branch }] })
    expect(ofBranch.items).toMatchObject([{ pullRequests: [{ id: '1' }] }])
    expect(await t.service.resolveRepository({ ...t.on, remoteUrl: t.server.cloneUrl(repository) })).toMatchObject({
      resolution: { status: 'resolved', identity: { owner: 'ACME', name: 'app', renamed: false } },
    })
    expect((await t.service.listOrgs(t.on)).items).toMatchObject([{ name: 'ACME' }])
    expect((await t.service.listRepos(t.on)).items).toMatchObject([{ name: 'app' }])
  })
})

test("a personal repository's pull request is a server's, never the cloud's", () => {
  const address = 'https://git.example.com/bitbucket/users/ada/repos/notes/pull-requests/7/overview'
  // The users/ada part becomes the owner ~ada. The context path before it and the tab name after
  // the number don't count.
  expect(parseBitbucketServerPullRequestUrl(address, 'bitbucket-server')).toMatchObject({
    ownerAndRepo: '~ada/notes',
    prNumber: '7',
  })
  expect(parseBitbucketCloudPullRequestUrl(address, 'bitbucket')).toBeUndefined()
  expect(
    parseBitbucketCloudPullRequestUrl('https://bitbucket.org/acme/app/pull-requests/3/diff', 'bitbucket')?.ownerAndRepo,
  ).toBe('acme/app')
})
