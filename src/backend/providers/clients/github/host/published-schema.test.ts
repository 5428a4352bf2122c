/**
 * Sends every possible request of the clients to a stand-in, which checks them against the schema that GitHub
 * publishes.
 */
import { expect, test } from 'vitest'
import { labelId, milestoneId } from '#test/kit/hosts/github/github-graph.ts'
import type { GitHubApi } from '../app/github-api.ts'
import type { GitHubProviderApi } from '../provider/github-provider-api.ts'
import { enterprise, inApp, startGitHub } from '../testing/test-github.ts'

/**
 * Parameters of type `never[]` let a method of any signature be cast to this, so that `callAll`
 * can call them all alike.
 */
type Call = (...args: never[]) => unknown
/**
 * The arguments of each method without its first. The methods of `GitHubApi` take a call context
 * there, which the tests put back: `getIssue: [inApp(2)]` becomes `api.getIssue(call, inApp(2))`.
 */
type ArgumentsOf<Api> = {
  [Name in keyof Api]: Api[Name] extends (first: never, ...rest: infer Rest) => unknown ? Rest : never
}
/**
 * The first parameter alone, since the methods of the provider are given one input object or id.
 */
type InputsOf<Api> = {
  [Name in keyof Api]: Api[Name] extends (first: infer Input, ...rest: never[]) => unknown ? Input : never
}

/**
 * Builds the data that the tables of arguments below rely on. They address the pull request as
 * number 1 and the issue as number 2, so the pull request has to be added before the issue, and
 * nothing numbered may come before either.
 */
async function start(origin?: string) {
  const world = await startGitHub({ origin })
  const { github } = world
  github.addOrganization('acme', ['ada'])
  github.addUser('ada', { email: 'ada@example.com' })
  // Two commits that change the same file. The first gets the tag `v1` and the second is answered
  // as `head`, which gives the range `v1..main` something to compare.
  const commits = ['one', 'two'].map((text) => github.addCommit('acme/app', { files: { 'a.txt': text } }))
  github.addRepository('acme/app', { tags: { v1: commits[0]!.oid }, labels: ['bug'], milestones: ['v1'] })
  const found = github.addPullRequest('acme/app', { author: 'grace', reviewRequests: ['ada'], milestone: 'v1' })
  const issue = github.addIssue('acme/app', { author: 'ada', assignees: ['ada'], labels: ['bug'] })
  // The review's comment and the plain comment below it supply the ids that `writesOfProvider`
  // edits and replies to.
  github.addReview(found, { author: 'linus', comments: [{ body: 'Why?' }] })
  github.addComment(found, { body: 'Hello' })
  // The order matters: `readsOfApp` takes the first check as the job and the second as the check
  // run.
  for (const kind of ['job', 'run', 'status'] as const) github.addCheck(found, { kind, log: 'One line' })
  // Only the world without an origin, which is GitHub itself, gets a merge queue.
  github.addRepository('acme/app', { hasMergeQueue: !origin })
  return { ...world, found, issue, head: commits[1]! }
}
type World = Awaited<ReturnType<typeof start>>

/**
 * The same repository in the two spellings: `repo` for the methods of the app, `named` for those
 * of the provider.
 */
const repo = { owner: 'acme', repo: 'app' }
const named = { namespace: 'acme', name: 'app' }

/**
 * One entry for each method that reads. `satisfies` checks names and arguments but keeps the exact
 * keys, and `writesOfApp` needs those to work out which methods remain.
 */
