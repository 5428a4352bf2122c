/*
 * Exercises the GitLab provider end to end against a simulated GitLab, plus the pure function that
 * prints a changed file as diff text. The provider tests each start a world of their own, seed
 * projects, merge requests and issues in it, call the provider, and then check either the records
 * it answers or the seeded objects it changed. Because the world is bound with "await using", it
 * is disposed when the test ends, also on failure. Switches on the simulation, such as pageLimit,
 * lackedFields and repeatsCursors, are set in the middle of a test and affect only the calls after
 * them.
 */
import { expect, test } from 'vitest'
import { toUnifiedDiff } from '#backend/providers/uncalled/unified-diff.ts'
import { startGitLab } from '../testing/test-gitlab.ts'
import type { GitLabProviderApi } from './gitlab-provider-api.ts'

/**
 * The path, repo and item constants name the same project in three shapes, so they have to be
 * changed together. In item the whole namespace "acme/web" stands in owner.login, because the
 * writes join login and name with a slash to get "acme/web/app".
 */
const path = 'acme/web/app'
const repo = { namespace: 'acme/web', name: 'app' }
const item = { number: 1, graphQLId: 'gid', repository: { name: 'app', owner: { login: 'acme/web' } } }
const labels = [{ graphQLId: 'gid://gitlab/ProjectLabel/bug' }]

test('every read maps its answer', async () => {
  await using world = await startGitLab()
  const { gitlab, provider } = world
  const commits = [{ sha: 'a1', authorName: 'Ada', authorEmail: 'ada@example.com' }]
  // Blank lines in the file split it into the chunks that the blame below expects. The pieces have
  // 2, 1 and 4 lines, which gives the ranges 1 to 2, 3 to 3 and 4 to 7; the blank lines themselves
  // are not counted.
  gitlab.addProject(path, {
    members: ['ada'],
    labels: ['bug'],
    commits,
    files: { 'src/a.ts': '1\n2\n\n3\n\n4\n5\n6\n7' },
    forkedFrom: 'origin/app',
  })
  gitlab.addUser('grace', { publicEmail: 'grace@example.com' })
  const found = gitlab.addMergeRequest(path, {
    reviews: { grace: 'APPROVED' },
    jobs: [{ name: 'lint', status: 'FAILED', allowFailure: true }],
  })
  // Only the first note is an ordinary comment. The system note and the note with a position must
  // be left out of the comments read below.
  for (const note of [{ body: 'Hello' }, { system: true }, { position: {} }]) gitlab.addNote(found, note)
  gitlab.addIssue(path, { assignees: ['ada'], milestone: 'v1' })
  // toMatchObject ignores properties that are not named, but it compares the length of arrays, so
  // the list expectations below also prove that nothing extra was returned.
  const expectData = async (read: Promise<{ data: unknown }>, data: unknown) =>
    expect(await read).toMatchObject({ data })

  await expectData(provider.getCurrentUser({}), { username: 'ada' })
  await expectData(provider.getUserForCommit({ repo, oid: 'a1' }), { name: 'Ada', avatarUrl: null })
  await expectData(provider.getAccountForEmail({ email: 'grace@example.com' }), { username: 'grace' })
  await expectData(provider.getAccountForUsername({ username: 'grace' }), { email: 'grace@example.com' })
  await expectData(provider.getAccountsForRepo({ repo }), [{ username: 'ada' }])
  await expectData(provider.getGroupsForCurrentUser({}), [{ fullPath: 'acme' }])
  await expectData(provider.getRepo(repo), { ...repo, parent: { namespace: 'origin' } })
  await expectData(provider.getReposForCurrentUser({}), [repo])
  await expectData(provider.getReposForOrg({ org: 'acme' }), [repo])
  await expectData(provider.getRefs({ kind: 'branches', repo }), [{ name: 'main', commit: { oid: 'a1' } }])
  await expectData(provider.getMergeBase({ repo, base: 'main', head: 'fix' }), 'a1')
  await expectData(provider.getBlame({ repo, path: 'src/a.ts', ref: 'main' }), {
    ranges: [
      [1, 2],
      [3, 3],
      [4, 7],
    ].map(([startingLine, endingLine]) => ({ startingLine, endingLine })),
  })
  await expectData(provider.getLabelsForRepo({ repo }), [{ name: 'bug' }])
  await expectData(provider.getMilestonesForRepo({ repo }), [
    { title: 'v1', url: `${gitlab.url}/${path}/-/milestones/1` },
  ])
  // The only job failed but was allowed to fail, so its state has to be WARNING and not a failure.
  await expectData(provider.getPullRequestForRepo({ repo, number: 1 }), {
    reviewDecision: 'APPROVED',
    headCommit: { buildStatuses: [{ state: 'WARNING' }] },
  })
  // A merge request that does not exist is answered with null, whereas a missing issue rejects, as
  // checked further down.
  await expectData(provider.getPullRequestForRepo({ repo, number: 9 }), null)
  await expectData(provider.getPullRequestsForUser({ username: 'grace', association: 'reviewRequested', repo }), [
    { number: 1 },
  ])
  await expectData(provider.getCommentsForPullRequest({ repo, pullRequestNumber: 1 }), [{ body: 'Hello' }])
  await expectData(provider.getIssue({ ...repo, number: '1' }), { closedDate: null, milestone: { title: 'v1' } })
  await expectData(provider.getIssuesForCurrentUser({}), [{ number: '1', repository: item.repository }])
  // This namespace would close a string literal and add a second selection if it were pasted into
  // the query text. The read must treat it as a plain path, report it under errors with its input,
  // and still return the other repository.
  const odd = { namespace: 'a") { id } x: project(fullPath: "', name: 'b' }
  expect(await provider.getReposBase([odd, repo])).toMatchObject({ data: [repo], errors: [{ input: odd }] })
  await expect(provider.getIssue({ ...repo, number: '9' })).rejects.toThrow('Issue 9 not found')

  // From here on the schema has no isForked field. The read must still answer, leaving isFork
  // undefined instead of claiming false.
  gitlab.lackedFields.add('isForked')
  await expectData(provider.getRepo(repo), { ...repo, isFork: undefined })
})

