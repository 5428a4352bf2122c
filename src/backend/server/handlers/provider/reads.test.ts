import { expect, onTestFinished, test, vi } from 'vitest'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { ProviderPullRequestRow } from '#common/providers/rows.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import type { TestHosts } from '#test/kit/hosts/hosts.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { openProviderPage } from './testing/provider-page.ts'

const titlesOf = ({ pullRequests }: { pullRequests: ProviderPullRequestRow[] }) =>
  pullRequests.map(({ pullRequest, carried }) => `${pullRequest.title}${carried ? ' (carried)' : ''}`).sort()

async function start() {
  const [github, gitlab] = [new GitHubStandIn(), new GitLabStandIn()]
  const page = await openProviderPage([github, gitlab])
  const pullRequest = github.addPullRequest('ada/app', { author: 'ada', title: 'Hub' })
  gitlab.addMergeRequest('ada/lab', { author: 'ada', title: 'Lab' })
  const connectionId = await page.connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  await page.connect('gitlab', 'gitlab.com', gitlab.addToken('glpat-ada', 'ada'))
  const { reads } = page.root.providerData
  const sweep = () => reads.listAllPullRequestsComplete({ forceRefresh: true })
  return { ...page, github, gitlab, pullRequest, connectionId, reads, sweep }
}

