import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { createBitbucketCloud } from '#test/kit/hosts/bitbucket-cloud/bitbucket-cloud.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { withGitOverHttp } from '#test/kit/hosts/git-over-http.ts'
import { createRepository } from '#test/kit/repositories.ts'
import { createBitbucketServer } from '#test/kit/hosts/bitbucket-server/bitbucket-server.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import { createJira } from '#test/kit/hosts/jira/jira.ts'
import { createLinear } from '#test/kit/hosts/linear/linear.ts'
import { basicAuthorization, type StandIn } from '#test/kit/hosts/stand-in.ts'
import { createTrello } from '#test/kit/hosts/trello/trello.ts'
import { openProviderPage } from './testing/provider-page.ts'

type Host = [standIn: StandIn, domain: string, pat: string]

function azure(server?: string): Host {
  const host = createAzureDevOps({ server })
  host.addPullRequest('acme/Web/app', { title: 'Item' })
  host.addWorkItem('acme/Web', { title: 'Item' })
  return [host, server ? host.baseUrl : `${host.baseUrl}/acme`, host.addToken('token')]
}

function jira(server?: string): Host {
  const host = createJira({ server })
  host.addIssue('AB-1', { summary: 'Item' })
  return [host, host.url, host.token]
}

const hostsWithOneItem: Partial<Record<ProviderId, () => Host>> = {
  azure,
  azureDevopsServer: () => azure('https://tfs.example.com/tfs'),
  jira,
  jiraServer: () => jira('https://jira.example.com/jira'),
  gitlabSelfHosted() {
    const host = new GitLabStandIn('https://git.example.com/lab')
    host.addMergeRequest('acme/web/app', { title: 'Item', author: 'ada' })
    host.addIssue('acme/web/app', { title: 'Item', author: 'ada' })
    return [host, host.url, host.addToken('token', 'ada')]
  },
  bitbucket() {
    const host = createBitbucketCloud()
    host.addPullRequest('acme/app', { title: 'Item' })
    return [host, 'bitbucket.org', host.token]
  },
  bitbucketServer() {
    const host = createBitbucketServer()
    host.addPullRequest('ACME/app', { title: 'Item' })
    return [host, 'https://git.example.com/bitbucket', host.token]
  },
  linear() {
    const host = createLinear()
    host.addIssue('ENG-1', { title: 'Item' })
    return [host, 'linear.app', host.token]
  },
  trello() {
    const host = createTrello()
    host.addCard('Board', { name: 'Item' })
    return [host, 'trello.com', host.token]
  },
}

test.each(Object.keys(hostsWithOneItem) as ProviderId[])(
  'what %s lists is found again by its address',
  async (providerId) => {
    const [standIn, domain, pat] = hostsWithOneItem[providerId]!()
    const { provider, connect } = await openProviderPage([standIn])
    await connect(providerId, domain, pat)
    const lists = await Promise.all([
      provider.listAllPullRequests(),
      provider.listAllIssues(),
      provider.listAllVisibleIssues(),
      provider.listOrgs(),
    ])
    expect(lists.flatMap(({ warnings }) => warnings)).toEqual([])
    const items = [
      ...lists[0].pullRequests.map(({ pullRequest }) => pullRequest),
      ...lists[1].issues.map(({ issue }) => issue),
    ]
    expect(items).not.toEqual([])
    for (const { url } of items) {
      const row = await provider.resolveProviderItem({ providerId, ref: url })
      expect(row && ('issue' in row ? row.issue : row.pullRequest)).toMatchObject({ url, title: 'Item' })
    }
  },
)

const people = ['author', 'assignees', 'assignee', 'reviewers', 'participants', 'avatarUrl']

test.each<[ProviderId, items: number, details: string[]]>([
  [
    'azure',
    2,
    ['reviewers', 'labels', 'lastMergeSourceCommit', 'System.AssignedTo', 'System.CreatedBy', 'System.Tags'],
  ],
  [
    'gitlabSelfHosted',
    2,
    [...people, 'milestone', 'labels', 'approvedBy', 'headPipeline', 'diffRefs', 'userNotesCount'],
  ],
  ['bitbucket', 1, [...people, 'closed_by', 'commit', 'comment_count', 'draft', 'links.avatar']],
  ['bitbucketServer', 1, ['reviewers', 'participants', 'properties', 'draft', 'displayName', 'emailAddress']],
  ['jira', 1, ['summary', 'assignee', 'creator', 'issuetype', 'votes', 'labels', 'priority']],
  ['linear', 1, ['creator', 'project', 'cycle']],
  ['trello', 1, ['dateLastActivity', 'idShort']],
])('the items of %s are listed without the details that it may leave out', async (providerId, items, details) => {
  const [standIn, domain, pat] = hostsWithOneItem[providerId]!()
  const { provider, connect, hosts } = await openProviderPage([standIn])
  await connect(providerId, domain, pat)
  hosts.intercept(
    () => true,
    async (_, usual) => {
      const answer = await usual()
      const text = JSON.stringify(answer.json)
      // GraphQL answers null for what REST leaves out.
      const none = text?.startsWith('{"data"') ? null : undefined
      return { ...answer, json: text && JSON.parse(text, (name, value) => (details.includes(name) ? none : value)) }
    },
  )
  await provider.refresh()
  const [{ pullRequests, ...ofPullRequests }, { issues, ...ofIssues }] = await Promise.all([
    provider.listAllPullRequests(),
    provider.listAllIssues(),
  ])
  expect([...ofPullRequests.warnings, ...ofIssues.warnings]).toEqual([])
  expect([...pullRequests, ...issues]).toHaveLength(items)
})

