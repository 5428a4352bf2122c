import { describe, expect, test, vi } from 'vitest'
import { uncommittedRevision } from '#common/git/revisions.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import type { Fault } from '#test/kit/hosts/hosts.ts'
import { signInPage } from '#test/kit/hosts/stand-in.ts'
import type { GitHostIntegration } from '../git-host/git-host-integration.ts'
import { startConnected } from '../testing/connected.ts'
import type { SweepOptions, SweepTargetReport } from './sweep.ts'

/**
 * The same repository in two shapes: searches name it by `namespace` and `name`, single items by
 * `owner` and `repo`.
 */
const repos = [{ namespace: 'acme', name: 'app' }]
const app = { owner: 'acme', repo: 'app' }

/** Starts two hosts, each with five pull requests and five issues of the person, on three pages. */
async function start({ timeoutMs }: { timeoutMs?: number } = {}) {
  const github = new GitHubStandIn()
  const gitlab = new GitLabStandIn('https://code.example.com/gitlab')
  for (let count = 0; count < 5; count++) {
    github.addPullRequest('acme/app', { author: 'ada' })
    gitlab.addMergeRequest('acme/app', { author: 'ada' })
  }
  // Issues are added after the pull requests on purpose. On GitHub both share one sequence of
  // numbers, so the issues there are 6 to 10, which the page tests rely on.
  for (let count = 0; count < 5; count++) {
    github.addIssue('acme/app', { assignees: ['ada'] })
    gitlab.addIssue('acme/app', { assignees: ['ada'] })
  }
  // Five rows at two per page make pages of 2, 2 and 1. The second page is therefore a middle one,
  // where a sweep can break off.
  github.pageLimit = gitlab.pageLimit = 2
  const world = await startConnected([github, gitlab], { timeoutMs })
  const onGitHub = {
    providerId: 'github',
    connectionId: await world.connect('github', github.addToken('ghp_ada', 'ada')),
  } as const
  const providerId = 'cloud-gitlab-self-hosted'
  const onGitLab = {
    providerId,
    connectionId: await world.connect(providerId, gitlab.addToken('glpat-ada', 'ada'), gitlab.url),
  } as const
  // Adds to the world object itself instead of copying it, so that the disposal which `await
  // using` needs stays in place.
  return Object.assign(world, { github, gitlab, onGitHub, onGitLab })
}

/**
 * Groups rows by the host name in their URL, so that a test can count what each host contributed.
 */
const hostsOf = ({ items }: { items: { url: string }[] }) => Object.groupBy(items, ({ url }) => new URL(url).hostname)

