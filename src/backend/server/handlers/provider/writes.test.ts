import { describe, expect, test, vi } from 'vitest'
import type { PullRequestWriteRequest } from '#common/providers/write-requests.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { createAccountTokens } from '#test/kit/account-tokens.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { openProviderPage } from './testing/provider-page.ts'

/**
 * With an origin the host is a GitHub Enterprise server at that address, otherwise github.com.
 * With an account token the connection is made for id-ada, otherwise for the default account,
 * local.
 */
async function start(origin?: string, accountToken?: string) {
  const github = new GitHubStandIn(origin)
  const page = await openProviderPage([github])
  // Comes before connecting, which names the account it expects to be signed in.
  if (accountToken) await page.app.setAccessToken(accountToken)
  const providerId = origin ? ('githubEnterprise' as const) : ('github' as const)
  const token = github.addToken('ghp_ada', 'ada')
  const connectionId = await page.connect(providerId, origin ?? 'github.com', token, accountToken && 'id-ada')
  const pullRequest = github.addPullRequest('ada/app', { author: 'ada' })
  // Domain and expected login are added for Enterprise alone. Ada is written unlike the login ada,
  // so these writes also show that case does not matter.
  const target = {
    providerId,
    connectionId,
    owner: 'ada',
    repo: 'app',
    ...(origin && { domain: origin, expectedLogin: 'Ada' }),
  }
  const identity = { ...target, number: pullRequest.number, expectedNodeId: pullRequest.id }
  const seen = { expectedHeadSha: pullRequest.headSha, expectedBaseRef: 'main' }
  // Holds the head commit as it was at the start. Once a test pushes to the branch, this request
  // is out of date on purpose.
  const merge: PullRequestWriteRequest = { ...identity, ...seen, action: 'merge', mergeMethod: 'squash' }
  return { ...page, github, pullRequest, target, identity, merge }
}

describe.each([undefined, 'https://git.example.com'])('pull requests on %s', (origin) => {
  test('a commit that the person has not seen is not merged, and pages hear of every write that may have changed something', async () => {
    const { provider, github, pullRequest, identity, merge, record } = await start(origin)
    const written = record('github-pull-request-written')
    const listOpen = async () => (await provider.listAllPullRequests()).pullRequests
    // Reading the list before the write matters: the empty list at the end then proves that the
    // write made an earlier answer give way.
    expect(await listOpen()).toHaveLength(1)
    const expectedHeadSha = github.push(pullRequest)

    expect(await provider.writePullRequest(merge)).toEqual({ ok: false, reason: 'head-changed' })
    // Resolving the target gives the new head, with which the same merge then succeeds.
    expect(await provider.resolvePullRequestWriteTarget(identity)).toMatchObject({
      pullRequest: { state: 'open', headSha: expectedHeadSha },
    })
    expect(await provider.writePullRequest({ ...merge, expectedHeadSha })).toMatchObject({ ok: true, status: 'merged' })
    // The comparison is exact, so neither a missing nor an additional event would pass. The first
    // event names no pull request, the second gives its coordinate.
    expect(written).toEqual([{}, { coordinate: { owner: 'ada', repo: 'app', number: pullRequest.number } }])
    expect(await listOpen()).toEqual([])
    expect(github.faults).toEqual([])
  })

  test('a pull request is opened once, and is in the next list', async () => {
    const { provider, github, target } = await start(origin)
    const countOpen = async () => (await provider.listAllPullRequests()).pullRequests.length
    expect(await countOpen()).toBe(1)
    github.addCommit('ada/app', { branch: 'topic' })
    const capability = await provider.getPullRequestCreateCapability(target)
    // Ends the test with the reason, and lets TypeScript see that repositoryId exists below.
    if (!capability.ok) throw new Error(capability.reason)
    const branches = { headRef: 'topic', baseRef: 'main', expectedRepositoryId: capability.repositoryId }
    const create = { ...target, ...branches, action: 'create', title: 'New' } as const

    // The branches are fine here; the repository id alone is wrong, and that must stop the write.
    expect(await provider.writePullRequest({ ...create, expectedRepositoryId: 'R_other' })).toMatchObject({ ok: false })
    expect(await provider.writePullRequest(create)).toMatchObject({ ok: true, pullRequest: { title: 'New' } })
    // The identical request is refused the second time, so the count ends at 2: the pull request
    // from start and the new one.
    expect(await provider.writePullRequest(create)).toMatchObject({ ok: false })
    expect([await countOpen(), github.faults]).toEqual([2, []])
  })

  test('a pull request can be opened from a branch whose remote has the old name of its repository', async () => {
    const { provider, github, target } = await start(origin)
    github.renamed.set('ada/old', 'ada/app')
    // Differs from the renamed entry in case as well, so the old name has to be found regardless
    // of case.
    const ofRemote = { ...target, owner: 'Ada', repo: 'Old' }
    expect(await provider.getPullRequestCreateCapability(ofRemote)).toMatchObject({
      ok: true,
      renamedTo: { owner: 'ada', repo: 'app' },
    })
    expect(await provider.getPullRequestCreateCapability({ ...target, repo: 'gone' })).toMatchObject({ ok: false })
  })

  test('a write whose answer is lost is not sent again', async () => {
    const { provider, hosts, merge } = await start(origin)
    // Stays in place for all mutations, so a second attempt would also be cut off and would show
    // up in the count.
    hosts.intercept('mutation ', 'cut-after')
    expect(await provider.writePullRequest(merge)).toEqual({ ok: false, reason: 'outcome-unknown' })
    expect(hosts.requestsTo('mutation ')).toHaveLength(1)
  })
})

