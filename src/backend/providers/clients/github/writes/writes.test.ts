/*
 * Runs the GitHub client's writes against a test host and compares three things: the answer, the
 * host's records and the number of mutations sent. Each test builds its own world with one pull
 * request and one issue, then spoils the records, the connection or the traffic before it writes.
 * The count separates a refusal made before anything was sent from a failure whose outcome can't
 * be known.
 */
import { describe, expect, test, vi } from 'vitest'
import type { IssueWriteInput } from '#common/providers/issue-writes.ts'
import type { PullRequestWriteInput } from '#common/providers/pull-request-writes.ts'
import type { GitHubPullRequest } from '#test/kit/hosts/github/github-records.ts'
import type { Fault } from '#test/kit/hosts/hosts.ts'
import { enterprise, inApp, startGitHub } from '../testing/test-github.ts'

/**
 * The pull request takes number 1 and the issue number 2, from one shared sequence; `identity` and
 * `writeIssue` rely on that order.
 */
async function startWriting(origin?: string) {
  const world = await startGitHub({ origin })
  const { api, call, github, hosts } = world
  const found = github.addPullRequest('acme/app', { author: 'grace' })
  const issue = github.addIssue('acme/app', { author: 'grace' })
  // By default the credential counts as current, so writes go ahead; a test overrides the mock to
  // refuse them.
  const connection = {
    isSessionCurrent: vi.fn<() => Promise<boolean>>(async () => true),
    onUnauthorized: vi.fn<() => void>(),
  }
  const identity = { ...inApp(1), expectedNodeId: found.id }
  // The head is passed in capitals, so the merges that succeed also show that its letter case
  // doesn't matter. For the base branch it does: 'Main' is refused below.
  const seen = { ...identity, expectedHeadSha: found.headSha.toUpperCase(), expectedBaseRef: 'main' }
  return {
    ...world,
    found,
    issue,
    connection,
    resolve: () => api.resolvePullRequestWriteTarget(call, identity, connection),
    // Without input this is a squash merge of the pull request as it was first seen. Fields in
    // `input` replace the defaults because they are spread last.
    write: (input: object = {}) =>
      api.writePullRequest(
        call,
        { ...seen, action: 'merge', mergeMethod: 'squash', ...input } as PullRequestWriteInput,
        connection,
      ),
    writeIssue: (input: object) =>
      api.mutateIssue(call, { ...inApp(2), expectedNodeId: issue.id, ...input } as IssueWriteInput, connection),
    // Counts requests by the text of their query, so reads are left out.
    mutations: () => hosts.requestsTo('mutation ').length,
  }
}
type Writing = Awaited<ReturnType<typeof startWriting>>