describe('a sweep', () => {
  test('reads every page of every connected host, and knows whose the rows are', async () => {
    await using world = await start()
    const reports: SweepTargetReport[] = []
    const sweep = await world.service.sweepPullRequests({ onTargetSettled: (report) => reports.push(report) })
    expect(sweep).toMatchObject({
      warnings: [],
      page: { allPages: true },
      failedProviderIds: [],
      incompleteProviderIds: [],
    })
    expect(hostsOf(sweep)).toMatchObject({ 'github.com': { length: 5 }, 'code.example.com': { length: 5 } })
    expect(sweep.items.every(({ authoredByMe }) => authoredByMe)).toBe(true)
    // Only targets with the outcome 'ok' are compared, so reports about other providers don't
    // matter. The counts are totals over all pages, not the size of one.
    expect(reports.filter(({ outcome }) => outcome === 'ok').map(({ count }) => count)).toEqual([5, 5])
  })

  // Each row is a way for GitLab to fail and the warning it must lead to. A sign-in page has to be
  // recognized as an auth problem, and a cut and a hanging connection both count as unreachable.
  test.each<[string, Fault, object]>([
    ['fails', { status: 500, json: {} }, { kind: 'other' }],
    [
      'has spent its quota',
      { status: 429, headers: { 'ratelimit-reset': '1900000000' } },
      { kind: 'rate-limit', resetAt: 1_900_000_000 },
    ],
    ['shows a sign-in page', signInPage, { kind: 'auth', isAuth: true }],
    ['cannot be reached', 'cut', { kind: 'other', cause: { reason: 'unreachable' } }],
    ['never answers', 'hang', { kind: 'other', cause: { reason: 'unreachable' } }],
  ])('a host that %s is named, and the other stays whole', async (_name, fault, warning) => {
    // Only the host that never answers needs a short timeout, as the test would otherwise wait for
    // the default one.
    await using world = await start({ timeoutMs: fault === 'hang' ? 4000 : undefined })
    world.hosts.intercept('code.example.com', fault)
    const sweep = await world.service.sweepPullRequests({ targets: [world.onGitLab, world.onGitHub] })
    // The five rows are those of GitHub. GitLab counts as failed and not as incomplete, because it
    // gave no rows at all.
    expect(sweep).toMatchObject({
      items: { length: 5 },
      warnings: [{ ...world.onGitLab, ...warning }],
      fetchFailed: true,
      failedProviderIds: [world.onGitLab.providerId],
      failedTargets: [{ ...world.onGitLab, domain: 'code.example.com' }],
      incompleteProviderIds: [],
    })
  })

  test('a second page that fails, a cursor that repeats and a spent budget each keep the rows read', async () => {
    await using world = await start()
    // A single target and a single filter keep the requests in one sequence of pages, so the row
    // counts below can be told exactly.
    const sweep = (options?: SweepOptions) =>
      world.service.sweepPullRequests({ targets: [world.onGitLab], filters: ['author'], ...options })
    const incomplete = {
      failedProviderIds: [],
      incompleteProviderIds: [world.onGitLab.providerId],
      page: { allPages: false },
    }
    // Two pages of two rows give 4 of 5. Nothing went wrong, so the warning says that the rest can
    // be fetched.
    expect(await sweep({ maxPages: 2 })).toMatchObject({
      ...incomplete,
      items: { length: 4 },
      warnings: [{ omission: { recovery: 'fetch-more' } }],
    })

    // The first request passes and the second fails, which leaves the two rows of page one. The
    // fault is used up after that and doesn't touch the next sweep.
    world.hosts.intercept('getPullRequestsForUser', { status: 500 }, { skip: 1, times: 1 })
    expect(await sweep()).toMatchObject({ ...incomplete, items: { length: 2 }, fetchFailed: true })

    // The second page repeats the cursor that led to it. The sweep has to stop there with four
    // rows, or it would read the same page forever.
    world.gitlab.repeatsCursors = true
    expect(await sweep()).toMatchObject({ ...incomplete, items: { length: 4 } })
  })

  test('closed ones are a sweep of their own, and an abort is thrown', async () => {
    await using world = await start()
    world.github.addPullRequest('acme/app', { author: 'ada', state: 'MERGED' })
    // Only the merged one comes back; the five open ones of the same author must not appear.
    expect((await world.service.sweepClosedPullRequests()).items).toMatchObject([{ state: 'merged' }])
    // The signal is aborted before the call. Cancelling is no provider failure, so it rejects and
    // isn't turned into a warning.
    await expect(world.service.sweepPullRequests({ signal: AbortSignal.abort() })).rejects.toThrow(
      'Operation cancelled',
    )
  })

  test('a provider that was asked for and is not connected has failed; targets must be unambiguous', async () => {
    await using world = await startConnected([])
    // Taken off the service and called on its own, so it must not depend on `this`.
    const sweep = world.service.sweepPullRequests
    // With no provider named, having no connection at all is a complete and empty sweep. Naming
    // providers turns the same state into failures.
    expect(await sweep()).toMatchObject({ warnings: [], failedProviderIds: [], page: { allPages: true } })
    expect(await sweep({ providerIds: ['github', 'linear'] })).toMatchObject({
      warnings: [{ kind: 'no-connection' }, { kind: 'unsupported' }],
      failedProviderIds: ['github', 'linear'],
    })
    await expect(sweep({ targets: [{ providerId: 'github' }, { providerId: 'github' }] })).rejects.toThrow(
      'must be unique',
    )
    // One target gives only a domain and the other only a connection, so nothing in them shows
    // whether they mean the same one.
    const halfNamed = [
      { providerId: 'gitlab', domain: 'a.example.com' },
      { providerId: 'gitlab', connectionId: 'c' },
    ] as const
    await expect(sweep({ targets: halfNamed })).rejects.toThrow('must each name a connectionId or domain')
  })
})

