import { describe, expect, test } from 'vitest'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { startConnected } from '../testing/connected.ts'
import type { GitHubIntegration } from './github-integration.ts'

const enterprise = 'https://git.acme.example'
const app = { owner: 'acme', repo: 'app' }
const repository = { key: 'acme/app', owner: 'acme', name: 'app' }
const first = { key: 'first', ...app, number: 1 }

async function start(origin?: string) {
  const github = new GitHubStandIn(origin)
  // The tests address this pull request as number 1 and the issue added after it as number 2, so
  // keep this order and add other items later.
  const found = github.addPullRequest('acme/app', { author: 'ada', title: 'Mend the door' })
  const issue = github.addIssue('acme/app', { assignees: ['ada'] })
  const world = await startConnected([github])
  const providerId = origin ? ('cloud-github-enterprise' as const) : ('github' as const)
  // The login doubles as the token's suffix: `connect('grace')` registers `ghp_grace` for grace.
  // The answer is the connection id that the writes need.
  const connect = (login: string) => world.connect(providerId, github.addToken(`ghp_${login}`, login), origin)
  const on = { providerId, connectionId: await connect('ada'), domain: origin }
  return {
    ...world,
    github,
    found,
    issue,
    on,
    connect,
    integration: (await world.service.getIntegrationForRead(providerId)) as GitHubIntegration,
    // The world is disposed of first, so that faults recorded during its disposal are still
    // counted.
    async [Symbol.asyncDispose]() {
      await world[Symbol.asyncDispose]()
      expect(github.faults).toEqual([])
    },
  }
}

describe.each([undefined, enterprise])('at %s', (origin) => {
  test('the cheap read and the full read agree on an etag until something changes', async () => {
    await using world = await start(origin)
    const { service, github, found, on } = world
    github.addReview(found, { author: 'grace', state: 'APPROVED' })
    github.addCheck(found, { conclusion: 'FAILURE' })
    // Both reads share these options, so the etag in the target is the only difference between
    // them.
    const options = {
      ...on,
      etagIncludes: ['mergeable', 'reviewDecision', 'checks'],
      mergeQueue: true,
      checkRuns: true,
    } as const
    const read = async (etag?: string) =>
      (await service.getPullRequestsBatch({ ...options, targets: [{ ...first, etag }] })).items[0]
    const full = await read()
    expect(full).toMatchObject({ pullRequest: { authoredByMe: true, checkRuns: [{}] } })
    expect(await read(full?.etag)).toMatchObject({ unchanged: true })
    // Only a check is added, so the old etag must stop matching because of the checks alone. The
    // read then returns both runs, the failed and the successful one.
    github.addCheck(found, { conclusion: 'SUCCESS' })
    expect(await read(full?.etag)).toMatchObject({ pullRequest: { checkRuns: [{}, {}] } })

    const readIssue = async (etag?: string) =>
      (await service.getIssuesBatch({ ...on, etagIncludes: ['reactions'], targets: [{ ...first, number: 2, etag }] }))
        .items[0]
    // The inner call has no etag and fetches one; the outer call sends it back and must find
    // nothing new.
    expect(await readIssue((await readIssue())?.etag)).toMatchObject({ unchanged: true })
  })

  test('check logs and activity are read by what an earlier read answered, and by nothing else', async () => {
    await using world = await start(origin)
    const { service, github, found, on, hosts } = world
    github.addCheck(found, { conclusion: 'FAILURE', log: 'one\ntwo\nthree' })
    github.addComment(found, { body: 'Hello' })
    const { items } = await service.getPullRequestsBatch({ ...on, checkRuns: true, targets: [first] })
    const readLog = (checkRunId = '') =>
      service.getPullRequestCheckLogs({ ...on, tailLines: 2, targets: [{ key: 'log', ...app, checkRunId }] })
    // The answer is compared as JSON, where a line break is written as a backslash and an n. The
    // quote before `two` proves that `one` was cut off: two tail lines of three remain.
    expect(JSON.stringify(await readLog(items[0]?.pullRequest?.checkRuns?.[0]?.id))).toContain('"two\\nthree')
    expect(JSON.stringify(await service.getPullRequestActivity({ ...on, targets: [first] }))).toContain('Hello')

    // Counted after the valid reads, so that the two calls below must add nothing: an id or cursor
    // that no earlier read gave is answered with a warning before a request goes out.
    const sent = hosts.requests.length
    expect(await readLog('../../user')).toMatchObject({ warnings: [{}] })
    expect(await service.getPullRequestActivity({ ...on, targets: [{ ...first, cursor: 'made up' }] })).toMatchObject({
      warnings: [{}],
    })
    expect(hosts.requests).toHaveLength(sent)
  })

  test('the lookups of one repository, and a merge that names the head it saw', async () => {
    await using world = await start(origin)
    const { integration, found, github, service, on } = world
    expect(await integration.getDefaultBranch(repository)).toMatchObject({ name: 'main' })
    // The key does not say what it belongs to; the lookup has to find out that 2 is an issue.
    expect(await integration.getLinkedIssueOrPullRequest(repository, { key: '2' })).toMatchObject({ type: 'issue' })
    expect(await integration.searchPullRequests('door', repository)).toMatchObject([{ id: '1' }])
    expect((await integration.searchMyPullRequests())?.value).toMatchObject([{ id: '1' }])
    expect((await service.getMyIssues())?.value).toMatchObject([{ id: '2' }])
    expect(await service.listPullRequestsPage({ ...on, repos: [{ namespace: 'acme', name: 'app' }] })).toMatchObject({
      items: [{ id: '1' }],
      warnings: [],
    })

    // `seen` keeps the head from before the push, so merging it answers false instead of throwing.
    // A fresh read carries the new head and merges. The refused attempt has to come first, while
    // the pull request is still open.
    const seen = await integration.getPullRequest(repository, '1')
    github.push(found)
    expect(await integration.mergePullRequest(seen!)).toBe(false)
    expect(await integration.mergePullRequest((await integration.getPullRequest(repository, '1'))!)).toBe(true)
  })

  test('a write goes out as the named account, and only when that is the expected one', async () => {
    await using world = await start(origin)
    const { service, on, issue, found, hosts } = world
    // `route` is spread last, so each case can replace the connection, domain or provider of an
    // otherwise valid edit.
    const edit = (route: object) =>
      service.mutateIssue({
        ...on,
        ...app,
        number: 2,
        expectedNodeId: issue.id,
        action: 'edit',
        title: 'New',
        ...route,
      })
    const graces = await world.connect('grace')

    // The connection exists, but its token belongs to grace, so the login read from the host
    // differs from the expected one and the edit is never sent.
    expect(await edit({ connectionId: graces, expectedLogin: 'ada' })).toEqual({ ok: false, reason: 'no-connection' })
    expect(await edit({ connectionId: 'gone' })).toMatchObject({ reason: 'no-connection' })
    expect(await edit({ domain: 'https://elsewhere.example' })).toMatchObject({
      reason: origin ? 'no-connection' : 'invalid-input',
    })
    // The trailing space is refused as bad input; it is not trimmed to match ada.
    expect(await edit({ expectedLogin: 'ada ' })).toMatchObject({ reason: 'invalid-input' })
    expect(await edit({ providerId: 'gitlab' })).toMatchObject({ reason: 'unsupported' })
    // The login is read before the mutation, so a failure there leaves `isDispatched` false and
    // the answer can say that nothing was sent. It fails once only, because the edit further down
    // needs the same read.
    hosts.intercept('IssueWriteViewer', { status: 500 }, { times: 1 })
    expect(await edit({ expectedLogin: 'ada' })).toEqual({ ok: false, reason: 'unknown', mutationDispatched: false })
    // Covers all the refusals above, so it must stay ahead of the first edit that succeeds.
    expect(hosts.requestsTo('mutation ')).toEqual([])

    // Logins are compared without regard to case, so `ADA` matches ada.
    expect(await edit({ expectedLogin: 'ADA' })).toMatchObject({ ok: true, issue: { title: 'New' } })
    const input = { ...app, number: 1, expectedNodeId: found.id, action: 'edit', body: 'Why' } as const
    const written = await service.withPullRequestWriteIntegration(on, (integration, expected) =>
      integration.writePullRequest(on.connectionId, input, expected),
    )
    expect([written.ok, found.body]).toEqual([true, 'Why'])
  })
})