function readsOfApp({ found, head }: World) {
  const date = new Date(head.date)
  // The first check yields its `databaseId` as text and the later ones their node id.
  // Destructuring then takes the first two, as a job is addressed by the former and a check run by
  // the latter.
  const [jobId, nodeId] = found.checks.map(({ databaseId, id }, i) => (i === 0 ? String(databaseId) : id))
  return {
    getCurrentAccount: [32],
    getTokenOwner: [],
    getAccountForCommit: ['acme', 'app', head.oid],
    getAccountForEmail: ['ada@example.com'],
    getAccountsForEmails: [['ada@example.com']],
    getUserSshSigningKeys: ['ada'],
    getDefaultBranchName: [repo],
    getDefaultBranch: [repo],
    getRepositoryMetadata: [repo],
    getRepositoryVisibility: [repo],
    getRepositoryAccess: [repo],
    getRepositoryStacks: [repo],
    getCommitRefs: [repo, 'main', { first: 1 }],
    getCommitDate: [repo, head.oid],
    resolveReferenceForPath: [repo, 'main', 'a.txt'],
    getCurrentUser: [repo],
    getBranches: [repo],
    getTags: [repo],
    getCommitCount: [repo, 'refs/heads/main'],
    getCommitShas: [repo, 'main'],
    getNextCommitRefs: [repo, 'main', 'a.txt', head.oid],
    getBranchesWithCommits: [repo, [head.oid], 'contains', date],
    getBranchWithCommit: [repo, 'main', [head.oid], 'contains', date],
    getTagsWithCommit: [repo, head.oid, date],
    resolveReference: [repo, 'main'],
    getComparison: [repo, 'v1..main'],
    getBlame: [repo, 'main', 'a.txt'],
    getCommit: [repo, 'main'],
    getCommitsCoreSingle: [repo, 'main'],
    getCommitsCoreRange: [repo, 'v1..main'],
    searchCommits: ['Change'],
    searchCommitShas: ['Change'],
    getIssueOrPullRequest: [inApp(2)],
    getIssue: [inApp(2)],
    getIssuesBatch: [[inApp(2)], { includeBody: true }],
    getIssuesEtagFieldsBatch: [[inApp(2)], ['reactions']],
    getPullRequest: [inApp(1)],
    getPullRequestForBranch: [{ ...repo, branch: 'topic-1' }, ['OPEN']],
    getPullRequestForCommit: ['acme', 'app', found.headSha],
    getPullRequestsForCommits: [repo, [found.headSha], { mergeQueue: true }],
    getPullRequestsBatch: [[inApp(1)], { mergeQueue: true, checkRuns: true, checkRunsRequired: true }],
    getPullRequestsEtagFieldsBatch: [
      [inApp(1)],
      { etagIncludes: ['mergeable', 'reviewDecision', 'checks'], mergeQueue: true, checkRuns: true },
    ],
    getPullRequestNumbersForBranch: [{ ...repo, branch: 'topic-1' }, 5],
    searchMyIssues: [{}],
    searchIssuesPage: [{ org: 'acme' }],
    searchPullRequestsPage: [{ org: 'acme', mergeQueue: true }],
    countIssues: [[{ org: 'acme' }]],
    countPullRequests: [[{ org: 'acme' }]],
    getMergeQueueEntriesForBranches: ['acme', 'app', ['main']],
    getCheckRunLogs: [
      [
        { ...repo, ref: { kind: 'actions-job', jobId: jobId! } },
        { ...repo, ref: { kind: 'check-run', nodeId: nodeId! } },
      ],
      5,
    ],
    getPullRequestActivity: [[inApp(1)], 5],
  } satisfies Partial<ArgumentsOf<GitHubApi>>
}

/**
 * The methods that `readsOfApp` does not list. `Omit` without `Partial` makes each of them
 * required, so a method added to `GitHubApi` fails to compile until one of the two tables names
 * it.
 */
function writesOfApp({ found, issue, github }: World) {
  // A second pull request for `mergeStackedPullRequest`, so that `found` is still open when
  // `mergePullRequest` comes, as the last entry.
  const layer = github.addPullRequest('acme/app')
  // A connection whose session stays current, with nothing to do when access is refused.
  const connection = { isSessionCurrent: async () => true, onUnauthorized() {} }
  // The number and the node id must mean the same pull request, so this holds only while `found`
  // is number 1.
  const identity = { ...inApp(1), expectedNodeId: found.id }
  return {
    getPullRequestCreateCapability: [repo, connection],
    resolvePullRequestWriteTarget: [identity, connection],
    getIssueWriteViewer: [() => {}],
    mutateIssue: [{ ...inApp(2), expectedNodeId: issue.id, action: 'edit', title: 'New' }, connection],
    enqueuePullRequest: [found.id, found.headSha],
    dequeuePullRequest: [found.id],
    writePullRequest: [{ ...identity, action: 'edit', title: 'New' }, connection],
    mergeStackedPullRequest: [inApp(layer.number), layer.headSha, 'merge'],
    mergePullRequest: [found.id, found.headSha, 'merge'],
  } satisfies Omit<ArgumentsOf<GitHubApi>, keyof ReturnType<typeof readsOfApp>>
}

/**
 * The counterpart of `readsOfApp` for the provider. Each value is the input itself, not a list of
 * arguments.
 */