describe('pages', () => {
  test('a page asked for by number is the one that its cursor leads to, and one beyond the end is empty', async () => {
    await using world = await start()
    const search = (paging: object) =>
      world.service.searchIssuesPage({ ...world.onGitHub, repos, itemsPerPage: 2, ...paging })
    // Newest first, issues 10 and 9 are on page one, 8 and 7 on page two, and 6 on page three.
    const first = await search({})
    const second = await search({ page: 2, cursor: first.cursor })
    expect(second).toMatchObject({ items: [{ id: '8' }, { id: '7' }], page: { currentPage: 2 }, hasMore: true })
    // Without a cursor, the page number alone must lead to the same rows.
    expect((await search({ page: 2 })).items.map(({ id }) => id)).toEqual(['8', '7'])
    // There are only three pages. Going beyond them is neither an error nor a reason for a
    // warning.
    expect(await search({ page: 9 })).toMatchObject({
      items: [],
      warnings: [],
      page: { currentPage: 9 },
      hasMore: false,
    })
  })

  test('a refused search sends nothing, and a search above the limit says so', async () => {
    await using world = await start()
    // Counted after the start, because connecting can send requests too.
    const before = world.hosts.requests.length
    // The org would add a search operator to the query, so it is refused before a request is made.
    const refused = await world.service.searchPullRequestsPage({ ...world.onGitHub, org: 'acme OR other' })
    expect([refused.fetchFailed, world.hosts.requests.length]).toEqual([true, before])

    // With the five from the start this makes 1005 pull requests, just above the 1000 that GitHub
    // serves for a search.
    for (let count = 0; count < 1000; count++) world.github.addPullRequest('acme/app')
    const limited = await world.service.searchPullRequestsPage({ ...world.onGitHub, repos })
    expect(limited.warnings).toMatchObject([{ omission: { kind: 'provider-limit', limit: 1000, totalCount: 1005 } }])
    expect(limited.page.truncated).toBe(true)
  })

  test('a count that is refused costs the other scopes nothing', async () => {
    await using world = await start()
    // The first scope names neither a repository nor an organization and is refused. Its key
    // appears in the warning, while the other scope is still counted.
    const scopes = [{ key: 'none' }, { key: 'app', repos }]
    expect(await world.service.countIssues({ ...world.onGitHub, scopes })).toMatchObject({
      items: [{ key: 'app', count: 5, exceedsProviderLimit: false }],
      warnings: [{ targetKeys: ['none'] }],
    })
  })

  test("the issues of organizations come by search or through repositories, and a host's failure is its own", async () => {
    await using world = await start()
    const orgs = [world.onGitHub, world.onGitLab].map((target) => ({ ...target, org: 'acme' }))
    const urls: string[] = []
    // Follows the cursor until `hasMore` is false. The assignment at the end of the body sets both
    // loop variables for the next round.
    for (let cursor: string | undefined, hasMore = true; hasMore;) {
      const page = await world.service.readIssuesAcrossOrgs({ orgs, cursor })
      urls.push(...page.items.map(({ url }) => url))
      ;({ cursor, hasMore } = page)
    }
    // Five issues from each host. Comparing the total with the number of distinct URLs shows that
    // no row is missing and none is repeated across pages.
    expect([urls.length, new Set(urls).size]).toEqual([10, 10])

    world.hosts.intercept('code.example.com', 'cut')
    expect(await world.service.readIssuesAcrossOrgs({ orgs })).toMatchObject({
      broadenedProviderIds: ['github'],
      failedProviderIds: [world.onGitLab.providerId],
    })
  })
})