test.each([
  { name: 'had no time to read', error: { message: 'Something went wrong while executing your query.' } },
  { name: 'lists and does not find yet', error: { type: 'NOT_FOUND', message: 'No', path: ['p0', 'pullRequest'] } },
])('a branch whose pull request GitHub $name is not one without', async ({ error }) => {
  await using world = await start()
  const { found, hosts, on, service } = world
  const targets = [{ key: 'branch', ...app, branch: found.headRef }]
  const read = () => service.getPullRequestsForBranches({ ...on, targets })
  expect(await read()).toMatchObject({ items: [{ pullRequests: [{ id: '1' }] }] })

  // Both cases answer null for the pull request along with an error. Null alone could pass for a
  // branch without one, so the error must turn the target into a warning with no item, rather than
  // an item with an empty list. The read before this shows that the branch does have one.
  hosts.intercept('getPullRequestsBatch', { json: { data: { p0: { pullRequest: null } }, errors: [error] } })
  expect(await read()).toMatchObject({ items: [], warnings: [{}] })
})

test('a repository that GraphQL calls missing is so only when the REST API agrees', async () => {
  await using world = await start()
  const { github, hosts, integration, on } = world
  github.addRepository('acme/secret', { permissions: { ada: 'hidden' } })
  const read = () => integration.getRepoInfo({ ...on, owner: 'acme', name: 'secret' })
  await expect(read()).rejects.toMatchObject({ name: 'ProviderNotFoundError' })
  // Now the REST API fails instead of agreeing, so its error must come through with status 500 and
  // not be reported as a missing repository.
  hosts.intercept('/repos/acme/secret', { status: 500 })
  await expect(read()).rejects.toMatchObject({ status: 500 })
})

// An empty list and null differ: a token known to have no scopes is refused, while one whose
// scopes are null is accepted.
test.each([
  { kind: 'ghp', scopes: ['read:packages'], isTaken: false },
  { kind: 'ghp', scopes: [], isTaken: false },
  { kind: 'ghp', scopes: ['public_repo'], isTaken: true },
  { kind: 'github_pat', scopes: null, isTaken: true },
])('a $kind token with the scopes $scopes is connected: $isTaken', async ({ kind, scopes, isTaken }) => {
  await using world = await start()
  const pat = world.github.addToken(`${kind}_other`, 'ada', scopes)
  const request = { providerId: 'github', domain: 'github.com', pat, expectedAccountId: 'local' }
  expect(await world.tokens.registerSelfHosted(request)).toMatchObject({ ok: isTaken })
})

// Host and name are the same and only the scheme differs, which already makes it another origin.
// `readConnectionLogin` passes through the same checks as the writes, so it can show the refusal
// without an input to write.
test('a write to an Enterprise Server at another origin is not sent', async () => {
  await using world = await start(enterprise)
  const sent = world.hosts.requests.length
  const answer = await world.integration.readConnectionLogin(world.on.connectionId, {
    installationOrigin: 'http://git.acme.example',
  })
  expect([answer, world.hosts.requests.length]).toEqual([{ ok: false, reason: 'no-connection' }, sent])
})
