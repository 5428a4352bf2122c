import { describe, expect, test } from 'vitest'
import { type AzureDevOpsOptions, createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { signInPage } from '#test/kit/hosts/stand-in.ts'
import { startConnected } from '../testing/connected.ts'

const bob = { name: 'Bob Builder' }
const app = { owner: 'acme', project: 'My Web', repo: 'app' }
const appPath = 'acme/My Web/app'
const titlesOf = ({ items }: { items: { title: string }[] }) => items.map(({ title }) => title).sort()

const kinds = [
  { name: 'the cloud service, with a token for one organization', options: undefined, address: 'acme' },
  {
    name: "an old server's root",
    options: { server: 'https://tfs.example.com/tfs', maxVersion: 5.1 },
    address: 'https://tfs.example.com/tfs',
  },
  {
    name: "a server's collection",
    options: { server: 'https://tfs.example.com/tfs' },
    address: 'https://tfs.example.com/tfs/acme',
  },
]

async function start(
  options: AzureDevOpsOptions | undefined,
  address: string,
  grant = address.endsWith('acme') ? 'acme' : undefined,
) {
  const azure = createAzureDevOps(options)
  azure.addRepository(appPath)
  const world = await startConnected([azure])
  const providerId = options ? ('azure-devops-server' as const) : ('azureDevOps' as const)
  const token = azure.addToken('the-token', { organization: grant })
  const connectionId = await world.connect(providerId, token, options ? address : `https://dev.azure.com/${address}`)
  return Object.assign(world, { azure, on: { providerId, connectionId } })
}

describe.each(kinds)('on $name', ({ options, address }) => {
  test("a sweep finds the person's pull requests once each, those asked of their team too", async () => {
    await using t = await start(options, address)
    const { me } = t.azure
    const team = t.azure.addGroup('Web team', [me])
    for (let n = 0; n < 205; n++) t.azure.addPullRequest(appPath, { title: 'mine', reviewers: [{ person: me }] })
    t.azure.addPullRequest('acme/Tools/cli', { title: 'asked', author: bob, reviewers: [{ person: me }] })
    t.azure.addPullRequest(appPath, { title: 'asked of the team', author: bob, reviewers: [{ person: team }] })
    t.azure.addPullRequest(appPath, { title: 'approved', author: bob, reviewers: [{ person: me, vote: 10 }] })
    t.azure.addPullRequest(appPath, { title: "Bob's", author: bob })
    t.azure.addPullRequest(appPath, { title: 'merged', status: 'completed' })

    const sweep = await t.service.sweepPullRequests({ targets: [t.on] })
    expect(sweep).toMatchObject({ warnings: [], page: { allPages: true } })
    expect(titlesOf(sweep)).toEqual(['approved', 'asked', 'asked of the team', ...Array(205).fill('mine')])
    expect(sweep.items.filter(({ authoredByMe }) => authoredByMe)).toHaveLength(205)
    expect(sweep.items.find(({ title }) => title === 'asked of the team')).toMatchObject({
      reviewRequests: [{ isMyGroup: true }],
      refs: { head: { url: t.azure.repositoryUrl(t.azure.repositories[0]!) } },
    })
    const requested = await t.service.listPullRequestsPage({
      ...t.on,
      filters: ['review-requested'],
      itemsPerPage: 1000,
    })
    expect(titlesOf(requested).filter((title) => title !== 'mine')).toEqual(['asked', 'asked of the team'])
  })

  test('own work items are open or closed by their state category, page after page', async () => {
    await using t = await start(options, address)
    t.azure.addProject('acme/Tools', { types: { Story: { Offen: 'Proposed', Erledigt: 'Completed' } } })
    for (const state of ['Offen', 'Offen', 'Offen', 'Erledigt'])
      t.azure.addWorkItem('acme/Tools', { type: 'Story', state, title: state })
    t.azure.addWorkItem('acme/My Web', { state: 'Resolved', title: 'Resolved' })
    t.azure.addWorkItem('acme/My Web', { author: bob, assignee: bob })

    const first = await t.service.listIssuesPage({ ...t.on, itemsPerPage: 2 })
    const second = await t.service.listIssuesPage({ ...t.on, itemsPerPage: 2, cursor: first.cursor })
    expect([titlesOf(first), titlesOf(second), second.hasMore]).toEqual([
      ['Offen', 'Resolved'],
      ['Offen', 'Offen'],
      false,
    ])
    expect(first.items.every(({ closed, viewer, assignees }) => !closed && viewer?.id === assignees?.[0]?.id)).toBe(
      true,
    )
    expect((await t.service.listIssuesPage({ ...t.on, state: 'closed' })).items).toMatchObject([
      { title: 'Erledigt', closed: true },
    ])
    const ofRepository = await t.service.listIssuesPage({
      ...t.on,
      repos: [{ namespace: 'acme', name: 'My Web/_git/app' }],
    })
    expect(ofRepository.items).toHaveLength(2)
  })

  test('an unchanged item has the same etag from its cheap read, and a vote or a new title changes it', async () => {
    await using t = await start(options, address)
    const reviewers = [{ person: bob, isRequired: true, vote: 0 }]
    const pullRequest = t.azure.addPullRequest(appPath, { reviewers, description: 'x'.repeat(500) })
    const workItem = t.azure.addWorkItem('acme/My Web', { fields: { 'System.Description': '<p>Why</p>' } })
    const target = (etag?: string) => [{ ...app, key: 'one', number: 1, etag }]
    const readPullRequest = async (etag?: string) =>
      (
        await t.service.getPullRequestsBatch({
          ...t.on,
          targets: target(etag),
          etagIncludes: ['mergeable', 'reviewDecision'],
        })
      ).items[0]!
    const readIssue = async (etag?: string) =>
      (await t.service.getIssuesBatch({ ...t.on, targets: target(etag) })).items[0]!

    const [{ etag }, issue] = await Promise.all([readPullRequest(), readIssue()])
    expect(issue.issue).toMatchObject({ body: '<p>Why</p>', url: t.azure.workItemUrl(workItem) })
    expect(await readPullRequest(etag)).toMatchObject({ unchanged: true })
    expect(await readIssue(issue.etag)).toMatchObject({ unchanged: true })

    reviewers[0]!.vote = 10
    const approved = await readPullRequest(etag)
    expect(approved.pullRequest?.reviewDecision).toBe('APPROVED')
    pullRequest.title = 'Better'
    expect((await readPullRequest(approved.etag)).pullRequest?.title).toBe('Better')
    t.azure.workItems.length = 0
    expect(await readIssue(issue.etag)).toEqual({ key: 'one' })
  })

  test('a branch and a commit find their pull request, and a remote its repository', async () => {
    await using t = await start(options, address)
    const { branch, headSha, repository } = t.azure.addPullRequest(appPath)
    t.azure.addPullRequest(appPath, { branch, fork: t.azure.addRepository('acme/Forks/app') })

    const ofBranch = await t.service.getPullRequestsForBranches({ ...t.on, targets: [{ ...app, key: 'b', branch }] })
    expect(ofBranch.items).toMatchObject([{ pullRequests: [{ id: '1', authoredByMe: true }], truncated: false }])
    const ofCommits = await t.service.getPullRequestsForCommits({
      ...t.on,
      repository: app,
      shas: [headSha, 'c'.repeat(40)],
    })
    expect(ofCommits.items.map(({ pullRequest }) => pullRequest?.id)).toEqual(['1', undefined])
    expect(await t.service.resolveRepository({ ...t.on, remoteUrl: t.azure.repositoryUrl(repository) })).toMatchObject({
      resolution: { status: 'resolved', identity: { owner: 'acme', project: 'My Web', name: 'app', renamed: false } },
    })
    expect((await t.service.listRepos(t.on)).items.map(({ project }) => project)).toEqual(['My Web', 'Forks'])
    expect((await t.service.listProjects(t.on)).items[0]).toMatchObject({ org: 'acme', name: 'My Web' })
  })

  test('many projects take no more requests than one', async () => {
    await using t = await start(options, address)
    const read = async () => {
      t.hosts.requests.length = 0
      const rows = [
        await t.service.sweepPullRequests({ targets: [t.on] }),
        await t.service.listIssuesPage(t.on),
        await t.service.listRepos({ ...t.on, org: 'acme' }),
      ]
      return [t.hosts.requests.length, ...rows.map(({ items }) => items.length)]
    }
    t.azure.addPullRequest(appPath)
    t.azure.addWorkItem('acme/My Web')
    await read()
    const [few] = await read()
    for (let n = 0; n < 30; n++) t.azure.addProject(`acme/Project ${n}`)
    t.azure.addWorkItem('acme/Project 7', { type: 'Bug' })
    t.azure.addWorkItem('acme/Project 7', { type: 'Bug', state: 'Closed' })
    await read()
    expect(await read()).toEqual([few, 1, 2, 1])
  })

  test('a project that fails is named, and leaves the others whole, where they are asked one by one', async () => {
    await using t = await start(options, address)
    t.hosts.intercept(({ url }) => /\/acme\/_apis\/git\/pullRequests/i.test(url.pathname), { status: 404 })
    t.azure.addPullRequest(appPath)
    t.azure.addPullRequest('acme/Tools/cli')
    t.hosts.intercept('/Tools/', { status: 500 })
    expect(await t.service.sweepPullRequests({ targets: [t.on] })).toMatchObject({
      items: [{ id: '1' }],
      incompleteProviderIds: [t.on.providerId],
      warnings: [{ scope: { projectId: 'Tools' } }],
    })
  })
})

describe('the cloud service', () => {
  test.each([
    { fault: { status: 401 }, kind: 'auth' },
    { fault: { ...signInPage, status: 203 }, kind: 'auth' },
    { fault: { status: 429 }, kind: 'rate-limit' },
    { fault: { status: 500 }, kind: 'other' },
  ])('never looks empty when it fails, and its warning holds no token: $kind', async ({ fault, kind }) => {
    await using t = await start(undefined, 'acme')
    await t.service.sweepPullRequests({ targets: [t.on] })
    t.hosts.intercept('acme', fault)
    for (const answer of [
      await t.service.sweepPullRequests({ targets: [t.on] }),
      await t.service.listIssuesPage(t.on),
    ]) {
      expect(answer).toMatchObject({ items: [], fetchFailed: true })
      expect(answer.warnings.map((warning) => warning.kind)).toContain(kind)
      expect(JSON.stringify(answer)).not.toContain('the-token')
    }
  })

  test('refuses a token that it takes for an anonymous visitor', async () => {
    await using t = await start(undefined, 'acme')
    t.hosts.intercept('ConnectionData', { json: { authorizedUser: { id: 'a', providerDisplayName: 'Anonymous' } } })
    await expect(t.connect('azureDevOps', 'wrong', 'https://dev.azure.com/acme')).rejects.toThrow('rejected')
  })

  test("reads each of two people's items with their own token", async () => {
    await using t = await start(undefined, 'acme')
    t.azure.addPullRequest(appPath, { title: "Ada's" })
    t.azure.addPullRequest(appPath, { title: "Bob's", author: bob })
    const connectionId = await t.connect(
      'azureDevOps',
      t.azure.addToken('of-bob', { person: bob }),
      'https://dev.azure.com/acme',
    )
    const lists = await Promise.all([t.on, { ...t.on, connectionId }].map((on) => t.service.listPullRequestsPage(on)))
    expect(lists.map(titlesOf)).toEqual([["Ada's"], ["Bob's"]])
  })
})

describe('a server', () => {
  const server = { server: 'https://tfs.example.com/tfs' }

  test.each([
    { collection: 'DefaultCollection', remote: 'Other/Web/_git/app' },
    { collection: 'Team', remote: 'Team/Web/_git/app' },
    { collection: 'Team', remote: 'Team/_git/Web' },
  ])(
    'finds that a token refused by its root holds for $collection, with $remote open',
    async ({ collection, remote }) => {
      const azure = createAzureDevOps(server)
      azure.addWorkItem(`${collection}/Web`)
      azure.addWorkItem('Secret/Web')
      await using world = await startConnected([azure], { openRemotes: [`${azure.baseUrl}/${remote}`] })
      const connect = (organization: string) =>
        world.connect('azure-devops-server', azure.addToken(organization, { organization }), azure.baseUrl)

      await expect(connect('Secret')).rejects.toThrow('rejected')
      const on = { providerId: 'azure-devops-server', connectionId: await connect(collection) } as const
      expect(await world.service.listIssuesPage(on)).toMatchObject({ items: [{ id: '1' }], warnings: [] })
    },
  )

  test('places a repository whose address has no project, and does not call it missing while it cannot', async () => {
    await using t = await start(server, server.server)
    t.azure.addPullRequest('acme/Solo/Solo')
    const read = () =>
      t.service.getPullRequestsBatch({
        ...t.on,
        targets: [{ key: 'k', owner: 'tfs', project: 'acme', repo: 'Solo', number: 1 }],
      })

    const end = t.hosts.intercept('projectCollections', { status: 503 })
    expect(await read()).toMatchObject({ items: [], fetchFailed: true })
    end()
    expect((await read()).items).toMatchObject([
      { pullRequest: { repository: { owner: 'acme' }, project: { name: 'Solo' } } },
    ])
    expect(await t.service.resolveRepository({ ...t.on, remoteUrl: `${server.server}/acme/_git/Solo` })).toMatchObject({
      resolution: { status: 'resolved', identity: { owner: 'acme', project: 'Solo', renamed: false } },
    })
  })

  test('searches and counts work items in one collection, and says which to choose', async () => {
    await using t = await start(server, server.server)
    for (const title of ['Crash on start', 'Crash on exit', 'Slow']) t.azure.addWorkItem('acme/My Web', { title })
    t.azure.addProject('other/Web')
    const criteria = { text: 'crash', relationships: ['assigned' as const] }

    expect(titlesOf(await t.service.searchIssuesPage({ ...t.on, org: 'acme', criteria }))).toEqual([
      'Crash on exit',
      'Crash on start',
    ])
    const counts = await t.service.countIssues({
      ...t.on,
      scopes: [
        { key: 'acme', org: 'acme', criteria },
        { key: 'all', criteria },
      ],
    })
    expect(counts.items).toMatchObject([{ key: 'acme', count: 2 }])
    expect(counts.warnings[0]?.message).toContain('the account can see 2 collections')
  })

  test('pages a pull request search from the rows of its first page', async () => {
    await using t = await start(server, server.server)
    for (let n = 1; n <= 5; n++) t.azure.addPullRequest(n % 2 ? appPath : 'acme/Tools/cli', { isDraft: n === 3 })
    const query = { ...t.on, org: 'acme', criteria: { draft: false }, itemsPerPage: 2 }

    const first = await t.service.searchPullRequestsPage(query)
    t.azure.addPullRequest(appPath)
    const second = await t.service.searchPullRequestsPage({ ...query, cursor: first.cursor })
    expect([...first.items, ...second.items].map(({ id }) => id)).toEqual(['5', '4', '2', '1'])
    expect(second.hasMore).toBe(false)
    const scopes = [{ key: 'k', repos: [{ namespace: 'acme', project: 'Tools', name: 'cli' }] }]
    expect((await t.service.countPullRequests({ ...t.on, scopes })).items).toMatchObject([{ count: 2 }])
  })
})