describe.each(['onGitHub', 'onGitLab'] as const)('%s', (host) => {
  test('an unchanged pull request is not read again, and a missing one is no failure', async () => {
    await using world = await start()
    // Number 99 exists on neither host. Its item has only the key and there is no warning, since
    // the read itself worked.
    const targets = [1, 99].map((number) => ({ key: `#${number}`, ...app, number }))
    const first = await world.service.getPullRequestsBatch({ ...world[host], targets })
    expect(first).toMatchObject({ items: [{ pullRequest: { id: '1' } }, { key: '#99' }], warnings: [] })
    const again = await world.service.getPullRequestsBatch({
      ...world[host],
      targets: [{ key: '#1', ...app, number: 1, etag: first.items[0]?.etag }],
    })
    // An exact comparison, so that a `pullRequest` in the item would fail the test.
    expect(again.items).toEqual([{ key: '#1', etag: first.items[0]?.etag, unchanged: true }])
  })

  test('a branch finds its pull request, and uncommitted work is never sent', async () => {
    await using world = await start()
    const branches = await world.service.getPullRequestsForBranches({
      ...world[host],
      targets: [{ key: 'b', ...app, branch: 'topic-2' }],
    })
    expect(branches.items).toMatchObject([{ pullRequests: [{ id: '2' }], truncated: false }])
    const commits = await world.service.getPullRequestsForCommits({
      ...world[host],
      repository: app,
      shas: [uncommittedRevision],
    })
    // The placeholder for uncommitted work is no commit that a host could know. It still gets an
    // item with its key, but no request may contain it.
    expect([commits.items, world.hosts.requestsTo(uncommittedRevision)]).toEqual([[{ key: uncommittedRevision }], []])
  })

  test('lists the issues of the person, the repositories, and the person', async () => {
    await using world = await start()
    // Asks for at least one issue, without fixing how many a page holds on each host.
    expect(await world.service.listIssuesPage({ ...world[host], filters: ['assignee'] })).toMatchObject({
      warnings: [],
      items: expect.arrayContaining([expect.anything()]),
    })
    expect((await world.service.listRepos({ ...world[host], org: 'acme' })).items).toMatchObject(repos)
    expect((await world.service.getCurrentAccount(world[host])).account?.username).toBe('ada')
  })
})

test('a remote is resolved, or the reason is told', async () => {
  await using world = await start()
  const resolve = async (target: typeof world.onGitHub | typeof world.onGitLab, remoteUrl: string) =>
    (await world.service.resolveRepository({ ...target, remoteUrl })).resolution
  const identity = { owner: 'acme', name: 'app', renamed: false }
  // The owner is written in capitals in the remote, and the identity has the host's own spelling.
  expect(await resolve(world.onGitHub, 'git@github.com:ACME/app.git')).toMatchObject({ status: 'resolved', identity })
  expect(await resolve(world.onGitLab, 'https://code.example.com/gitlab/acme/app.git')).toMatchObject({ identity })
  expect(await resolve(world.onGitHub, 'https://github.com/acme/gone')).toEqual({ status: 'not-found' })
  // The remote is on gitlab.com, but the connection belongs to another host, so the repository
  // isn't looked for there.
  expect(await resolve(world.onGitLab, 'https://gitlab.com/acme/app')).toEqual({ status: 'host-mismatch' })
  expect(await resolve(world.onGitHub, '/srv/git/app')).toEqual({ status: 'invalid-remote-url' })
  // When the host can't be reached, nobody knows whether the repository exists, so the answer must
  // not be 'not-found'.
  world.hosts.intercept('code.example.com', 'cut')
  expect(await resolve(world.onGitLab, 'git@code.example.com:acme/app')).toMatchObject({ status: 'undetermined' })
})

test('a commit lookup that failed is held back until the limit ends, unless it is asked for afresh', async () => {
  await using world = await start()
  const integration = (await world.service.get('github')) as GitHostIntegration
  // A letter repeated 40 times has the form of a full commit hash, and makes the requests for each
  // commit easy to find.
  const lookUp = (sha: string, options = {}) =>
    integration.getPullRequestForCommit({ key: 'acme/app', owner: 'acme', name: 'app' }, sha.repeat(40), {
      throwOnError: true,
      ...options,
    })
  // Only the first lookup meets the limit, which asks for a wait of 300 seconds.
  world.hosts.intercept('a'.repeat(40), { status: 429, headers: { 'retry-after': '300' } }, { times: 1 })
  await expect(lookUp('a')).rejects.toMatchObject({ name: 'ProviderRateLimitError' })

  // Moves the clock ahead by 60 of the 300 seconds, so the limit still holds. Only `Date` is
  // faked, because the requests need real timers to finish.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  try {
    // Another commit than the one that failed: the wait holds for further lookups too, and they
    // must fail without sending anything.
    await expect(lookUp('b')).rejects.toMatchObject({ name: 'LookupBackedOffError' })
    expect(world.hosts.requestsTo('b'.repeat(40))).toEqual([])
    // Asking afresh passes the wait. After this success the next lookup is sent without the
    // option, although the 300 seconds aren't over.
    await lookUp('b', { expiryOverride: true })
    await lookUp('c')
    expect(world.hosts.requestsTo('c'.repeat(40))).toHaveLength(1)
  } finally {
    // Restored even if an expectation fails, or later tests would run with the faked date.
    vi.useRealTimers()
  }
})