/** Holds back the host's first answer that contains the text, until it is released. */
function hold(hosts: TestHosts, text: string) {
  const [reached, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const keepBack: Parameters<TestHosts['intercept']>[1] = async (_request, usual) => {
    const answer = await usual()
    reached.resolve()
    await released.promise
    return answer
  }
  hosts.intercept(text, keepBack, { times: 1 })
  return { reached: reached.promise, release: released.resolve }
}

test('a fresh profile answers every list at once and asks nobody', async () => {
  const { provider, hosts } = await openProviderPage([])
  const answers = await Promise.all([
    provider.listAllPullRequests({ page: 0 }),
    provider.listAllIssues(),
    provider.listAllVisibleIssues(),
    provider.listRepoIssues(),
    provider.listRepoPullRequests(),
    provider.listOrgs(),
    provider.listLinearProjects(),
    provider.listProviderRepos({ providerId: 'github' }),
  ])
  expect(answers.filter(({ fetchFailed, warnings }) => fetchFailed || warnings.length > 0)).toEqual([])
  expect(await provider.getIssue({ providerId: 'jira', identifier: 'AB-1' })).toBeNull()
  await provider.refresh()
  await provider.retryFailedPullRequests()
  expect(hosts.requests).toEqual([])
})

test('a host that fails keeps its rows and is named, and a retry asks it alone', async () => {
  const { provider, hosts, sweep, lines } = await start()
  await sweep()
  expect(titlesOf(await provider.listAllPullRequests())).toEqual(['Hub', 'Lab'])
  const mend = hosts.intercept('gitlab.com', 'cut')
  await sweep()

  const page = await provider.listAllPullRequests()
  expect(titlesOf(page)).toEqual(['Hub', 'Lab (carried)'])
  expect(page).toMatchObject({ fetchFailed: true, failedProviderIds: ['gitlab'], warnings: [{ providerId: 'gitlab' }] })
  expect(JSON.stringify(lines)).not.toContain('lost a row')
  expect((await provider.getTodoReadHealth()).pullRequests).toEqual({
    github: {},
    gitlab: { failure: 'unreachable', keptRows: true },
  })
  expect((await provider.listObservedProviderWarnings()).warnings).toHaveLength(1)

  mend()
  const asked = hosts.requestsTo('github.com').length
  await provider.retryFailedPullRequests()
  const retried = await provider.listAllPullRequests()
  expect(titlesOf(retried)).toEqual(['Hub', 'Lab'])
  expect(retried).toMatchObject({ fetchFailed: false, warnings: [] })
  expect(hosts.requestsTo('github.com')).toHaveLength(asked)
  expect((await provider.listObservedProviderWarnings()).warnings).toEqual([])
})

test('a list that single sign-on withholds as a whole is told as left out, and not as a failure', async () => {
  const github = new GitHubStandIn()
  const { provider, connect } = await openProviderPage([github])
  await connect('github', github.origin, github.addToken('ghp_ada', 'ada'))
  github.addIssue('acme/app', { assignees: ['ada'] }).repository.permissions.ada = 'forbidden'
  await provider.listAllIssues({ forceSync: true })
  expect((await provider.getTodoReadHealth()).issues).toEqual({ github: { failure: 'incomplete' } })
})

test('twenty callers cause one sweep, and a sweep that finds nothing new announces nothing', async () => {
  const { provider, hosts, github, sweep, record, reads } = await start()
  for (let count = 0; count < 63; count++) github.addPullRequest('ada/app', { author: 'ada' })
  await sweep()
  const [changes, health] = [record('pull-requests-changed'), record('todo-read-health-changed')]
  const first = hosts.requests.length
  await sweep()
  const perSweep = hosts.requests.length - first
  expect([changes, health]).toEqual([[], []])

  reads.dropPullRequestReadsAfterWrite()
  const listPages = (length: number) =>
    Promise.all(Array.from({ length }, (_, index) => provider.listAllPullRequests({ page: index + 1 })))
  await Promise.all([listPages(20), reads.listAllPullRequestsComplete()])
  expect(hosts.requests.length - first).toBe(2 * perSweep)
  expect((await listPages(4)).map(({ pullRequests, hasMore }) => [pullRequests.length, hasMore])).toEqual([
    [30, true],
    [30, true],
    [5, false],
    [0, false],
  ])
})

test.each([
  { name: 'a refused token', status: 401, failure: 'auth', signIn: { github: 'refused' } },
  { name: 'a spent rate limit', status: 429, failure: 'rate-limit', signIn: {} },
])('$name stops that connection alone', async ({ status, failure, signIn }) => {
  const { provider, hosts, gitlab, sweep } = await start()
  await sweep()
  hosts.intercept('api.github.com', {
    status,
    json: { message: status === 401 ? 'Bad credentials' : 'API rate limit exceeded' },
  })
  await sweep()
  const asked = hosts.requestsTo('github.com').length
  gitlab.addMergeRequest('ada/lab', { author: 'ada', title: 'New' })
  await sweep()
  expect(hosts.requestsTo('github.com')).toHaveLength(asked)
  expect(titlesOf(await provider.listAllPullRequests())).toEqual(['Hub (carried)', 'Lab', 'New'])
  const health = await provider.getTodoReadHealth()
  expect([health.pullRequests.github?.failure, health.signIn]).toEqual([failure, signIn])
})

test.each(['merge', 'disconnect'])(
  'the rows of a read that a %s overtakes reach no answer and no stored snapshot',
  async (change) => {
    const { provider, hosts, root, pullRequest, connectionId } = await start()
    const held = hold(hosts, 'is:open')
    const reading = provider.listAllPullRequests()
    await held.reached
    if (change === 'disconnect') await provider.disconnect('github')
    else {
      const { number, id: expectedNodeId, headSha: expectedHeadSha } = pullRequest
      const target = { providerId: 'github', connectionId, owner: 'ada', repo: 'app', number, expectedNodeId } as const
      await provider.writePullRequest({
        ...target,
        action: 'merge',
        mergeMethod: 'squash',
        expectedHeadSha,
        expectedBaseRef: 'main',
      })
    }
    held.release()
    expect(titlesOf(await reading)).toEqual(['Lab'])
    await vi.waitFor(() => expect(root.db.getProviderValue('snapshot:open-pull-requests')).toContain('"Lab"'))
    expect(root.db.getProviderValue('snapshot:open-pull-requests')).not.toContain('"Hub"')
  },
)

test('the next account sees no row of the last, not even of a read that was under way', async () => {
  using service = await startAccountService()
  service.routes.unshift(({ url }) => (url.pathname.endsWith('provider-tokens') ? [200, { data: [] }] : undefined))
  vi.stubEnv('ORVANE_ACCOUNT_URL', service.url)
  const github = new GitHubStandIn('https://git.example.com')
  const { provider, app, hosts, connect, root } = await openProviderPage([github])
  github.addPullRequest('ada/app', { author: 'ada', title: 'Hub' })
  await app.setAccessToken(service.addAccount('ada'))
  await connect('githubEnterprise', 'https://git.example.com', github.addToken('ghp_ada', 'ada'), 'id-ada')
  expect(titlesOf(await provider.listAllPullRequests())).toEqual(['Hub'])

  const held = hold(hosts, 'is:open')
  const reading = root.providerData.reads
    .listAllPullRequestsComplete({ forceRefresh: true })
    .catch((err: unknown) => err)
  await held.reached
  await app.setAccessToken(service.addAccount('bob'))
  held.release()
  expect(await reading).toMatchObject({ name: 'AuthSupersededError' })
  expect(titlesOf(await provider.listAllPullRequests())).toEqual([])
})

test('issues of several hosts are paged through, published, and carried when a host fails', async () => {
  const { provider, hosts, github, gitlab, record } = await start()
  const published = record('assigned-issues-page-changed')
  github.pageLimit = 2
  for (let count = 0; count < 5; count++) github.addIssue('ada/app', { author: 'grace', assignees: ['ada'] })
  gitlab.addIssue('ada/lab', { author: 'ada' })

  const pages = [await provider.listAllIssues({ cursor: '{"v":1,"slots":7' })]
  while (pages.at(-1)?.hasMore)
    pages.push(await provider.listAllIssues({ page: pages.length + 1, cursor: pages.at(-1)?.cursor }))
  expect(pages.flatMap(({ issues }) => issues.map(({ issue }) => issue.relationship ?? '')).sort()).toEqual([
    ...Array<string>(5).fill('assigned'),
    'authored',
  ])
  expect(published.map(({ publication }) => publication?.request.page)).toEqual([1, 2, 3])

  // The pages behind the first can't be asked for without it.
  hosts.intercept('github.com', 'cut')
  const again = await provider.listAllIssues()
  expect(again.issues.flatMap(({ carried, providerId }) => (carried ? [providerId] : []))).toEqual(
    Array<string>(5).fill('github'),
  )
  expect(again.failedProviderIds).toEqual(['github'])
})

test('a merged pull request leaves the list also while another host hangs', async () => {
  const { provider, hosts, github, pullRequest, reads, record, sweep } = await start()
  github.addPullRequest('ada/app', { author: 'ada', title: 'Next' })
  await sweep()
  expect(titlesOf(await provider.listAllPullRequests())).toEqual(['Hub', 'Lab', 'Next'])
  const { release } = hold(hosts, 'gitlab.com')
  pullRequest.state = 'MERGED'
  reads.dropPullRequestReadsAfterWrite()
  const changes = record('pull-requests-changed')
  expect(titlesOf(await provider.listAllPullRequests())).toEqual(['Lab (carried)', 'Next'])
  release()
  await expect.poll(() => changes).toHaveLength(2)
  expect(titlesOf(await provider.listAllPullRequests())).toEqual(['Lab', 'Next'])
})

test('a slow host is listed once it answers, while another still hangs', async () => {
  const { provider, hosts } = await start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const [slow, hanging] = [hold(hosts, 'github.com'), hold(hosts, 'gitlab.com')]
  onTestFinished(() => hanging.release())
  const reading = provider.listAllPullRequests()
  await Promise.all([slow.reached, hanging.reached])
  vi.advanceTimersByTime(2000)
  slow.release()
  // A host that was given up would be warned of.
  expect(await reading).toMatchObject({ pullRequests: [{ pullRequest: { title: 'Hub' } }], warnings: [] })
})

test('a host that hangs holds up its own issues alone', async () => {
  const { provider, hosts, github, gitlab, record } = await start()
  github.addIssue('ada/app', { author: 'ada', title: 'Hub' })
  gitlab.addIssue('ada/lab', { author: 'ada', title: 'Lab' })
  const published = record('assigned-issues-page-changed')
  const { release } = hold(hosts, '/api/v4/issues')
  const reading = provider.listAllIssues()
  await expect.poll(() => published).toHaveLength(1)
  release()
  const whole = await reading
  expect([...published, whole]).toMatchObject([
    { issues: [{ issue: { title: 'Hub' } }], publication: { coverage: 'provider', providerIds: ['github'] } },
    { issues: { length: 2 }, publication: { coverage: 'page' } },
    { issues: { length: 2 } },
  ])
  expect(whole.publication!.seq).toBeGreaterThan(published[0]!.publication!.seq)
})

test("everybody's issues and further pages go without a host that hangs, whose issues follow", async () => {
  const { provider, hosts, github, gitlab } = await start()
  github.pageLimit = 1
  for (const title of ['One', 'Two', 'Three']) github.addIssue('ada/app', { assignees: ['ada'], title })
  gitlab.addIssue('acme/lab', { author: 'ada', title: 'Lab' })
  gitlab.addIssue('acme/lab', { author: 'grace', title: 'Theirs' })
  const readPages = async (list: typeof provider.listAllIssues, heldPage: number, path: string) => {
    let release = () => {}
    const pages: IssuePage[] = []
    do {
      const page = pages.length + 1
      if (page === heldPage) release = hold(hosts, path).release
      if (page === 3) release()
      pages.push(await list({ page, cursor: pages.at(-1)?.cursor }))
      mend()
    } while (pages.at(-1)!.hasMore)
    const [first, second, ...others] = pages.map(({ issues }) => issues.map(({ issue }) => issue.title))
    return [first, second, [...new Set(others.flat())].sort()]
  }
  const mend = hosts.intercept('/api/v4/issues', { status: 500, json: {} })
  expect(await readPages(provider.listAllIssues, 2, '/api/v4/issues')).toEqual([['Three'], ['Two'], ['Lab', 'One']])
  expect(await readPages(provider.listAllVisibleIssues, 1, '/api/v4/groups')).toEqual([
    ['Three', 'Lab'],
    ['Two'],
    ['Lab', 'One', 'Theirs'],
  ])
})

async function addRepositories({ root }: Pick<Awaited<ReturnType<typeof start>>, 'root'>, remotes: string[]) {
  for (const remote of remotes) {
    const repository = await createRepository()
    onTestFinished(() => repository[Symbol.dispose]())
    await repository.git('remote', 'add', 'origin', remote)
    vi.spyOn(root.db, 'getRepos').mockReturnValue([
      ...root.db.getRepos(),
      { path: repository.path, trusted: true } as never,
    ])
  }
}

test('the items of repositories on a host that hangs follow those of the others', async () => {
  const page = await start()
  await addRepositories(page, ['https://github.com/ada/app.git', 'https://gitlab.com/ada/lab.git'])
  const { provider, hosts, record } = page
  const { release } = hold(hosts, 'gitlab.com')
  const early = await provider.listRepoPullRequests()
  expect([titlesOf(early), early.pendingRepos]).toEqual([['Hub'], [{ providerId: 'gitlab', count: 1 }]])
  const changes = record('repo-pull-requests-changed')
  release()
  await expect.poll(() => changes).toHaveLength(1)
  const whole = await provider.listRepoPullRequests()
  expect([titlesOf(whole), whole.pendingRepos]).toEqual([['Hub', 'Lab'], []])
})

test("the person's repositories give everybody's items, without those that are too busy", async () => {
  const page = await start()
  await addRepositories(page, [
    'git@github.com:ada/app.git',
    'https://github.com/ADA/App',
    'https://github.com/big/busy.git',
    'https://gitlab.com/ada/lab.git',
  ])
  const { provider, github, record } = page
  const updatedAt = new Date().toISOString()
  github.addPullRequest('ada/app', { author: 'grace', title: 'Theirs', updatedAt })
  github.addIssue('ada/app', { author: 'grace', title: 'Bug', updatedAt })
  for (let count = 0; count < 301; count++) github.addPullRequest('big/busy', { author: 'grace', updatedAt })
  const changes = record('repo-pull-requests-changed')
  /** Reads the whole list. At first, it lacks hosts that take long to answer. */
  const listWhole = (options: Parameters<typeof provider.listRepoPullRequests>[0]) =>
    vi.waitFor(async () => {
      const list = await provider.listRepoPullRequests(options)
      expect(list.pendingRepos).toEqual([])
      return list
    })

  const list = await listWhole({ updatedWithinDays: 3650 })
  expect(titlesOf(list)).toEqual(['Hub', 'Lab', 'Theirs'])
  expect(list).toMatchObject({
    warnings: [],
    skippedRepos: [{ key: 'big/busy', openCount: 301 }],
    listedRepos: { length: 3 },
  })
  const changesOfWhole = changes.length
  await provider.listRepoPullRequests({ updatedWithinDays: 3650 })
  expect([changesOfWhole > 0, changes.length]).toEqual([true, changesOfWhole])
  expect(await listWhole({ updatedWithinDays: 3650, includeRepos: ['Big/Busy'] })).toMatchObject({
    pullRequests: { length: 203 },
    cappedRepos: [{ listed: 200 }],
  })
  expect((await provider.listRepoIssues()).issues).toMatchObject([{ issue: { title: 'Bug' } }])
  expect(await provider.listAllVisibleIssues()).toMatchObject({ issues: [{ issue: { title: 'Bug' } }], warnings: [] })
  const filter = { providerId: 'github', org: 'ada', repo: 'app' } as const
  expect(titlesOf(await provider.listAllPullRequests({ filter, visibility: 'repository' }))).toEqual(['Hub', 'Theirs'])
  expect(titlesOf(await provider.listAllPullRequests({ filter }))).toEqual(['Hub'])
  expect((await provider.listAllIssues({ filter, includeAllAssignees: true })).issues).toHaveLength(1)
  expect(github.faults).toEqual([])
})

test('Azure DevOps lists open pull requests of any age, since it only tells when they were opened', async () => {
  const azure = createAzureDevOps()
  azure.addPullRequest('acme/Web/app', { title: 'Old', createdAt: '2020-01-01T00:00:00.000Z' })
  const page = await openProviderPage([azure])
  await page.connect('azure', `${azure.baseUrl}/acme`, azure.addToken('token'))
  await addRepositories(page, ['https://dev.azure.com/acme/Web/_git/app'])
  expect(titlesOf(await page.provider.listRepoPullRequests())).toEqual(['Old'])
})

test('what one host failed to list comes with the next page of the others', async () => {
  const { provider, hosts, github, gitlab } = await start()
  github.pageLimit = 2
  for (const title of ['One', 'Two', 'Three']) github.addIssue('ada/app', { assignees: ['ada'], title })
  gitlab.addIssue('acme/lab', { author: 'grace', title: 'Theirs' })
  hosts.intercept('groups/acme/issues', { status: 500, json: {} }, { times: 1 })
  const first = await provider.listAllVisibleIssues()
  const second = await provider.listAllVisibleIssues({ page: 2, cursor: first.cursor })
  const titles = [first, second].map(({ issues }) => issues.map(({ issue }) => issue.title))
  expect(titles).toEqual([
    ['Three', 'Two'],
    ['One', 'Theirs'],
  ])
  expect([first, second]).toMatchObject([{ failedProviderIds: ['gitlab'] }, { warnings: [], hasMore: false }])
})

test('a search and a count run over two installations, and what is refused reaches none', async () => {
  const servers = [new GitHubStandIn('https://one.example.com'), new GitHubStandIn('https://two.example.com')] as const
  const { provider, hosts, connect } = await openProviderPage([...servers])
  for (const [index, server] of servers.entries()) {
    for (let count = 0; count <= 2 * index; count++) server.addPullRequest('ada/app', { author: 'ada' })
    await connect('githubEnterprise', `https://${server.hostNames[0]}`, server.addToken(`ghp_${index}`, 'ada'))
  }
  const providerId = 'githubEnterprise' as const
  const criteria = { relationships: ['authored' as const] }
  const options = { request: { providerId, criteria }, itemsPerPage: 2 }
  const first = await provider.searchPullRequests(options)
  const second = await provider.searchPullRequests({ ...options, page: 2, cursor: first.cursor })
  expect([first, second]).toMatchObject([
    { pullRequests: { length: 3 }, hasMore: true },
    { pullRequests: { length: 1 }, hasMore: false },
  ])
  const on = (installation: string) => ({ key: 'repo', repos: [{ owner: 'ada', name: 'app', installation }] })
  const { counts } = await provider.countPullRequests({
    providerId,
    scopes: [{ key: 'mine', criteria }, on('https://two.example.com')],
  })
  expect(counts).toMatchObject([
    { key: 'mine', count: 4 },
    { key: 'repo', count: 3 },
  ])

  const asked = hosts.requests.length
  expect(await provider.countPullRequests({ providerId, scopes: [on('https://three.example.com')] })).toEqual({
    counts: [],
    warnings: [],
    refused: true,
  })
  expect(await provider.searchPullRequests({ request: { providerId, org: 'a" is:public' } })).toMatchObject({
    refusalReason: 'scope values would be dropped after sanitizing (a" is:public)',
  })
  await provider.cancelPullRequestSearch('early')
  expect(await provider.searchPullRequests({ ...options, readId: 'early' })).toMatchObject({ cancelled: true })
  expect(hosts.requests).toHaveLength(asked)

  hosts.intercept('two.example.com', 'hang')
  const hanging = provider.searchPullRequests({ ...options, readId: 'late' })
  await vi.waitFor(() => expect(hosts.requests.length).toBeGreaterThan(asked))
  await provider.cancelPullRequestSearch('late')
  expect(await hanging).toMatchObject({ cancelled: true })

  const askedOfTwo = () => hosts.requestsTo('two.example.com')
  const before = askedOfTwo().length
  const ofIssues = provider.searchIssues({ ...options, readId: 'issues' })
  await vi.waitFor(() => expect(askedOfTwo().length).toBeGreaterThan(before))
  await provider.cancelIssueSearch('issues')
  expect(await ofIssues).toMatchObject({ cancelled: true })
  // The host is spared what nobody waits for.
  await vi.waitFor(() => expect(askedOfTwo().at(-1)).toMatchObject({ wasGivenUp: true }))
})

test('one item is read by its address; a failure is never taken for an item that is gone', async () => {
  const { provider, hosts, github, pullRequest, reads } = await start()
  github.addCheck(pullRequest, { conclusion: 'FAILURE', log: 'boom' })
  const issue = github.addIssue('ada/app', { author: 'ada', title: 'Bug' })
  const lookup = { providerId: 'github', url: 'https://github.com/ada/app/pull/1' } as const
  const row = await provider.getPullRequest(lookup)
  expect(row?.pullRequest).toMatchObject({
    title: 'Hub',
    state: 'open',
    authoredByMe: true,
    checks: 'failure',
    mergeQueue: { status: 'none' },
  })
  const targets = [{ key: 'test', owner: 'ada', repo: 'app', checkRunId: row?.pullRequest.failedChecks?.[0]?.id ?? '' }]
  expect((await reads.getPullRequestCheckLogs({ providerId: 'github', targets })).logs).toMatchObject([
    { text: 'boom' },
  ])
  expect(await provider.resolveProviderItem({ providerId: 'github', ref: `ada/app#${issue.number}` })).toMatchObject({
    issue: { title: 'Bug', githubIssueNodeId: issue.id },
  })
  expect(
    await provider.resolveProviderItem({ providerId: 'gitlab', ref: 'https://gitlab.com/ada/lab/-/merge_requests/1' }),
  ).toMatchObject({ pullRequest: { title: 'Lab' } })
  expect(await provider.getPullRequest({ ...lookup, url: 'https://github.com/ada/app/pull/99' })).toBeNull()

  hosts.intercept('github.com', 'cut')
  expect(await reads.getPullRequest(lookup, { forceRefresh: true })).toEqual(row)
  await expect(provider.getPullRequest({ ...lookup, url: 'https://github.com/ada/app/pull/98' })).rejects.toThrow(
    'GitHub could not be read',
  )
  await expect(
    reads.getPullRequest({ ...lookup, providerId: 'bitbucket' }, { identityOnly: true }),
  ).rejects.toMatchObject({ name: 'IdentityUnavailableError' })
})
