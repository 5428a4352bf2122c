/*
 * Runs the provider's write methods against a test GitHub and then checks its records, along with
 * some of the answers. `startWithPullRequest` adds a reviewed pull request and reads it once
 * through the provider; the writes get that snapshot, while `found` is the live record that they
 * change. Steps within a test build on each other, so their order matters. The table at the end
 * covers arguments that are refused.
 */
import { expect, test } from 'vitest'
import { labelId, milestoneId } from '#test/kit/hosts/github/github-graph.ts'
import { startGitHub } from '../testing/test-github.ts'
import type { GitHubProviderApi } from './github-provider-api.ts'

const repo = { namespace: 'acme', name: 'app' }
const labels = [{ graphQLId: labelId('bug') }]
const milestone = { graphQLId: milestoneId('v1') }

/**
 * Grace's review must exist before the read, so that the snapshot includes it: only somebody who
 * has reviewed can be asked again.
 */
async function startWithPullRequest() {
  const world = await startGitHub()
  const found = world.github.addPullRequest('acme/app')
  world.github.addReview(found, { author: 'grace', state: 'APPROVED' })
  const { data: pullRequest } = await world.provider.getPullRequestForRepo({ repo, number: 1 })
  if (!pullRequest) throw new Error('The pull request was not read')
  const person = (login: string) => ({ graphQLId: world.github.addUser(login).id })
  // `await using` looks for the disposer on this new object. The spread copies own properties
  // only, so a disposer on a prototype would be lost and the declaration would throw.
  return { ...world, found, pullRequest, person }
}

test('a pull request’s people, labels, milestone and state are changed', async () => {
  await using world = await startWithPullRequest()
  const { found, person, provider, pullRequest } = world

  await provider.setPullRequestReviewers({ pullRequest, reviewers: [person('grace'), person('linus')] })
  // Grace was named too, but she has already reviewed, so only linus is requested.
  expect(found.reviewRequests).toEqual(['linus'])
  await provider.reRequestPullRequestReviews({ pullRequest, reviewers: [person('grace')] })
  await provider.setPullRequestAssignees({ pullRequest, assignees: [person('ada')] })
  await provider.setPullRequestLabels({ pullRequest, labels })
  await provider.setPullRequestMilestone({ pullRequest, milestone })
  await provider.setPullRequestDescription({ pullRequest, description: 'Why' })
  await provider.convertPullRequestToDraft(found.id)
  expect(found).toMatchObject({
    reviewRequests: ['linus', 'grace'],
    assignees: ['ada'],
    labels: ['bug'],
    milestone: 'v1',
    body: 'Why',
    isDraft: true,
  })

  // A draft can't be merged, so this fails until the pull request is marked ready. Of GitHub's
  // errors, only entry 0 is compared.
  await expect(provider.mergePullRequest({ pullRequest })).rejects.toMatchObject({
    message: 'Could not merge pull request',
    errors: { 0: { type: 'UNPROCESSABLE' } },
  })
  await provider.markPullRequestReadyForReview(found.id)
  // Leaving out the milestone clears it, hence the null below.
  await provider.setPullRequestMilestone({ pullRequest })
  await provider.mergePullRequest({ pullRequest, mergeStrategy: 'MERGE_COMMIT' })
  expect(found).toMatchObject({ milestone: null, state: 'MERGED', mergedWith: 'MERGE' })
})

test('reviews, comments and threads are written and edited', async () => {
  await using world = await startWithPullRequest()
  const { found, provider, pullRequest } = world

  await provider.approvePullRequest({ pullRequest })
  await provider.requestPullRequestChanges({ pullRequest, comment: 'No' })
  // Matching an array also compares its length, so the four reviews expected below show that this
  // event adds none.
  await provider.reviewPullRequest({ pullRequest, event: 'DISMISS' })
  await provider.editComment({
    commentId: await provider.addCommentToPullRequest({ pullRequest, comment: 'Helo' }),
    body: 'Hello',
  })
  // This id serves both to edit the first comment and to reply in its thread. A reply gives back
  // the thread's id, not one of its own.
  const threadId = await provider.addInlineCommentToPullRequest({ pullRequest, comment: 'Wy', path: 'a.ts', line: 3 })
  await provider.editInlineComment({ commentId: threadId, body: 'Why' })
  expect(await provider.addInlineCommentToPullRequest({ pullRequest, comment: 'So', threadId })).toBe(threadId)
  await provider.closePullRequest({ pullRequest })

  expect(found).toMatchObject({ state: 'CLOSED', comments: [{ body: 'Hello' }] })
  expect(found.reviews.slice(1)).toMatchObject([
    { state: 'APPROVED' },
    { state: 'CHANGES_REQUESTED', body: 'No' },
    { comments: [{ body: 'Why', path: 'a.ts', line: 3 }] },
    { comments: [{ body: 'So', replyTo: threadId }] },
  ])
})