function readsOfProvider({ found, head }: World) {
  return {
    getCurrentUser: { fields: ['name'] },
    getAccountsForRepo: { repo: named },
    getUserForCommit: { repo: named, oid: head.oid },
    getAccountForEmail: { email: 'ada@example.com' },
    getAccountForUsername: { username: 'ada' },
    getOrgsForCurrentUser: {},
    getOrgMembers: { org: 'acme' },
    getRepo: named,
    getRepos: [named],
    getReposForCurrentUser: { affiliations: ['owner'] },
    getReposForOrg: { orgName: 'acme' },
    getReposForUsernames: { usernames: ['acme'] },
    getRefs: { repo: named, refPrefix: 'refs/heads/' },
    getFileContents: { repo: named, path: 'a.txt' },
    getMilestonesForRepo: { repo: named },
    getLabelsForRepo: { repo: named },
    getPullRequestForRepo: { repo: named, number: 1 },
    getPullRequestByGraphQLId: { graphQLId: found.id },
    getPullRequestDescription: { repo: named, number: 1 },
    getPullRequestStacksForRepo: { repo: named, pullRequestNumber: 1 },
    getCommentsForPullRequest: { repo: named, pullRequestNumber: 1 },
    searchPullRequests: { query: 'author:grace', isDraft: false },
    searchIssues: { query: 'author:ada' },
    getPullRequestsAssociatedWithUser: { username: 'grace' },
    getPullRequestsForRepos: { repos: [named] },
    getIssuesForRepos: { repos: [named] },
    getIssuesAssociatedWithUser: { username: 'ada' },
    getEnterpriseVersion: {},
  } satisfies Partial<InputsOf<GitHubProviderApi>>
}

/**
 * Covers the remaining methods of the provider, with the same compile-time check as `writesOfApp`.
 * The entries run in the order written here, on shared data: a pull request becomes a draft before
 * it is marked ready, and `found` is closed only after the other writes to it.
 */
function writesOfProvider({ found, issue: { id }, github, head }: World) {
  const person = { graphQLId: github.addUser('ada').id }
  // Merged by the last entry, because `found` has been closed by then.
  const other = github.addPullRequest('acme/app')
  const pullRequest = {
    graphQLId: found.id,
    number: 1,
    repository: { name: 'app', owner: { login: 'acme' } },
    headRef: { oid: found.headSha },
    reviews: [{ reviewer: person, state: 'APPROVED' as const }],
  }
  const issue = { graphQLId: id }
  const labels = [{ graphQLId: labelId('bug') }]
  const milestone = { graphQLId: milestoneId('v1') }
  const commentId = found.comments[0]?.id ?? ''
  const [review] = found.reviews
  // The id of the review's first comment serves twice below: as the thread that is replied to, and
  // as the inline comment that is edited.
  const threadId = review?.comments[0]?.id ?? ''
  const inline = { path: 'a.txt', body: 'Why?', line: 1, side: 'RIGHT' }
  return {
    setPullRequestMilestone: { pullRequest, milestone },
    setPullRequestReviewers: { pullRequest, reviewers: [person] },
    reRequestPullRequestReviews: { pullRequest, reviewers: [person] },
    setPullRequestAssignees: { pullRequest, assignees: [person] },
    setPullRequestLabels: { pullRequest, labels },
    setPullRequestDescription: { pullRequest, description: 'Why' },
    closeIssueWithReason: { issue, reason: 'COMPLETED' },
    reOpenIssue: { issue },
    setIssueLabels: { issue, labels },
    setIssueMilestone: { issue, milestone },
    setIssueAssignees: { issue, assignees: [person] },
    closeIssue: { issue },
    approvePullRequest: { pullRequest },
    requestPullRequestChanges: { pullRequest, comment: 'No' },
    commentOnPullRequest: { pullRequest, comment: 'Well' },
    reviewPullRequest: { pullRequest, event: 'APPROVE' },
    addCommentToPullRequest: { pullRequest, comment: 'Hello' },
    addInlineCommentToPullRequest: { pullRequest, comment: 'Why?', path: 'a.txt', line: 1 },
    createReviewThread: { pullRequestId: found.id, ...inline },
    addReplyToReviewThread: { threadId, body: 'So' },
    editComment: { commentId, body: 'Hello' },
    editInlineComment: { commentId: threadId, body: 'Why' },
    createPullRequestStack: { repo: named, pullRequestNumbers: [1] },
    addPullRequestsToStack: { repo: named, stackNumber: 4, pullRequestNumbers: [1] },
    unstackPullRequestStack: { repo: named, stackNumber: 4 },
    createCommit: { repo: named, target: { name: 'main', oid: head.oid }, summary: 'Add', files: [] },
    convertPullRequestToDraft: found.id,
    markPullRequestReadyForReview: found.id,
    mergePullRequestAsync: { pullRequest },
    getPullRequestAsyncMergeResult: { pullRequest, uuid: found.id },
    closePullRequest: { pullRequest },
    mergePullRequest: { pullRequest: { graphQLId: other.id, headRef: { oid: other.headSha } } },
  } satisfies Omit<InputsOf<GitHubProviderApi>, keyof ReturnType<typeof readsOfProvider>>
}

