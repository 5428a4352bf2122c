/*
 * Runs the GitLab client against a test host, mostly to see how often it asks and what it makes of
 * awkward answers. The first tests cover the project lookup: sharing, caching by token, holding
 * back after failures and cancellation. The others cover finding merge requests, change detection,
 * authors and searches.
 */
import { expect, test, vi } from 'vitest'
import type { Fault } from '#test/kit/hosts/hosts.ts'
import { startGitLab } from '../testing/test-gitlab.ts'
import { interleave } from './merge-requests.ts'

const path = 'acme/web/app'
const app = { owner: 'acme/web', repo: 'app' }

test('callers share one project lookup, whose answer is kept for their token alone', async () => {
  await using world = await startGitLab()
  const { api, call, gitlab, hosts } = world
  // Only ada is a member, so Grace's token can't see the project.
  const id = String(gitlab.addProject(path, { members: ['ada'] }).id)
  const graces = { ...call, session: { ...call.session, accessToken: gitlab.addToken('glpat-grace', 'grace') } }

  expect(await Promise.all([api.getProjectId(call, app), api.getProjectId(call, app)])).toEqual([id, id])
  // The second round shows that a lookup which found nothing is kept too.
  for (const _ of [1, 2]) expect(await api.getProjectId(graces, app)).toBeUndefined()
  expect(await api.getProjectId(call, app)).toBe(id)
  // One request for each token: five lookups, two requests.
  expect(hosts.requestsTo('getProjectId')).toHaveLength(2)
})

// `requests` counts what three lookups under the fault sent, and `notices` how many failures were
// reported. A refused token and a rate limit are not reported.
test.each<{ name: string; fault: Fault; strictError: object; requests: number; notices: number }>([
  {
    name: 'a server failure',
    fault: { status: 500 },
    strictError: { name: 'LookupBackedOffError' },
    requests: 1,
    notices: 1,
  },
  {
    name: 'a refused token',
    fault: { status: 401 },
    strictError: { name: 'AuthenticationError' },
    requests: 2,
    notices: 0,
  },
  {
    name: 'a rate limit',
    fault: { status: 429, headers: { 'ratelimit-reset': '4000000000' } },
    strictError: { until: 4_000_000_000_000 },
    requests: 1,
    notices: 0,
  },
])('after $name the lookup is held back', async ({ fault, strictError, requests, notices }) => {
  await using world = await startGitLab()
  const { api, call, gitlab, hosts } = world
  gitlab.addProject(path)
  const mend = hosts.intercept('getProjectId', fault)

  // Without `strict` a failure looks like a missing project; with it, the reason is thrown. The
  // reset header's 4000000000 seconds become `until` in milliseconds.
  for (const _ of [1, 2]) expect(await api.getProjectId(call, app)).toBeUndefined()
  await expect(api.getProjectId(call, app, { strict: true })).rejects.toMatchObject(strictError)
  expect([hosts.requests.length, hosts.notices.length]).toEqual([requests, notices])
  expect(call.integration.trackRequestException).toHaveBeenCalledTimes(notices)

  mend()
  // The host answers again, but the hold may still last; `backoff: false` asks regardless.
  expect(await api.getProjectId(call, app, { backoff: false })).toBeDefined()
})

test('a lookup goes on for the caller who still waits, and begins anew when all gave up', async () => {
  await using world = await startGitLab()
  const { api, call, gitlab, hosts } = world
  gitlab.addProject(path)
  const released = Promise.withResolvers<void>()
  // The first request hangs once; the next one waits for `released`, so both later callers join
  // while it's pending.
  hosts.intercept('getProjectId', 'hang', { times: 1 })
  hosts.intercept('getProjectId', (_, usual) => released.promise.then(usual))
  const lookUp = ({ signal }: Partial<AbortController> = {}) =>
    api.getProjectId({ ...call, signal }, app, { strict: true })

  const [only, impatient] = [new AbortController(), new AbortController()]
  const abandoned = lookUp(only)
  // The request must be out before the abort, or the final count couldn't show that a second one
  // was begun.
  await vi.waitFor(() => expect(hosts.requests).toHaveLength(1))
  only.abort()
  await expect(abandoned).rejects.toMatchObject({ name: 'CancellationError' })

  const [givenUp, awaited] = [lookUp(impatient), lookUp()]
  impatient.abort()
  await expect(givenUp).rejects.toMatchObject({ name: 'CancellationError' })
  released.resolve()
  expect(await awaited).toBeDefined()
  // The abandoned request and the shared one. The impatient caller's abort neither ended the
  // shared one nor caused a third.
  expect(hosts.requests).toHaveLength(2)
})