test('the approval after a push is told from the one before it', async () => {
  await using world = await startGitLab()
  const { gitlab, provider } = world
  const found = gitlab.addMergeRequest(path, { reviews: { grace: 'APPROVED' } })
  const readReview = async () => (await provider.getPullRequestForRepo({ repo, number: 1 })).data?.reviews?.[0]
  // The time of an approval is taken from a system note like this one, so each call stands for one
  // act of approving.
  const approve = (createdAt: string) =>
    gitlab.addNote(found, { author: 'grace', system: true, body: 'approved this merge request', createdAt })
  approve('2030-01-01T00:00:00Z')
  // A comment written by the reviewer that merely begins with "approved" must not count. If it
  // did, the first submittedAt would not be the time of the system note.
  gitlab.addNote(found, { author: 'grace', body: 'approved of by everybody' })
  const first = await readReview()
  gitlab.push(found)
  approve('2030-01-02T00:00:00Z')
  const second = await readReview()
  expect([first, second]).toMatchObject([
    { state: 'APPROVED', submittedAt: '2030-01-01T00:00:00Z' },
    { state: 'APPROVED', submittedAt: '2030-01-02T00:00:00Z' },
  ])
  // The state is APPROVED both times, so the id has to differ for a caller to notice that the
  // second approval is a new one.
  expect(first?.reviewId).not.toBe(second?.reviewId)
})

test('a read of several projects has every page, and names the project that is missing', async () => {
  await using world = await startGitLab()
  const { gitlab, provider } = world
  // With two rows to a page, the five items of the project "app" need three pages, so a read that
  // stops early would lose rows.
  gitlab.pageLimit = 2
  // The path occurs five times and the other names once. Items are therefore created in the order
  // app#1, old#1, docs#1, app#2 and so on up to app#5.
  for (const name of [path, 'acme/old', 'acme/docs', path, path, path, path]) {
    gitlab.addMergeRequest(name, { draft: name === 'acme/docs' })
    gitlab.addIssue(name)
  }
  // Naming the projects again yields their ids and marks "acme/old" as archived, after its items
  // were added.
  const ids = [path, 'acme/old', 'acme/docs'].map(
    (name) => gitlab.addProject(name, { archived: name === 'acme/old' }).id,
  )
  // No project "acme/gone" was ever added, so it has to appear as a failure without spoiling the
  // rows of the others.
  const repos = [repo, ...['old', 'docs', 'gone'].map((name) => ({ namespace: 'acme', name }))]

  // The merge request of "docs" is a draft and "old" is archived, which leaves the five of "app",
  // newest first.
  const { data, metadata } = await provider.getPullRequestsForRepos({ repos, isDraft: false, authorLogin: 'ada' })
  expect(data.map(({ number }) => number)).toEqual([5, 4, 3, 2, 1])
  expect(metadata).toMatchObject({
    completeness: 'partial',
    failures: [{ kind: 'not-found', scope: { repositoryId: 'acme/gone' } }],
  })
  // Here the projects are given by id, which takes an extra lookup of each path. The expected
  // order interleaves "docs" with "app", so rows are sorted across projects and not merely joined
  // project by project.
  const issues = await provider.getIssuesForRepos({ repoIds: ids, sort: 'created:asc' })
  expect(issues.data.map(({ repository, number }) => `${repository?.name}#${number}`)).toEqual([
    'app#1',
    'docs#1',
    'app#2',
    'app#3',
    'app#4',
    'app#5',
  ])

  // Now the cursor no longer advances. The GraphQL read keeps the two pages of two rows it got and
  // calls itself partial, while the paged REST read below throws instead of looping.
  gitlab.repeatsCursors = true
  expect(await provider.getIssuesForRepos({ repos: [repo] })).toMatchObject({
    data: { length: 4 },
    metadata: { completeness: 'partial' },
  })
  await expect(provider.fetchAllPagedGitLabREST({ address: '/issues' })).rejects.toThrow(
    'did not advance beyond page 2.',
  )
  await expect(provider.getIssuesForRepoBase({ repo, sort: 'comments:asc' })).rejects.toMatchObject({
    name: 'ProviderUnsupportedSortError',
  })
})

