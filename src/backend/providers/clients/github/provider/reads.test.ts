/*
 * Runs the provider's reads against a simulated GitHub and checks the records, the paging and the
 * number of requests. Each world is started inside its test and released at its end by `await
 * using`, so nothing carries over. The first test walks through the reads with one set of data;
 * the others each set up one special condition, such as a spent quota or a server that lacks
 * fields. The last one needs no server.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { enterprise, startGitHub } from '../testing/test-github.ts'
import { parseDiffHunkLines } from './comments.ts'

const repo = { namespace: 'acme', name: 'app' }

// The whole test runs twice, without an origin and at an enterprise server, with the same
// expectations except for the version.
describe.each([undefined, enterprise])('at %s', (origin) => {
  test('every read passes the schema and maps its answer', async () => {
    await using world = await startGitHub({ origin })
    const { github, provider } = world
    github.addUser('grace', { email: 'grace@example.com', name: 'Grace' })
    github.addOrganization('acme', ['ada', 'grace'])
    // The parent makes this a fork, and the permission makes grace the one account that
    // `getAccountsForRepo` lists below.
    github.addRepository('acme/app', {
      parent: 'origin/app',
      labels: ['bug'],
      milestones: ['v1'],
      permissions: { grace: 'READ' },
    })
    // The space in the path shows that `getFileContents` gets it to the server intact.
    const { oid } = github.addCommit('acme/app', { files: { 'src/a b.ts': 'text' } })
    const found = github.addPullRequest('acme/app', {
      body: 'Why',
      reviewRequests: ['grace'],
      mergeable: 'CONFLICTING',
    })
    github.addComment(found, { author: null, body: 'Hello' })
    github.addIssue('acme/app', { assignees: ['ada'], milestone: 'v1' })
    github.addStack('acme/app', [1])
    // `toMatchObject` ignores members that aren't listed, but arrays must have the same length. A
    // list with one entry therefore also proves that there is no second one.
    const expectData = async (read: Promise<{ data: unknown }>, data: unknown) =>
      expect(await read).toMatchObject({ data })

    await expectData(provider.getCurrentUser({}), { username: 'ada' })
    await expectData(provider.getAccountForEmail({ email: 'grace@example.com' }), {
      name: 'Grace',
      email: 'grace@example.com',
    })
    await expectData(provider.getAccountForUsername({ username: 'grace', avatarSize: 8 }), { username: 'grace' })
    await expectData(provider.getAccountsForRepo({ repo }), [{ username: 'grace' }])
    await expectData(provider.getUserForCommit({ repo, oid }), { email: 'ada@example.com' })
    await expectData(provider.getOrgsForCurrentUser({}), [{ username: 'acme' }])
    await expectData(provider.getOrgMembers({ org: 'acme' }), [{ username: 'ada' }, { username: 'grace' }])
    await expectData(provider.getRepo(repo), {
      isFork: true,
      parent: { namespace: 'origin' },
      permissions: { isAdmin: true },
    })
    await expectData(provider.getReposForOrg({ orgName: 'acme' }), [{ name: 'app', defaultBranch: { name: 'main' } }])
    await expectData(provider.getReposForUsernames({ usernames: ['origin'] }), [{ namespace: 'origin' }])
    await expectData(provider.getRefs({ repo, refPrefix: 'refs/heads/' }), [
      { name: 'main', commit: { oid } },
      { name: 'topic-1' },
    ])
    await expectData(provider.getFileContents({ repo, path: 'src/a b.ts' }), new TextEncoder().encode('text'))
    await expectData(provider.getLabelsForRepo({ repo }), [{ name: 'bug' }])
    await expectData(provider.getMilestonesForRepo({ repo }), [{ title: 'v1', isOpen: true }])
    // The pull request was added as CONFLICTING, which `toPullRequestRecord` turns into the shared
    // word CONFLICTS.
    await expectData(provider.getPullRequestForRepo({ repo, number: 1 }), {
      mergeableState: 'CONFLICTS',
      reviewDecision: 'REVIEW_REQUESTED',
    })
    // A number that doesn't exist is an answer, not a rejection.
    await expectData(provider.getPullRequestForRepo({ repo, number: 9 }), null)
    await expectData(provider.getPullRequestByGraphQLId({ graphQLId: found.id }), {
      reviews: [{ state: 'REVIEW_REQUESTED' }],
    })
    await expectData(provider.getPullRequestDescription({ repo, number: 1 }), {
      description: 'Why',
      descriptionHtml: '<p>Why</p>',
    })
    // The same missing number makes the REST request fail, and the failure shows only as null.
    await expectData(provider.getPullRequestDescription({ repo, number: 9 }), { description: null })
    await expectData(provider.getPullRequestStacksForRepo({ repo }), [
      { baseRef: 'main', pullRequests: [{ number: 1 }] },
    ])
    // The comment was added without an author, so the placeholder account takes that place.
    await expectData(provider.getCommentsForPullRequest({ repo, pullRequestNumber: 1 }), [
      { body: 'Hello', author: { username: 'ghost' } },
    ])
    await expectData(provider.getPullRequestsAssociatedWithUser({ username: 'ada', states: ['OPEN', 'MERGED'] }), [
      { number: 1 },
    ])
    // Issues and pull requests share one numbering. The pull request took 1, so the issue is 2, as
    // text because issue records hold their number as a string.
    await expectData(provider.getIssuesForRepos({ repos: [repo], assigneeLogins: ['ada'] }), [
      { number: '2', milestone: { title: 'v1' } },
    ])
    const gone = { namespace: 'acme', name: 'gone' }
    // With several repositories a missing one is reported next to the others; asked for alone, it
    // rejects.
    expect(await provider.getRepos([gone, repo])).toMatchObject({ data: [{ name: 'app' }], errors: [{ input: gone }] })
    await expect(provider.getRepo(gone)).rejects.toThrow('Repository acme/gone not found')
    await expect(provider.getFileContents({ repo, path: 'src' })).rejects.toThrow(
      'does not support fetching directories',
    )
    expect(await provider.getEnterpriseVersion()).toEqual(origin ? [3, 15, 2] : null)
  })
})

test('an installation without drafts gets one second query, and is asked for that field again when it may have been upgraded', async () => {
  await using world = await startGitHub({ origin: enterprise })
  const { github, hosts, provider } = world
  github.installedVersion = '2.16.0'
  // These fields are missing from the simulated schema, so a query that names one of them is
  // refused.
  github.lackedFields.add('PullRequest.isDraft').add('PullRequest.fullDatabaseId')
  github.addPullRequest('acme/app')

  for (const _ of [1, 2]) {
    // The records say false although drafts were requested: the field was never read, and
    // `toPullRequestRecord` fills in false.
    expect((await provider.getPullRequestsForRepos({ repos: [repo], isDraft: true })).data).toMatchObject([
      { isDraft: false },
    ])
  }
  // Two reads make three requests. The first asks with the field and is refused, its repetition
  // leaves the field out, and the second read leaves it out from the start. The pattern covers
  // both the field and the search term.
  expect(hosts.requestsTo('graphql').map(({ body }) => /isDraft|draft:/.test(String(body)))).toEqual([
    true,
    false,
    false,
  ])

  // What was learned with one token isn't applied to another, so this read asks for the field
  // again and brings the count to two.
  await provider.getPullRequestForRepo({ repo, number: 1 }, { token: github.addToken('ghp_other', 'grace') })
  expect(hosts.requestsTo('isDraft')).toHaveLength(2)

  github.lackedFields.clear()
  github.addPullRequest('acme/app', { isDraft: true })
  // One hour later the field is tried again, and now it exists. Only `Date` is faked, because
  // faked timers could leave the requests waiting forever.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 })
  // Registered before the assertion, so that the real clock returns even if it fails.
  onTestFinished(() => void vi.useRealTimers())
  expect((await provider.getPullRequestForRepo({ repo, number: 2 })).data).toMatchObject({ isDraft: true })
})

test('a spent quota is never worded as a repository that was not found', async () => {
  await using world = await startGitHub()
  world.github.remainingRequests = 0
  await expect(world.provider.getRepo(repo)).rejects.toThrow('rate limit')
  // The key 0 picks out the first error and leaves the rest unchecked.
  await expect(world.provider.getPullRequestForRepo({ repo, number: 1 })).rejects.toMatchObject({
    errors: { 0: { type: 'RATE_LIMITED' } },
  })
})

test('a search beyond GitHub’s limit is repeated for each repository, within a budget', async () => {
  await using world = await startGitHub()
  const { github, provider } = world
  const repos = ['app', 'web'].map((name) => ({ namespace: 'acme', name }))
  // GitHub's search gives at most 1000 results. Every third issue goes to `web`, which makes 334
  // there and 668 in `app`: too many together, but each repository fits by itself.
  for (let i = 0; i < 1002; i++) github.addIssue(i % 3 ? 'acme/app' : 'acme/web')

  const whole = await provider.getIssuesForRepos({ repos })
  expect(whole).toMatchObject({ pageInfo: { hasNextPage: false }, metadata: { completeness: 'complete' } })
  const times = whole.data.map(({ updatedDate }) => Number(updatedDate))
  // 1002 different dates show that no issue is missing or doubled, and the next check shows that
  // the lists were merged with the newest first.
  expect(new Set(times).size).toBe(1002)
  expect(times).toEqual(times.toSorted((a, b) => b - a))

  // At this cost the budget doesn't cover the repetition. The result is then marked as partial and
  // names both repositories, rather than passing for complete.
  expect((await provider.getIssuesForRepos({ repos, costPerRequest: 10 })).metadata).toMatchObject({
    completeness: 'partial',
    omissions: ['acme/app', 'acme/web'].map((repositoryId) => ({ kind: 'recovery-budget', scope: { repositoryId } })),
  })
  // A cursor that never changes would make the reading go on forever, so it has to fail.
  github.repeatsCursors = true
  await expect(provider.getIssuesForRepos({ repos })).rejects.toThrow('returned an unchanged cursor')
})

test('a person’s issues are two searches, each of which ends by itself', async () => {
  await using world = await startGitHub()
  const { github, hosts, provider } = world
  github.addIssue('acme/app', { author: 'grace', assignees: ['ada'] })
  github.addIssue('acme/app', { assignees: ['ada'] })

  const first = await provider.getIssuesAssociatedWithUser({ username: 'ada', maxPageSize: 1 })
  // The cursor holds a part for each search, divided by a semicolon. `null` in front means that
  // the first search has ended and only the other one goes on.
  expect(first).toMatchObject({
    data: [{ number: '2' }],
    pageInfo: { hasNextPage: true, endCursor: expect.stringMatching(/^null;/) },
  })
  const second = await provider.getIssuesAssociatedWithUser({
    username: 'ada',
    cursor: first.pageInfo?.endCursor ?? '',
  })
  expect(second).toMatchObject({ data: [{ number: '1' }], pageInfo: { hasNextPage: false } })
  // Two requests for the first page and one for the second: the search that ended isn't sent
  // again.
  expect(hosts.requests).toHaveLength(3)
  // The space would end the name and turn the rest into a search term of its own.
  await expect(provider.getIssuesAssociatedWithUser({ username: 'ada is:closed' })).rejects.toThrow(
    'cannot search by the name',
  )
})

test('repositories are read several pages at once, and go on only after full pages', async () => {
  await using world = await startGitHub()
  const { github, provider } = world
  for (let i = 0; i < 299; i++) github.addRepository(`acme/app-${i}`)

  // Pages 1 and 2 are full with 100 each, so there may be more, and the next page is 1 + 2 = 3.
  expect((await provider.getReposForCurrentUser({ simultaneousPagesToFetch: 2 })).pageInfo).toEqual({
    hasNextPage: true,
    nextPage: 3,
  })
  // The third page has 299 - 200 = 99 entries. Being one short of full, it is the last.
  const rest = await provider.getReposForCurrentUser({ page: 3, simultaneousPagesToFetch: 1 })
  expect([rest.data.length, rest.pageInfo]).toEqual([99, { hasNextPage: false, nextPage: null }])
  await expect(provider.getReposForOrg({ orgName: 'acme', simultaneousPagesToFetch: 41 })).rejects.toThrow(
    'cannot exceed 40',
  )
  // As a part of a path, `..` would lead to another route.
  await expect(provider.getReposForOrg({ orgName: '..' })).rejects.toThrow('cannot be used')
})

test('a hunk is numbered on both sides and cut to the commented lines', () => {
  // The header starts the old side at 10 and the new side at 20. `same` is 10 and 20, `-old` is 11
  // on the old side, `+new` is 21 on the new side, and `last` is 12 and 22.
  const hunk = '@@ -10,3 +20,3 @@ f()\n same\n-old\n+new\n last'
  // The range is 21 to 22 on the right. The plus sign is cut from the added line, while the
  // unchanged line keeps its leading space.
  expect(parseDiffHunkLines(hunk, 22, 21, 'RIGHT')).toEqual([
    { type: 'ADDED', line: 'new\n', oldLineNumber: null, newLineNumber: 21 },
    { type: 'UNMODIFIED', line: ' last\n', oldLineNumber: 12, newLineNumber: 22 },
  ])
  // The range starts at 3, before the hunk, so it takes the old side from its first line, 10, up
  // to 11. The added line has no number on that side and drops out.
  expect(parseDiffHunkLines(hunk, 11, 3, 'LEFT').map(({ type }) => type)).toEqual(['UNMODIFIED', 'DELETED'])
  expect(parseDiffHunkLines('no header', null, null, null)).toEqual([])
})