/** Calls every method, and answers the failures by the method's name. */
async function callAll(api: object, calls: object, toArguments: (given: never) => unknown[]) {
  const failures: Record<string, unknown> = {}
  // One call at a time, in the order of the keys, since a write changes what later calls meet. A
  // failure is noted and the loop goes on, so a single run reports every method that fails.
  for (const [name, given] of Object.entries(calls)) {
    try {
      // The method is taken off its object and called without `this`, so the methods under test
      // must not depend on it. A name that the object lacks throws at the call and is reported
      // like any other failure.
      const call = api[name as keyof typeof api] as Call
      const answer = await call(...(toArguments(given as never) as never[]))
      // A method may answer one result or a list with a result per item. Wrapping and flattening
      // by one level turns both into a list; an answer of undefined becomes `[undefined]`, hence
      // the optional chaining below.
      const items = [answer].flat() as { status?: string; reason?: unknown; ok?: boolean }[]
      // Not every failure is thrown. Some answers carry `ok: false`, others a status of
      // `rejected`, as from `Promise.allSettled`, or `failed`.
      const failed = items.find((item) => item?.ok === false || ['rejected', 'failed'].includes(item?.status ?? ''))
      // Only the first failed item is noted. A failure without a reason is still recorded, as the
      // text `undefined`.
      if (failed) failures[name] = String(failed.reason)
    } catch (err) {
      failures[name] = String(err)
    }
  }
  return failures
}

// Runs the same calls against both schemas, so a field that only the current one knows must be
// left out, or given up, on the older server.
test.each([
  { name: 'GitHub', origin: undefined, schema: 'current' },
  { name: 'an Enterprise Server of 2023', origin: enterprise, schema: 'older' },
] as const)('$name can answer every request', async ({ origin, schema }) => {
  // Two worlds, because the provider's writes close and merge pull requests that the app's methods
  // still need. `await using` disposes of both, also when an expectation fails.
  await using world = await start(origin)
  await using other = await start(origin)
  // Set after the data is built and before the first call of `callAll`, for both worlds alike.
  for (const { github } of [world, other]) Object.assign(github, { schema, pendingMergePolls: 1 })
  const { api, call, provider } = world
  // Puts back the first argument that `ArgumentsOf` removes.
  const withCall = (args: unknown[]) => [call, ...args]

  // The reads come before any write to this world. Comparing with an empty object makes a failed
  // run print the methods together with their reasons.
  expect(await callAll(api, readsOfApp(world), withCall)).toEqual({})
  expect(await callAll(provider, readsOfProvider(world), (input) => [input])).toEqual({})
  // Its mutation is younger than that server.
  const unknown = origin ? ['addReplyToReviewThread'] : []
  // Only the names are compared, so the wording of the server's refusal is left open. For GitHub
  // the list must be empty.
  expect(Object.keys(await callAll(other.provider, writesOfProvider(other), (input) => [input]))).toEqual(unknown)
  // Merge queues of Enterprise Servers are left alone.
  const refused = origin ? { enqueuePullRequest: 'unsupported', dequeuePullRequest: 'unsupported' } : {}
  // Here the reasons count too: the two queue methods must fail as `unsupported`, and every other
  // write must succeed. `writesOfApp` adds its second pull request only now, after the reads.
  expect(await callAll(api, writesOfApp(world), withCall)).toEqual(refused)
})

// Missing details must not fail a read as a whole. The switch is set after `start`, so the world
// itself is built with everything in place.
test('an item is shown although every detail of it is missing that may be', async () => {
  await using world = await start()
  const { api, call, github, provider } = world
  github.withholdsDetails = true
  expect(await callAll(api, readsOfApp(world), (args: unknown[]) => [call, ...args])).toEqual({})
  // In these the list, or the author, is all that was asked for.
  const missing = ['getUserForCommit', 'getMilestonesForRepo', 'getLabelsForRepo']
  // An array is compared in order, so these names must stand in the order of their entries in
  // `readsOfProvider`.
  expect(Object.keys(await callAll(provider, readsOfProvider(world), (input) => [input]))).toEqual(missing)
})
