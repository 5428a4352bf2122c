/*
 * Runs the client's operations against a simulated GitHub and checks what callers get for issues,
 * pull requests, their checks, merge queues and stacked merges. Each test starts a world of its
 * own, adds items to it and then calls the API, so numbers begin at 1 in the order of adding
 * unless one is given. `await using` disposes of the world at the end, also when an expectation
 * fails.
 */
import { describe, expect, test } from 'vitest'
import { readProvenanceOf } from '#common/providers/models/read-provenance.ts'
import { toGitHubCheckRuns } from '../model/check-runs.ts'
import { enterprise, inApp, outcomesOf, startGitHub } from '../testing/test-github.ts'

// An undefined origin leaves the default host, and the second run repeats the test at an
// Enterprise Server.
describe.each([undefined, enterprise])('at %s', (origin) => {
  test('an issue, a pull request and a bare number are read, and what is missing answers nothing', async () => {
    await using world = await startGitHub({ origin })
    const { api, call, github } = world
    github.addIssue('acme/app', { body: 'It breaks', assignees: ['grace'], labels: ['bug'], author: null })
    // Without a head repository, the head is expected to be marked as not existing but to keep its
    // hash.
    const found = github.addPullRequest('acme/app', {
      state: 'MERGED',
      headRepository: null,
      reviewRequests: ['linus'],
    })
    github.addReview(found, { author: 'grace', state: 'APPROVED' })
    // An answer of the author is no review.
    github.addReview(found, { author: 'ada', comments: [{ body: 'Done' }] })
    // This single failed check is what makes the rollup `failed` below.
    github.addCheck(found, { conclusion: 'FAILURE' })

    const issue = await api.getIssue(call, inApp(1), { includeBody: true })
    expect(issue).toMatchObject({
      id: '1',
      state: 'opened',
      body: 'It breaks',
      author: undefined,
      labels: [{ name: 'bug' }],
    })
    // The model must still tell how it was read after the mapping from the node.
    expect(readProvenanceOf(issue)).toBeDefined()
    expect(await api.getPullRequest(call, inApp(2))).toMatchObject({
      state: 'merged',
      authoredByMe: true,
      refs: { head: { exists: false, sha: found.headSha }, base: { cloneHttps: `${github.origin}/acme/app.git` } },
      latestReviews: [{ reviewer: { username: 'grace' }, state: 'APPROVED', commitOid: found.headSha }],
      reviewRequests: [{ reviewer: { username: 'linus' } }],
      statusCheckRollupState: 'failed',
    })
    expect(await api.getIssueOrPullRequest(call, inApp(2))).toMatchObject({ type: 'pullrequest', state: 'merged' })

    // The first item is missing in a repository that exists, the second because its repository
    // doesn't. Both have to answer undefined, not an error.
    for (const missing of [inApp(9), { ...inApp(1), repo: 'gone' }]) {
      const reads = [
        api.getIssue(call, missing),
        api.getPullRequest(call, missing),
        api.getIssueOrPullRequest(call, missing),
      ]
      expect(await Promise.all(reads)).toEqual([undefined, undefined, undefined])
    }
  })
})

test('a batch with a deleted and a forbidden issue still answers the rest', async () => {
  await using world = await startGitHub()
  const { api, call, github } = world
  github.addIssue('acme/app', { thumbsUp: 3 })
  // Takes number 2 and deletes it at once, so number 1 stays readable.
  github.deleteIssue(github.addIssue('acme/app'))
  github.addIssue('locked/app').repository.permissions.ada = 'forbidden'
  // The readable issue stands last, so the expectations also show that each answer keeps the
  // position of its request and that a failure before it does no harm.
  const items = [inApp(2), { ...inApp(1), owner: 'locked' }, inApp(1)]

  expect(outcomesOf(await api.getIssuesBatch(call, items))).toMatchObject([
    undefined,
    'AuthenticationError',
    { id: '1' },
  ])
  expect(outcomesOf(await api.getIssuesEtagFieldsBatch(call, items, ['reactions']))).toMatchObject([
    undefined,
    'AuthenticationError',
    { reactions: { totalCount: 3 } },
  ])
})

test('a branch finds its open pull request, a commit its merged one, and neither one into a stranger’s fork', async () => {
  await using world = await startGitHub()
  const { api, call, github } = world
  const open = github.addPullRequest('acme/app', { headRef: 'fix' })
  github.addPullRequest('acme/app', { headRef: 'fix', state: 'MERGED' })
  github.addRepository('stranger/app', { parent: 'acme/app' })
  // Has the same head branch but is opened in the fork, with number 7. None of the reads below may
  // answer it.
  github.addPullRequest('stranger/app', { headRef: 'fix', headRepository: 'acme/app', number: 7 })
  github.addRepository('acme/app', { parent: null })
  const branch = { owner: 'acme', repo: 'app', branch: 'fix' }

  expect(await api.getPullRequestForBranch(call, branch)).toMatchObject({ number: 1 })
  // Naming the states replaces the default, which found the open pull request 1 on the line
  // before.
  expect(await api.getPullRequestForBranch(call, branch, ['MERGED'])).toMatchObject({ number: 2 })
  expect(await api.getPullRequestForBranch(call, { ...branch, branch: 'other' })).toBeUndefined()
  expect(await api.getPullRequestForCommit(call, 'acme', 'app', open.headSha)).toMatchObject({ number: 2 })
  // Two pull requests have this branch, so a limit of 1 has to report that the list was cut.
  expect(await api.getPullRequestNumbersForBranch(call, branch, 1)).toEqual({ numbers: [2], truncated: true })
  // Unknown hashes and a text that is no hash each answer undefined at their own position, and the
  // one known hash between them is still found.
  const shas = ['0'.repeat(40), open.headSha, 'f'.repeat(40), 'no sha']
  expect(outcomesOf(await api.getPullRequestsForCommits(call, branch, shas))).toMatchObject([
    undefined,
    { number: 2 },
    undefined,
    undefined,
  ])
})