test('a refused write reaches no host', async () => {
  const { provider, hosts, target, identity, merge } = await start()
  const create = { ...target, action: 'create', title: 'T', headRef: 'a', baseRef: 'main', expectedRepositoryId: 'R' }
  const close = { ...identity, action: 'set-state', state: 'closed' }
  // Each case changes one valid request. A commit id of 39 characters is one short, a connection
  // id is not trimmed, and head and base may not be the same branch. Closing needs a reason and
  // opening may not have one. Deleting is not an action of writeIssue, and deleteIssue asks for
  // confirmation. The close for Enterprise also lacks a reason but is answered with unsupported,
  // so the provider is judged first.
  const cases = [
    ['writePullRequest', { ...merge, expectedHeadSha: 'a'.repeat(39) }, 'invalid-input'],
    ['writePullRequest', { ...merge, title: '  ' }, 'invalid-input'],
    ['writePullRequest', { ...merge, owner: '..' }, 'invalid-input'],
    ['writePullRequest', { ...merge, domain: 'evil.example' }, 'invalid-input'],
    ['writePullRequest', { ...merge, providerId: 'githubEnterprise', domain: 'git.example.com' }, 'invalid-input'],
    ['writePullRequest', { ...merge, providerId: 'gitlab' }, 'unsupported'],
    ['writePullRequest', { ...merge, connectionId: `${target.connectionId} ` }, 'no-connection'],
    ['writePullRequest', { ...merge, connectionId: 'gone' }, 'no-connection'],
    ['writePullRequest', { ...create, headRef: 'main' }, 'invalid-input'],
    ['writePullRequest', { ...create, expectedRepositoryId: undefined }, 'invalid-input'],
    ['writeIssue', close, 'invalid-input'],
    ['writeIssue', { ...close, state: 'open', reason: 'completed' }, 'invalid-input'],
    ['writeIssue', { ...identity, action: 'delete', confirmed: true }, 'invalid-input'],
    ['writeIssue', { ...close, providerId: 'githubEnterprise' }, 'unsupported'],
    ['deleteIssue', identity, 'confirmation-required'],
    ['deleteIssue', 7, 'invalid-input'],
  ] as const
  const sent = hosts.requests.length
  for (const [method, request, reason] of cases) {
    // The request is on both sides so that a failure shows which case it was. The cast lets
    // malformed requests past the types.
    expect([request, await provider[method](request as never)]).toEqual([request, { ok: false, reason }])
  }
  expect(hosts.requests).toHaveLength(sent)
})