test('an answer with errors is never taken for a missing item', async () => {
  await using world = await startGitLab()
  const { hosts, provider } = world
  // The answer holds a null project and an error together. Looking at the project alone would
  // report it as missing, although GitLab merely failed to answer.
  hosts.intercept('graphql', { json: { data: { project: null }, errors: [{ message: 'Timeout on validation' }] } })

  // All three reads start at once. Each gets its catch immediately, so that none is an unhandled
  // rejection while the loop still awaits an earlier one; a read that wrongly succeeds gives no
  // string and fails the assertion.
  for (const read of [
    provider.getRepo(repo),
    provider.getIssue({ ...repo, number: '1' }),
    provider.getPullRequestForRepo({ repo, number: 1 }),
  ].map((each) => each.catch(String))) {
    expect(await read).toContain('Timeout on validation')
  }
})

test('a tree follows only the next page, and only within the installation’s REST API', async () => {
  await using world = await startGitLab()
  const { gitlab, hosts, provider } = world
  gitlab.pageLimit = 2
  gitlab.addProject(path, { files: { a: '', b: '', c: '' } })
  const read = (cursor?: string | null) =>
    provider.getTreeForRepo({ repo, branch: 'main', cursor: cursor ?? undefined })

  // The first page holds a and b. Its end cursor leads to the second page, which holds only c and
  // is the last.
  expect(await read((await read()).pageInfo.endCursor)).toMatchObject({
    data: [{ path: 'c' }],
    pageInfo: { hasNextPage: false },
  })
  // These are, in turn, another host, a path whose dot segments climb out of the API, and a path
  // that only shares the prefix "/api/v4" without a slash after it.
  for (const cursor of [
    'https://evil.example/lab/api/v4/x',
    `${gitlab.url}/api/v4/../../x`,
    `${gitlab.url}/api/v4.evil/x`,
  ]) {
    await expect(read(cursor)).rejects.toThrow('outside of its REST API')
  }
  // Both requests come from the two pages read above, so the rejected cursors were refused before
  // anything was sent.
  expect(hosts.requests).toHaveLength(2)
})

/**
 * Pairs each write with the start of its failure message. The list runs twice in the next test,
 * first refused and then accepted, so an entry added here is covered both ways.
 */
const changes: [string, (api: GitLabProviderApi) => Promise<void>][] = [
  [
    'Could not set milestone of pull request',
    (api) => api.setPullRequestMilestone({ pullRequest: item, milestone: { graphQLId: 'gid://gitlab/Milestone/v1' } }),
  ],
  ['Could not set pull request as draft', (api) => api.setPullRequestAsDraft({ pullRequest: item, isDraft: true })],
  [
    'Could not set pull request reviewers',
    (api) => api.setPullRequestReviewers({ pullRequest: item, reviewers: [{ username: 'grace' }] }),
  ],
  [
    'Could not set pull request assignees',
    (api) => api.setPullRequestAssignees({ pullRequest: item, assignees: [{ username: 'ada' }] }),
  ],
  ['Could not set pull request labels', (api) => api.setPullRequestLabels({ pullRequest: item, labels })],
  ['Could not close pull request', (api) => api.closePullRequest({ pullRequest: item })],
  ['Could not set issue status', (api) => api.setIssueState({ issue: item, state: 'CLOSED' })],
  ['Could not set issue labels', (api) => api.setIssueLabels({ issue: item, labels })],
  ['Could not set milestone of issue', (api) => api.setIssueMilestone({ issue: item, milestone: { id: 'v1' } })],
  ['Could not set issue assignees', (api) => api.setIssueAssignees({ issue: item, assignees: [{ username: 'ada' }] })],
]