// A page holds 100 checks: 230 take three pages, of 100, 100 and 30. The limit is 500, so the
// 501st check is the one that sets `truncated`.
test.each([
  { name: 'are read over all their pages', checks: 230, fails: false, read: 230, truncated: false },
  { name: 'end at the limit', checks: 501, fails: false, read: 500, truncated: true },
  { name: 'keep the first page when the second fails', checks: 230, fails: true, read: 100, truncated: true },
])('the checks of a pull request $name', async ({ checks, fails, read, truncated }) => {
  await using world = await startGitHub()
  const { api, call, github, hosts } = world
  const found = github.addPullRequest('acme/app')
  // Check 0 is a required job and check 1 an optional status, which gives the two records compared
  // at the end: only the job has a log.
  for (let i = 0; i < checks; i++) github.addCheck(found, { required: i === 0, kind: i % 2 ? 'status' : 'job' })
  // Fails the query for further checks only, so the first 100 remain.
  if (fails) hosts.intercept('getCheckContexts', { status: 500 })

  // Number 5 doesn't exist and is there to shift the wanted item to the second position.
  const [, item] = await api.getPullRequestsBatch(call, [inApp(5), inApp(1)], {
    checkRuns: true,
    checkRunsRequired: true,
  })

  const checkRuns = item?.status === 'fulfilled' ? item.value?.checkRuns : undefined
  expect(checkRuns?.truncated).toBe(truncated)
  const records = toGitHubCheckRuns(checkRuns ?? { contexts: [], truncated })
  // Counting distinct ids shows that no check is lost or read twice where pages meet.
  expect(new Set(records.map(({ id }) => id)).size).toBe(read)
  expect(records.slice(0, 2)).toMatchObject([
    { required: true, hasLog: true, workflowName: 'CI', conclusion: 'success' },
    { required: false, hasLog: false },
  ])
})

test('a token that may not read stacks reads its pull requests without them, after one second query', async () => {
  await using world = await startGitHub()
  const { api, call, github, hosts } = world
  github.addStack('acme/app', [github.addPullRequest('acme/app').number])
  expect(await api.getPullRequest(call, inApp(1))).toMatchObject({ stack: { position: 1, size: 1, baseRef: 'main' } })

  github.forbiddenFields.add('PullRequest.stack')
  expect(await api.getPullRequest(call, inApp(1))).toMatchObject({ number: 1, stack: undefined })
  await api.getPullRequest(call, inApp(1))
  // One request for the first read, two for the second, which is refused and repeated without the
  // stack, and one for the third. The third takes only one because the refusal is remembered.
  expect(hosts.requests).toHaveLength(4)
})

test('the merge queue takes a pull request, tells why it refuses one, and gives it back', async () => {
  await using world = await startGitHub()
  const { api, call, github } = world
  const { id, headSha, repository } = github.addPullRequest('acme/app')
  // Passes the current head unless a test step names another one.
  const enqueue = (sha = headSha) => api.enqueuePullRequest(call, id, sha)

  // The steps depend on their order: no queue yet, then a queue but a wrong head, then success,
  // then a second attempt while the entry exists.
  expect(await enqueue()).toMatchObject({ status: 'failed', reason: 'unsupported' })
  repository.hasMergeQueue = true
  expect(await enqueue('a'.repeat(40))).toMatchObject({ status: 'failed', reason: 'head-changed' })
  expect(await enqueue()).toMatchObject({ status: 'queued', entry: { state: 'queued', position: 1 } })
  expect(await enqueue()).toMatchObject({ status: 'failed', reason: 'already-queued' })
  // Branch `next` has no queue entry and adds nothing. The key 1 is the number of the pull
  // request, not a position.
  expect([...((await api.getMergeQueueEntriesForBranches(call, 'acme', 'app', ['next', 'main'])) ?? [])]).toMatchObject(
    [[1, { position: 1 }]],
  )
  expect(await api.dequeuePullRequest(call, id)).toEqual({ status: 'dequeued' })
  expect(await api.getPullRequest(call, inApp(1))).toMatchObject({
    mergeQueue: undefined,
    mergeQueueRequired: true,
    mergeQueueRemoval: { reason: 'manual' },
  })
})

test('a stacked merge is followed to its end, also one that ran already, and refused for another head', async () => {
  await using world = await startGitHub()
  const { api, call, github, provider } = world
  const found = github.addPullRequest('acme/app')
  // Keeps a merge pending for one poll, so that following it takes more than one answer.
  github.pendingMergePolls = 1
  expect(await api.mergeStackedPullRequest(call, inApp(1), 'a'.repeat(40))).toBe(false)

  // Begins a merge outside the client, so the calls below meet one that is already running.
  await provider.mergePullRequestAsync({
    pullRequest: { number: 1, repository: { name: 'app', owner: { login: 'acme' } } },
  })
  // The running merge is for the real head, so a call for another commit gets the conflict itself
  // and doesn't follow it. The next call names the right head and follows the same merge to its
  // end.
  await expect(api.mergeStackedPullRequest(call, inApp(1), 'a'.repeat(40))).rejects.toThrow('409')
  expect(await api.mergeStackedPullRequest(call, inApp(1), found.headSha, 'squash')).toBe(true)
  expect(found.state).toBe('MERGED')
})