test('an issue is changed, and a commit is made on the head that was seen', async () => {
  await using world = await startWithPullRequest()
  const { github, person, provider } = world
  const found = github.addIssue('acme/app')
  const issue = { graphQLId: found.id }

  await provider.closeIssueWithReason({ issue, reason: 'NOT_PLANNED' })
  expect(found.stateReason).toBe('NOT_PLANNED')
  await provider.reOpenIssue({ issue })
  await provider.setIssueLabels({ issue, labels })
  await provider.setIssueMilestone({ issue, milestone })
  await provider.setIssueAssignees({ issue, assignees: [person('grace')] })
  await provider.closeIssue({ issue })
  expect(found).toMatchObject({ state: 'CLOSED', labels: ['bug'], milestone: 'v1', assignees: ['grace'] })

  const target = { name: 'main', oid: github.addCommit('acme/app').oid }
  // `é` isn't ASCII, so contents that were encoded wrongly on the way would not compare equal.
  const commit = { repo, target, summary: 'Add', files: [{ path: 'a.txt', contents: 'é' }, { path: 'old.txt' }] }
  const { data } = await provider.createCommit(commit)
  expect(found.repository.commits.at(-1)).toMatchObject({ oid: data.commit.oid, files: { 'a.txt': 'é' } })
  // The first call moved the head, so the same input now names an outdated oid.
  await expect(provider.createCommit(commit)).rejects.toThrow('Could not create commit')
})

test('stacks are made and undone, and a merge that runs already is no failure', async () => {
  await using world = await startWithPullRequest()
  const { found, github, provider, pullRequest } = world
  github.addPullRequest('acme/app')
  github.pendingMergePolls = 1

  const stackNumber = (await provider.createPullRequestStack({ repo, pullRequestNumbers: [1] })).data.number
  expect(
    (await provider.addPullRequestsToStack({ repo, stackNumber, pullRequestNumbers: [2] })).data.pullRequests,
  ).toHaveLength(2)
  expect(await provider.unstackPullRequestStack({ repo, stackNumber })).toEqual({ data: null })

  // The second round asks for a merge that is already pending, and must get the same answer and
  // uuid.
  for (const _ of [1, 2])
    expect((await provider.mergePullRequestAsync({ pullRequest })).data).toMatchObject({
      status: 'pending',
      uuid: found.id,
    })
  expect((await provider.getPullRequestAsyncMergeResult({ pullRequest, uuid: found.id })).data).toMatchObject({
    status: 'merged',
    mergeCommitOid: found.headSha,
  })
})

/**
 * Without reviews nobody can be asked again, and without a head a merge has no oid to name.
 */
const pullRequest = { graphQLId: 'PR_1', reviews: [], headRef: null }

test.each<[string, (provider: GitHubProviderApi) => Promise<unknown>]>([
  ['GitHub requires "graphQLId" for this function.', (api) => api.closePullRequest({ pullRequest: {} })],
  ['GitHub requires "headRef.oid" for this function.', (api) => api.mergePullRequest({ pullRequest })],
  [
    'GitHub requires a comment when requesting changes.',
    (api) => api.reviewPullRequest({ pullRequest, event: 'REQUEST_CHANGES' }),
  ],
  [
    'Can only re-request review from existing reviewer.',
    (api) => api.reRequestPullRequestReviews({ pullRequest, reviewers: labels }),
  ],
  [
    'a positive line number',
    (api) => api.addInlineCommentToPullRequest({ pullRequest, comment: 'x', path: 'a', line: 0 }),
  ],
  ['distinct pull request numbers', (api) => api.createPullRequestStack({ repo, pullRequestNumbers: [1, 1] })],
])('refused before any request: %s', async (message, write) => {
  await using world = await startGitHub()
  await expect(write(world.provider)).rejects.toThrow(message)
  // Starting the world records no request either, so the empty list shows that the arguments were
  // checked first.
  expect(world.hosts.requests).toEqual([])
})