test('a branch and a commit find their merge request, and a fork’s branch only by its owner', async () => {
  await using world = await startGitLab()
  const { api, call, gitlab } = world
  // Three merge requests have the same branch name: 1 is open, 2 is merged with the same head, and
  // 3 comes from a fork.
  const { headSha } = gitlab.addMergeRequest(path, { sourceBranch: 'fix' })
  gitlab.addMergeRequest(path, { sourceBranch: 'fix', state: 'merged', headSha })
  gitlab.addMergeRequest(path, { sourceBranch: 'fix', sourceProject: 'grace/app' })
  const branch = { ...app, branch: 'fix' }

  expect(await api.getPullRequestForBranch(call, branch)).toMatchObject({ number: 1 })
  expect(await api.getPullRequestForBranch(call, branch, ['MERGED', 'CLOSED'])).toMatchObject({ number: 2 })
  expect(await api.getPullRequestForCommit(call, app, headSha)).toMatchObject({
    number: 1,
    repository: { owner: { login: 'acme/web' } },
  })
  // The fork's number 3 is left out, though its branch has the same name.
  expect(await api.getPullRequestNumbersForBranch(call, branch, 5)).toEqual({ numbers: [2, 1], truncated: false })
  // The owner matches in other letters. One number comes back for a limit of 2, yet `truncated` is
  // true, so a short list isn't proof of a complete one.
  expect(await api.getPullRequestNumbersForBranch(call, { ...branch, headOwner: 'Grace' }, 2)).toEqual({
    numbers: [3],
    truncated: true,
  })
  expect(await api.getPullRequest(call, app, 3)).toMatchObject({
    isCrossRepository: true,
    headRepository: { owner: { login: 'grace' } },
  })
  expect(await api.getPullRequest(call, app, 9)).toBeUndefined()
})

test('change detection answers each iid in order, and never takes a short page for deleted items', async () => {
  await using world = await startGitLab()
  const { api, call, gitlab } = world
  for (const upvotes of [4, 5]) gitlab.addIssue(path, { upvotes })

  // Asked out of order and with an iid that doesn't exist: the gap stays in its place.
  expect(await api.getIssuesEtagFields(call, path, [2, 7, 1], ['reactions'])).toMatchObject([
    { upvotes: 5 },
    undefined,
    { upvotes: 4 },
  ])
  expect([await api.hasIssue(call, app, 1), await api.hasIssue(call, app, 7)]).toEqual([true, false])
  await expect(
    api.getMergeRequestsEtagFields(
      call,
      path,
      Array.from({ length: 101 }, (_, i) => i),
    ),
  ).rejects.toThrow('more than 100')
  // Two iids with one item a page: the second must not be reported as deleted.
  gitlab.pageLimit = 1
  await expect(api.getIssuesEtagFields(call, path, [1, 2])).rejects.toThrow('GitLab returned a partial page of issues')
})

test('a commit’s author is told from a namesake by the address, and a project tells its parent', async () => {
  await using world = await startGitLab()
  const { api, call, gitlab } = world
  // Both users are named Grace, but only grace2 shows a public address.
  gitlab.addUser('grace1', { name: 'Grace' })
  gitlab.addUser('grace2', { name: 'Grace', publicEmail: 'grace@example.com' })
  const commits = [
    { sha: 'a1', authorName: 'Grace', authorEmail: 'grace@example.com' },
    { sha: 'b2', authorName: 'Grace', authorEmail: 'x@y' },
  ]
  gitlab.addProject(path, { commits, forkedFrom: 'origin/app' })

  expect(await api.getAccountForCommit(call, app, 'a1')).toMatchObject({
    username: 'grace2',
    avatarUrl: expect.stringContaining('https://git.acme.example/lab/uploads/'),
  })
  // The name matches two users and the address none, so no account is guessed.
  expect(await api.getAccountForCommit(call, app, 'b2')).toBeUndefined()
  expect(await api.getDefaultBranch(call, app)).toBe('main')
  expect(await api.getRepositoryMetadata(call, app)).toEqual({
    owner: 'acme/web',
    name: 'app',
    isFork: true,
    parent: { owner: 'origin', name: 'app' },
  })
})

test('a search for two states filters the pages itself, and lists are interleaved', async () => {
  await using world = await startGitLab()
  const { api, call, gitlab } = world
  // Every third one is merged, 24 of 70. A page of 20 holds six or seven of them, so collecting 20
  // takes at least three pages.
  for (let i = 0; i < 70; i++) gitlab.addMergeRequest(path, { state: i % 3 ? 'opened' : 'merged' })

  const found = await api.searchMergeRequests(call, 'v4/merge_requests?per_page=20', ['MERGED', 'CLOSED'])

  expect(found.map(({ state }) => state)).toEqual(Array(20).fill('merged'))
  const lists = [[1, 2, 3], [1, 4], [5]].map((ids) => ids.map((id) => ({ id })))
  // The first round gives 1 and 5, as the second list's 1 is a duplicate. The next gives 2 and 4,
  // which reaches the limit before 3.
  expect(interleave(lists, 4).map(({ id }) => id)).toEqual([1, 5, 2, 4])
})