test('every change fails when GitLab answers the item beside its reasons, and is made otherwise', async () => {
  await using world = await startGitLab()
  const { gitlab, provider } = world
  const [found, issue] = [gitlab.addMergeRequest(path), gitlab.addIssue(path)]

  // While the project is archived the simulation refuses changes. Clearing the flag afterwards
  // lets the same calls through.
  found.project.archived = true
  for (const [message, change] of changes) await expect(change(provider)).rejects.toThrow(message)
  found.project.archived = false
  for (const [, change] of changes) await change(provider)

  // The writes send ids for the label and the milestone, and these come back as "bug" and "v1".
  // The merge request and the issue share this outcome; the draft flag and the reviewer apply to
  // the merge request alone.
  const changed = { state: 'closed', labels: ['bug'], milestone: 'v1', assignees: ['ada'] }
  expect(found).toMatchObject({ ...changed, draft: true, reviews: { grace: 'UNREVIEWED' } })
  expect(issue).toMatchObject(changed)
})

test('only the head that was shown is merged', async () => {
  await using world = await startGitLab()
  const { gitlab, provider } = world
  const found = gitlab.addMergeRequest(path)
  const merge = (oid: string | null) =>
    provider.mergePullRequest({ pullRequest: { ...item, headRef: { oid } }, mergeStrategy: 'REBASE' })
  // Taken before the push, so it is the outdated head that a user would still have on screen.
  const shown = found.headSha
  gitlab.push(found)

  await expect(merge(null)).rejects.toThrow('GitLab requires "headRef.oid" for this function.')
  await expect(merge(shown)).rejects.toThrow('Could not merge pull request')
  await merge(found.headSha)
  // REBASE does not ask for squashing; only the strategy SQUASH does.
  expect(found).toMatchObject({ state: 'merged', wasSquashed: false })
})

test.each([
  { knowsMutation: true, review: 'REQUESTED_CHANGES' },
  { knowsMutation: false, review: 'UNREVIEWED' },
])(
  'a request for changes ends the approval (the mutation is known: $knowsMutation)',
  async ({ knowsMutation, review }) => {
    await using world = await startGitLab()
    const { gitlab, provider } = world
    const found = gitlab.addMergeRequest(path)
    // Without the mutation, the request for changes can only withdraw the approval, which leaves
    // the reviewer at UNREVIEWED.
    if (!knowsMutation) gitlab.lackedFields.add('mergeRequestRequestChanges')

    // The blank comment must not become a note. The single note expected at the end is the "No" of
    // the next call, edited to "Not yet".
    await provider.approvePullRequest({ pullRequest: item, comment: ' ' })
    await provider.requestPullRequestChanges({ pullRequest: item, comment: 'No' })
    await provider.editNote({ repo, pullRequestNumber: 1, commentId: String(found.notes[0]?.id), body: 'Not yet' })
    // This call only has to succeed, as nothing below looks at the thread. The slash in the id
    // would split it in two if it were put into a path as it is.
    await provider.setReviewThreadResolved({ repo, pullRequestNumber: 1, threadId: 'a/b', resolved: true })

    expect(found).toMatchObject({ reviews: { ada: review }, notes: [{ body: 'Not yet' }] })
  },
)

// The cases cover absent fields: without old_path the new path is used on both sides, without a
// diff the "---" and "+++" lines are left out, and without modes no mode line appears. A diff
// lacking its final newline gets one, and one that has it gets no second.
test.each([
  { entry: { new_path: 'a', new_file: true, b_mode: '100644' }, text: 'diff --git a/a b/a\nnew file mode 100644\n' },
  {
    entry: {
      old_path: 'a',
      new_path: 'b',
      renamed_file: true,
      a_mode: '100644',
      b_mode: '100755',
      diff: '@@ -1 +1 @@',
    },
    text: 'diff --git a/a b/b\nold mode 100644\nnew mode 100755\nrename from a\nrename to b\n--- a/a\n+++ b/b\n@@ -1 +1 @@\n',
  },
  {
    entry: { old_path: 'a', deleted_file: true, diff: '-x\n' },
    text: 'diff --git a/a b/a\n--- a/a\n+++ /dev/null\n-x\n',
  },
])('a changed file reads as git prints it: $entry', ({ entry, text }) => expect(toUnifiedDiff(entry)).toBe(text))