describe.each([undefined, enterprise])('at %s', (origin) => {
  test('a pull request is opened, edited, closed, reopened and merged', async () => {
    // `await using` disposes of the world when the test ends, also when an expectation throws.
    await using world = await startWriting(origin)
    const { api, call, connection, found, github, write } = world
    github.addCommit('acme/app', { branch: 'fix' })

    expect(await api.getPullRequestCreateCapability(call, inApp(0), connection)).toEqual({
      ok: true,
      repositoryId: found.repository.id,
      canCreate: true,
    })
    // Numbers 1 and 2 are taken, so the new pull request is 3.
    expect(await write({ action: 'create', title: 'New', headRef: 'fix', baseRef: 'main' })).toMatchObject({
      status: 'created',
      pullRequest: { number: 3, title: 'New', state: 'open' },
    })
    // The edit sends a body alone, and the title must keep its old value.
    expect(await write({ action: 'edit', body: 'Why' })).toMatchObject({
      status: 'updated',
      pullRequest: { title: 'Pull request 1', body: 'Why' },
    })
    // `found.closedAt` is read after the write has been awaited, so it's the time that the host
    // recorded for this close.
    expect(await write({ action: 'set-state', state: 'closed' })).toMatchObject({
      pullRequest: { state: 'closed', closedAt: found.closedAt },
    })
    expect(await write({ action: 'set-state', state: 'open' })).toMatchObject({ status: 'reopened' })
    expect(await write()).toMatchObject({ ok: true, status: 'merged', pullRequest: { state: 'merged' } })
    expect(found.mergedWith).toBe('SQUASH')
  })

  test('an issue is opened, edited, closed, reopened and deleted', async () => {
    await using world = await startWriting(origin)
    const { issue, writeIssue, mutations } = world

    expect(await writeIssue({ action: 'create', title: 'New' })).toMatchObject({ ok: true, issue: { number: 3 } })
    expect(await writeIssue({ action: 'edit', title: 'Better' })).toMatchObject({ issue: { title: 'Better' } })
    const close = { action: 'set-state', state: 'closed', reason: 'not_planned' }
    expect(await writeIssue(close)).toMatchObject({ issue: { state: 'closed', stateReason: 'not_planned' } })
    // Closing again for the same reason succeeds, but has nothing to change.
    expect(await writeIssue(close)).toMatchObject({ ok: true })
    expect(await writeIssue({ action: 'set-state', state: 'open' })).toMatchObject({ issue: { state: 'open' } })
    expect(await writeIssue({ action: 'resolve', intent: 'delete' })).toMatchObject({ issue: { nodeId: issue.id } })
    // Six calls, four mutations: create, edit, the first close and the reopening. The repeated
    // close and the resolve send none.
    expect(mutations()).toBe(4)
    expect(await writeIssue({ action: 'delete' })).toMatchObject({ ok: true })
    // The first delete removed the issue, so the same node id no longer leads anywhere.
    expect(await writeIssue({ action: 'delete' })).toEqual({ ok: false, reason: 'not-found' })
  })
})

const create = { action: 'create', title: 'New', headRef: 'topic-1', baseRef: 'main' }

// Each row spoils one thing: `input` overrides the write, `change` the pull request's record, and
// `before` anything else in the world. A row without `input` tries the default merge.
test.each<{
  name: string
  reason: string
  input?: object
  change?: Partial<GitHubPullRequest>
  before?: (world: Writing) => unknown
}>([
  { name: 'an edit of nothing', input: { action: 'edit' }, reason: 'invalid-input' },
  { name: 'a branch into itself', input: { ...create, headRef: 'main' }, reason: 'invalid-input' },
  { name: 'a branch that does not exist', input: { ...create, headRef: 'gone' }, reason: 'invalid-input' },
  { name: 'another repository id', input: { ...create, expectedRepositoryId: 'R_other' }, reason: 'not-found' },
  { name: 'another number', input: { number: 2 }, reason: 'not-found' },
  {
    name: 'a node of another repository',
    input: { repo: 'web' },
    // The repository has to exist, or the refusal would come from the missing repository and not
    // from a node that belongs to another one.
    before: ({ github }) => github.addRepository('acme/web'),
    reason: 'not-found',
  },
  { name: 'a head that moved', before: ({ github, found }) => github.push(found), reason: 'head-changed' },
  { name: 'a base in other letters', input: { expectedBaseRef: 'Main' }, reason: 'base-changed' },
  { name: 'a draft', change: { isDraft: true }, reason: 'blocked' },
  {
    name: 'reopening a merged one',
    input: { action: 'set-state', state: 'open' },
    change: { state: 'MERGED' },
    reason: 'blocked',
  },
  { name: 'an archived repository', before: ({ found }) => (found.repository.isArchived = true), reason: 'blocked' },
  {
    name: 'a merge where the queue is required',
    before: ({ found }) => (found.repository.hasMergeQueue = true),
    reason: 'blocked',
  },
  { name: 'an enqueue without a queue', input: { action: 'enqueue' }, reason: 'blocked' },
  { name: 'a reader', before: ({ found }) => (found.repository.permission = 'READ'), reason: 'forbidden' },
  { name: 'a layer of a stack', before: ({ github }) => github.addStack('acme/app', [1]), reason: 'unsupported' },
  {
    name: 'a replaced credential',
    // The target can still be read here; the answer about the session alone stops the write.
    before: ({ connection }) => connection.isSessionCurrent.mockResolvedValue(false),
    reason: 'no-connection',
  },
  { name: 'a spent quota', before: ({ github }) => (github.remainingRequests = 0), reason: 'rate-limit' },
  { name: 'a failing read', before: ({ hosts }) => hosts.intercept('graphql', { status: 500 }), reason: 'unknown' },
])('$name is refused as $reason, and no mutation is sent', async ({ input, change, before, reason }) => {
  await using world = await startWriting()
  Object.assign(world.found, change)
  // The result isn't awaited, so a `before` has to do its work synchronously. What it returns is
  // ignored, which lets the rows use plain assignments.
  before?.(world)

  expect(await world.write(input)).toEqual({ ok: false, reason })
  // Without this count, a refusal by the host after a mutation would pass as well.
  expect(world.mutations()).toBe(0)
})