test.each<[ProviderId, field: string]>([
  ['azure', 'createdBy'],
  ['bitbucket', 'destination'],
  ['bitbucketServer', 'toRef'],
  ['jira', 'updated'],
])('an item of %s that cannot be read costs the others nothing', async (providerId, field) => {
  const [standIn, domain, pat] = hostsWithOneItem[providerId]!()
  const { provider, connect, hosts } = await openProviderPage([standIn])
  await connect(providerId, domain, pat)
  hosts.intercept('', async (_, usual) => {
    const answer = await usual()
    const { values, value, issues } = answer.json as Record<string, object[]>
    const rows = values ?? value ?? issues
    const [row] = rows?.filter((each) => field in each || field in ((each as { fields?: object }).fields ?? {})) ?? []
    if (row) rows!.push(JSON.parse(JSON.stringify(row), (name, member) => (name === field ? undefined : member)))
    return answer
  })
  await provider.refresh()
  const lists = await Promise.all([provider.listAllPullRequests(), provider.listAllIssues()])
  expect(lists.flatMap(({ warnings }) => warnings.map(({ kind }) => kind))).toEqual(['unreadable-items'])
  expect([...lists[0].pullRequests, ...lists[1].issues]).toHaveLength(providerId === 'azure' ? 2 : 1)
})

test('Bitbucket is paced, and a review in a repository that was not added follows after the sweep', async () => {
  const bitbucket = createBitbucketCloud()
  // Each takes a request.
  for (let n = 0; n < 10; n++) bitbucket.addRepository(`workspace-${n}/app`)
  bitbucket.addPullRequest('acme/app', { title: 'Mine' })
  bitbucket.addPullRequest('acme/other', {
    title: 'Review',
    author: { name: 'grace' },
    reviewers: [{ person: bitbucket.me }],
  })
  const { provider, connect, hosts, root } = await openProviderPage([bitbucket])
  await connect('bitbucket', 'bitbucket.org', bitbucket.token)
  const listTitles = async () =>
    (await provider.listAllPullRequests()).pullRequests.map(({ pullRequest }) => pullRequest.title)
  await vi.waitFor(async () => expect(await listTitles()).toEqual(['Mine', 'Review']))

  const asked = hosts.requests.length
  await root.providerData.reads.listAllPullRequestsComplete({ forceRefresh: true })
  expect([await listTitles(), hosts.requests.length]).toEqual([['Mine', 'Review'], asked])
  bitbucket.addPullRequest('acme/app', { title: 'New' })
  await provider.refresh()
  expect((await listTitles()).sort()).toEqual(['Mine', 'New', 'Review'])
})

test('in a Bitbucket repository that was added and that the account does not list, my pull requests are found', async () => {
  using repository = await createRepository()
  await repository.git('remote', 'add', 'origin', 'https://bitbucket.org/other/library.git')
  const bitbucket = createBitbucketCloud()
  bitbucket.addRepository('acme/app')
  bitbucket.addRepository('other/library', { role: 'none' })
  bitbucket.addPullRequest('other/library', { title: 'Mine' })
  const review = { author: { name: 'grace' }, reviewers: [{ person: bitbucket.me }] }
  bitbucket.addPullRequest('other/library', { title: 'Review', ...review })
  const { provider, connect, app } = await openProviderPage([bitbucket])
  const { id } = await app.addRepo({ path: repository.path })
  await app.updateRepo(id, { trusted: true })
  await connect('bitbucket', 'bitbucket.org', bitbucket.token)
  const listTitles = async () =>
    (await provider.listAllPullRequests()).pullRequests.map(({ pullRequest }) => pullRequest.title).sort()
  await vi.waitFor(async () => expect(await listTitles()).toEqual(['Mine', 'Review']))
  bitbucket.addPullRequest('other/library', { title: 'Later', ...review })
  await provider.refresh()
  expect(await listTitles()).toEqual(['Later', 'Mine', 'Review'])
})

test('when the search for reviews fails in the background, the next Bitbucket list says that it has a gap', async () => {
  const bitbucket = createBitbucketCloud()
  bitbucket.addPullRequest('acme/app', { title: 'Mine' })
  const { provider, connect, hosts, root } = await openProviderPage([bitbucket])
  await connect('bitbucket', 'bitbucket.org', bitbucket.token)
  const mend = hosts.intercept('/acme/app/pullrequests', { status: 400 })
  const sweep = () =>
    root.providerData.reads.listAllPullRequestsComplete({ forceRefresh: true, readPacedProviders: true })
  await vi.waitFor(async () =>
    expect(await sweep()).toMatchObject({
      pullRequests: { length: 1 },
      incompleteProviderIds: ['bitbucket'],
      warnings: [{ providerId: 'bitbucket' }],
    }),
  )
  mend()
  await provider.retryFailedPullRequests()
  const mended = await sweep()
  expect([mended.incompleteProviderIds, mended.warnings]).toEqual([undefined, []])
})