test('an issue is opened, closed and deleted, and only by the expected account', async () => {
  const { provider, root, hosts, target, record } = await start()
  const [written, invalidated] = [record('github-issue-written'), record('github-issues-invalidated')]
  expect(await provider.listIssueWriteRepositories(target.connectionId)).toMatchObject({
    repos: [{ owner: 'ada', repo: 'app', defaultBranch: 'main' }],
  })
  expect(await provider.listIssueWriteRepositories('gone')).toEqual({ repos: [], warnings: [], fetchFailed: true })
  expect(await provider.getPullRequestCreateCapability(target)).toMatchObject({ ok: true, canCreate: true })

  const created = await provider.writeIssue({ ...target, action: 'create', title: 'It breaks', body: '' })
  if (!created.ok) throw new Error(created.reason)
  const { number, nodeId } = created.issue
  const issue = { ...target, number, expectedNodeId: nodeId }
  const close = { ...issue, action: 'set-state', state: 'closed', reason: 'not_planned' } as const
  // The connection exists but belongs to ada, so expecting bob is answered as if there were none.
  // ADA in the next line is accepted, as logins are compared without regard to case.
  expect(await provider.writeIssue({ ...close, expectedLogin: 'bob' })).toMatchObject({ reason: 'no-connection' })
  expect(await provider.writeIssue({ ...close, expectedLogin: 'ADA' })).toMatchObject({ issue: { state: 'closed' } })

  // The answer is lost after the host has applied the edit, so the outcome can only be reported as
  // maybe. The read below finds the new title and shows that it did take effect.
  hosts.intercept('mutation ', 'cut-after', { times: 1 })
  expect(await provider.writeIssue({ ...issue, action: 'edit', title: 'New' })).toEqual({
    ok: false,
    reason: 'unknown',
    applied: 'maybe',
  })
  // These two are called on the server's own object, not through the page.
  const { issueWrites } = root.providerActions
  expect(await issueWrites.readIssueForWrite(issue)).toMatchObject({ issue: { title: 'New' } })
  expect(await issueWrites.readGitHubConnectionLogin(target.connectionId)).toEqual({ ok: true, login: 'ada' })
  expect(await provider.deleteIssue({ ...issue, confirmed: true })).toMatchObject({ ok: true })

  const change = { nodeId, owner: 'ada', repo: 'app', number, deleted: false }
  // Four writes took effect: create, close, the edit with the lost answer, and delete. They left
  // three written events and one invalidation.
  expect([written, invalidated.length]).toEqual([[change, change, { nodeId, deleted: true }], 1])
})

test('the answer of a write shows nothing to the account that signed in meanwhile', async () => {
  using service = await startAccountService()
  service.routes.push(createAccountTokens().route)
  // Must be set before start, which is where the server is opened.
  vi.stubEnv('ORVANE_ACCOUNT_URL', service.url)
  const { provider, app, hosts, merge } = await start('https://git.example.com', service.addAccount('ada'))
  // The account changes while the merge is under way: the host has the request but has not
  // answered yet.
  hosts.intercept('mutation ', async (_request, usual) => {
    await app.setAccessToken(service.addAccount('bob'))
    return usual()
  })
  // The exact comparison matters: the merge is reported, but no data of the pull request comes
  // with it. The second write finds no connection, because that one belongs to ada's account and
  // bob is signed in.
  expect(await provider.writePullRequest(merge)).toEqual({ ok: true, status: 'merged' })
  expect(await provider.writePullRequest(merge)).toEqual({ ok: false, reason: 'no-connection' })
})