test('a commit that arrives between the read and the merge is not merged', async () => {
  await using world = await startWriting()
  const { github, found, hosts } = world
  // The push happens when the mutation is already on its way, so the client's own comparison of
  // heads has passed. Only the expected head sent along with the merge can still stop it.
  hosts.intercept('mutation ', (_, usual) => {
    github.push(found)
    return usual()
  })

  expect(await world.write()).toEqual({ ok: false, reason: 'head-changed' })
  expect(found.state).toBe('OPEN')
})

/**
 * Lets the host carry out the mutation and then alters its answer in place. The change has
 * therefore been made, whatever the client is told.
 */
const spoiled = (
  spoil: (answer: { data: { change: { pullRequest: object | null } }; errors?: object[] }) => void,
): Fault => {
  return async (_, usual) => {
    const answer = await usual()
    spoil(answer.json as never)
    return answer
  }
}
/**
 * The path points at the pull request inside the mutation's result: reading it back failed, not
 * the change itself.
 */
const failedReadBack = [{ type: 'INTERNAL', message: 'Failed', path: ['change', 'pullRequest'] }]

// A merge counts as done only if the answer shows a merged pull request, even with errors beside
// it. An answer that shows none, or another state, leaves the outcome unknown, while an explained
// 403 is a plain refusal.
test.each<{ name: string; fault: Fault; expected: object }>([
  { name: 'is lost', fault: 'cut-after', expected: { reason: 'outcome-unknown' } },
  { name: 'is a server failure', fault: { status: 502 }, expected: { reason: 'outcome-unknown' } },
  {
    name: 'names another state',
    fault: spoiled(({ data }) => Object.assign(data.change.pullRequest ?? {}, { state: 'OPEN' })),
    expected: { reason: 'outcome-unknown' },
  },
  {
    name: 'could not be read back',
    fault: spoiled((answer) =>
      Object.assign(answer, { data: { change: { pullRequest: null } }, errors: failedReadBack }),
    ),
    expected: { reason: 'outcome-unknown' },
  },
  {
    name: 'has errors beside the merged one',
    fault: spoiled((answer) => (answer.errors = failedReadBack)),
    expected: { status: 'merged' },
  },
  { name: 'is a refusal', fault: { status: 403, json: { message: 'No' } }, expected: { reason: 'forbidden' } },
])('a merge whose answer $name was sent once', async ({ fault, expected }) => {
  await using world = await startWriting()
  world.hosts.intercept('mutation ', fault)

  expect(await world.write()).toMatchObject(expected)
  // One request even after a lost answer: sending it again could repeat a merge that was already
  // made.
  expect(world.mutations()).toBe(1)
})