test.each([
  ['jira', 'AB'],
  ['jiraServer', 'AB'],
  ['azure', 'Web'],
  ['azureDevopsServer', 'Web'],
] as const)('a project that %s lists can be used as a filter', async (providerId, key) => {
  const [standIn, domain, pat] = hostsWithOneItem[providerId]!()
  const { provider, connect } = await openProviderPage([standIn])
  await connect(providerId, domain, pat)
  const { projects, warnings } = await provider.listProviderProjects({ providerId })
  expect([projects, warnings]).toMatchObject([[{ providerId, project: key }], []])
  const { org, project } = projects[0]!
  const list = await (key === 'AB'
    ? provider.listAllIssues({ filter: { providerId, org, project } })
    : provider.listAllPullRequests({ filter: { providerId, org, project, repo: 'app' }, visibility: 'repository' }))
  expect([list.warnings, 'issues' in list ? list.issues : list.pullRequests]).toMatchObject([[], { length: 1 }])
})

test('the private repository of a pull request is cloned with the token that lists it', async () => {
  using served = temporaryFolder()
  using repository = await createRepository({ 'secret.txt': '' })
  await repository.git('clone', '--bare', '.', join(served.path, 'acme/app.git'))
  const bitbucket = createBitbucketCloud()
  bitbucket.addPullRequest('acme/app')
  const authorization = basicAuthorization(`x-bitbucket-api-token-auth:${bitbucket.token.split(':').at(-1)}`)
  const access = { root: served.path, authorization, hostName: 'bitbucket.org' }
  const { provider, connect, root } = await openProviderPage([withGitOverHttp(bitbucket, access)])
  await connect('bitbucket', 'bitbucket.org', bitbucket.token)
  const [row] = (await provider.listAllPullRequests()).pullRequests
  // The second is what Bitbucket gives to copy.
  for (const url of [row!.pullRequest.baseRepoCloneHttps!, 'https://ada@bitbucket.org/acme/app.git']) {
    const parentPath = join(served.path, String(url.length))
    expect(readdirSync(await root.git.cloneRepo({ url, parentPath }, 'user'))).toContain('secret.txt')
  }
})

test('the sign-in in an address is kept and used, and stands on no command line', async () => {
  using served = temporaryFolder()
  using repository = await createRepository({ 'secret.txt': '' })
  await repository.git('clone', '--bare', '.', join(served.path, 'acme/app.git'))
  const access = { root: served.path, authorization: basicAuthorization('ada:to"ken'), hostName: 'bitbucket.org' }
  const trace = join(served.path, 'trace')
  vi.stubEnv('GIT_TRACE', trace)
  onTestFinished(() => void vi.unstubAllEnvs())
  const { root, app } = await openProviderPage([withGitOverHttp(createBitbucketCloud(), access)])
  const url = 'https://ada:to%22ken@bitbucket.org/acme/app.git'
  const path = await root.git.cloneRepo({ url, parentPath: join(served.path, 'clones') }, 'user')
  expect(await repository.git('-C', path, 'config', 'remote.origin.url')).toBe(url)
  const { id } = await app.addRepo({ path })
  await app.updateRepo(id, { trusted: true })
  expect(await root.git.fetchRepoRemotes([id], 'unattended')).toMatchObject([{ ok: true }])
  const lines = readFileSync(trace, 'utf8').split('\n')
  expect(lines.filter((line) => line.includes('git-remote-https')).length).toBeGreaterThan(1)
  expect(lines.filter((line) => /to(?:%22|")ken/.test(line))).toEqual([])
})

test('of a private repository and a fork that is gone, only the fork is told to have failed', async () => {
  using served = temporaryFolder()
  using repository = await createRepository()
  await repository.git('clone', '--bare', '.', join(served.path, 'acme/app.git'))
  const bitbucket = createBitbucketCloud()
  const authorization = basicAuthorization(`x-bitbucket-api-token-auth:${bitbucket.token.split(':').at(-1)}`)
  const access = { root: served.path, authorization, hostName: 'bitbucket.org' }
  const { connect, root, app } = await openProviderPage([withGitOverHttp(bitbucket, access)])
  await connect('bitbucket', 'bitbucket.org', bitbucket.token)
  await repository.git('remote', 'add', 'origin', 'https://bitbucket.org/acme/app.git')
  await repository.git('remote', 'add', 'fork', 'https://bitbucket.org/ada/app.git')
  const { id } = await app.addRepo({ path: repository.path })
  await app.updateRepo(id, { trusted: true })
  expect(await root.git.fetchRepoRemotes([id], 'unattended')).toMatchObject([{ ok: false, failedRemotes: ['fork'] }])
})