test('a required check that is missing is told before the merge, which GitHub may make all the same', async () => {
  await using world = await startWriting()
  const { found, github, hosts, resolve } = world
  // A null conclusion is a check that hasn't finished. It's reported as lacking, yet the direct
  // merge stays on offer.
  const check = github.addCheck(found, { required: true, conclusion: null })
  expect(await resolve()).toMatchObject({ lacksRequirements: true, capabilities: { merge: { kind: 'direct' } } })
  check.conclusion = 'SUCCESS'
  expect(await resolve()).toMatchObject({ lacksRequirements: false })
  // `intercept` returns a function that ends the fault. A failed read of the merge state fails the
  // whole resolve.
  const end = hosts.intercept('mergeStateStatus', { status: 500 })
  expect(await resolve()).toMatchObject({ ok: false })
  end()
  // A host whose schema lacks the field is another case than a failed read: the target resolves,
  // and nothing is reported as lacking.
  github.lackedFields.add('PullRequest.mergeStateStatus')
  expect(await resolve()).toMatchObject({ lacksRequirements: false, capabilities: { merge: { kind: 'direct' } } })
})

test('the branch rules of every page decide how a pull request can be merged', async () => {
  await using world = await startWriting()
  const { found, github, resolve, write } = world
  const { repository } = found
  // Gives false when the target itself is refused, which none of the expected objects would match.
  const capability = async () => {
    const target = await resolve()
    return target.ok && target.capabilities.merge
  }
  expect(await capability()).toEqual({ kind: 'direct', methods: ['merge', 'squash', 'rebase'], defaultMethod: 'merge' })

  // With one rule a page, the three rules take three pages. Linear history rules out 'merge' and
  // the allowed methods rule out 'squash', so 'rebase' alone is left, and the default 'merge' goes
  // too.
  github.pageLimit = 1
  repository.rules = [
    { type: 'DELETION' },
    { type: 'REQUIRED_LINEAR_HISTORY' },
    { type: 'PULL_REQUEST', allowedMergeMethods: ['MERGE', 'REBASE'] },
  ]
  expect(await capability()).toEqual({ kind: 'direct', methods: ['rebase'] })
  // A cursor that repeats would keep the paging going for ever. The answer is then 'unknown', not
  // a judgement from the rules read so far.
  github.repeatsCursors = true
  expect(await capability()).toEqual({ kind: 'unavailable', reason: 'unknown' })

  // A single rule fits on one page, so the repeated cursors no longer matter.
  Object.assign(repository, { rules: [{ type: 'MERGE_QUEUE' }] })
  expect(await capability()).toEqual({ kind: 'queue' })
  repository.hasMergeQueue = true
  expect(await write({ action: 'enqueue' })).toMatchObject({ ok: true, status: 'queued' })
  // The pull request is in the queue by now, so it can't be merged or queued again.
  expect(await capability()).toEqual({ kind: 'unavailable', reason: 'blocked' })
})

test('an issue write tells whether anything was sent, and reports a refused token', async () => {
  await using world = await startWriting()
  const { connection, found, github, hosts, issue, writeIssue } = world
  const edit = { action: 'edit', body: '' }

  // The id is that of a pull request, which must not pass for an issue.
  expect(await writeIssue({ ...edit, expectedNodeId: found.id })).toEqual({ ok: false, reason: 'not-found' })
  hosts.intercept('IssueWriteTarget', { status: 500 }, { times: 1 })
  // The read failed, so the answer can promise that nothing was sent. After the cut mutation
  // below, that promise is missing.
  expect(await writeIssue(edit)).toEqual({ ok: false, reason: 'unknown', mutationDispatched: false })
  hosts.intercept('mutation ', 'cut-after', { times: 1 })
  expect(await writeIssue(edit)).toEqual({ ok: false, reason: 'unknown' })
  // Write permission isn't enough to delete an issue.
  issue.repository.permission = 'WRITE'
  expect(await writeIssue({ action: 'delete' })).toEqual({ ok: false, reason: 'forbidden' })
  // The one mutation is the edit whose answer was cut; the refused delete sent none.
  expect(world.mutations()).toBe(1)

  github.tokens.clear()
  expect(await writeIssue(edit)).toEqual({ ok: false, reason: 'no-connection' })
  // The earlier failures, a 'forbidden' among them, must not have reported the token as refused.
  expect(connection.onUnauthorized).toHaveBeenCalledOnce()
})
