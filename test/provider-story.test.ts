import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createAzureDevOps } from './kit/hosts/azure-devops/azure-devops.ts'
import { createBitbucketCloud } from './kit/hosts/bitbucket-cloud/bitbucket-cloud.ts'
import { createBitbucketServer } from './kit/hosts/bitbucket-server/bitbucket-server.ts'
import { withGitOverHttp } from './kit/hosts/git-over-http.ts'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { GitLabStandIn } from './kit/hosts/gitlab/gitlab.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { createJira } from './kit/hosts/jira/jira.ts'
import { createLinear } from './kit/hosts/linear/linear.ts'
import { basicAuthorization, type StandIn } from './kit/hosts/stand-in.ts'
import { createTrello } from './kit/hosts/trello/trello.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClientAt } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

interface Host {
  /**
   * The domain is what a person would type, so it may be a bare name such as linear.app or a full
   * address with a path. The token may hold a user name before a colon.
   */
  providerId: ProviderId
  standIn: StandIn
  domain: string
  pat: string
}

/** Each host holds one item of Ada's, whose title is the provider's id. */
function seedHosts() {
  const all: Host[] = []
  const add = (providerId: ProviderId, standIn: StandIn, domain: string, pat: string) =>
    all.push({ providerId, standIn, domain, pat })

  // The pull requests of these two are handed back along with their hosts, because the merges
  // later need their numbers, ids and commits.
  const [github, enterprise] = (['github', 'githubEnterprise'] as const).map((title) => {
    const host = new GitHubStandIn(title === 'github' ? undefined : 'https://github.example.com')
    const pullRequest = host.addPullRequest('ada/app', { title, author: 'ada' })
    // The ending keeps the tokens apart: without it, the one for github would be contained in the
    // one for githubEnterprise, and the search by substring at the end would mix up the two hosts.
    // GitLab's and Azure's tokens are built the same way.
    add(title, host, host.origin, host.addToken(`token-of-${title}-ada`, 'ada'))
    return { host, pullRequest }
  })
  for (const title of ['gitlab', 'gitlabSelfHosted'] as const) {
    const host = new GitLabStandIn(title === 'gitlab' ? undefined : 'https://gitlab.example.com/lab')
    host.addMergeRequest('ada/app', { title, author: 'ada' })
    add(title, host, host.url, host.addToken(`token-of-${title}-ada`, 'ada'))
  }
  for (const title of ['azure', 'azureDevopsServer'] as const) {
    const host = createAzureDevOps(title === 'azure' ? {} : { server: 'https://tfs.example.com/tfs' })
    host.addPullRequest('acme/Web/app', { title })
    // In the cloud the organization is part of the address, so acme is appended there. The
    // server's address is used as it is.
    add(title, host, title === 'azure' ? `${host.baseUrl}/acme` : host.baseUrl, host.addToken(`token-of-${title}-ada`))
  }
  // Jira calls the title of an issue its summary, so the provider's id goes there.
  for (const summary of ['jira', 'jiraServer'] as const) {
    const host = createJira(summary === 'jira' ? {} : { server: 'https://jira.example.com/jira' })
    host.addIssue('AB-1', { summary })
    add(summary, host, host.url, host.token)
  }
  const [bitbucket, dataCenter, linear, trello] = [
    createBitbucketCloud(),
    createBitbucketServer(),
    createLinear(),
    createTrello(),
  ]
  bitbucket.addPullRequest('acme/app', { title: 'bitbucket' })
  add('bitbucket', bitbucket, 'bitbucket.org', bitbucket.token)
  dataCenter.addPullRequest('ACME/app', { title: 'bitbucketServer' })
  add('bitbucketServer', dataCenter, 'https://git.example.com/bitbucket', dataCenter.token)
  linear.addIssue('ENG-1', { title: 'linear' })
  add('linear', linear, 'linear.app', linear.token)
  trello.addCard('Board', { name: 'trello' })
  add('trello', trello, 'trello.com', trello.token)
  return { all, github: github!, enterprise: enterprise! }
}

test('with no account, every kind of host is connected, read, written to, kept over a restart and disconnected', async () => {
  const { all, github, enterprise } = seedHosts()
  // This file is the proof of the clone below. The bare copy lies under ada/app.git, so that its
  // path matches the repository's address on GitHub.
  using repository = await createRepository({ 'secret.txt': 'private\n' })
  using served = temporaryFolder()
  await repository.git('clone', '--bare', '.', join(served.path, 'ada/app.git'))
  // Git has to present the token registered for GitHub, as the password of a fixed user name.
  const gitAccess = { root: served.path, authorization: basicAuthorization('x-access-token:token-of-github-ada') }
  await using hosts = await startHosts(
    all.map(({ standIn }) => (standIn === github.host ? withGitOverHttp(standIn, gitAccess) : standIn)),
  )
  await using server = await startServer({ env: hosts.env })
  const { provider, git } = await pageClientAt(server.signInAddress)
  // Sorted once here, as the lists compared with it are sorted too. The order in which hosts were
  // seeded or answer then plays no part.
  const ids = all.map(({ providerId }) => providerId).sort()
  const register = ({ providerId, domain, pat }: Host) =>
    provider.registerSelfHosted({ providerId, domain, pat, expectedAccountId: 'local' })
  const listConnected = async () => (await provider.listProviders()).filter(({ connected }) => connected)
  /** The titles that are listed, with the warnings, of which there should be none. */
  async function listTitles(forceSync = false) {
    // The rest of each answer is kept for its warnings, which are appended after the titles. A
    // single warning therefore breaks the comparison and shows its text.
    const [{ pullRequests, ...one }, { issues, ...other }] = await Promise.all([
      provider.listAllPullRequests({ forceSync }),
      provider.listAllIssues({ forceSync }),
    ])
    const titles = [...pullRequests.map(({ pullRequest }) => pullRequest), ...issues.map(({ issue }) => issue)].map(
      ({ title }) => title,
    )
    return [...titles.sort(), ...one.warnings, ...other.warnings]
  }

  // Before anything is connected, the server must not have sent a single request to a host.
  expect([await listConnected(), await listTitles(), hosts.requests]).toEqual([[], [], []])
  for (const host of all)
    expect([host.providerId, await register(host)]).toMatchObject([host.providerId, { ok: true, status: 'local' }])
  const connected = await listConnected()
  expect(connected.map(({ id }) => id).sort()).toEqual(ids)

  // A working registration is varied in one point at a time, so each reason can come only from
  // that change. The failed attempts must not harm the connection that exists, which the
  // comparison after the restart confirms.
  const own = all.find(({ standIn }) => standIn === enterprise.host)!
  for (const [change, reason] of [
    [{ domain: 'ftp://github.example.com' }, 'invalid-url'],
    [{ pat: 'wrong' }, 'token-rejected'],
    [{ domain: 'https://down.example.com' }, 'unreachable'],
  ] as const) {
    expect(await register({ ...own, ...change })).toEqual({ ok: false, reason })
  }
  // Slow hosts leave the stored rows to answer first.
  await expect.poll(() => listTitles()).toEqual(ids)
  // No seeded item belongs to this organization, so the titles stay complete. Only the setting
  // itself has to outlive the restart.
  const hidden = { orgs: ['noise'], repos: [], projects: [] }
  await provider.setProviderVisibility(
    'gitlab',
    hidden,
    { ...hidden, orgs: [] },
    await provider.getProviderVisibility(),
  )

  await server.restart()
  expect(await listConnected()).toEqual(connected)
  // Stored rows could answer a plain read after a restart, so a sync is forced here.
  await expect.poll(() => listTitles(true)).toEqual(ids)
  expect((await provider.getProviderVisibility()).hidden).toEqual({ gitlab: hidden })
  const comments = await provider.getIssueComments({
    providerId: 'jira',
    issueUrl: 'https://acme.atlassian.net/browse/AB-1',
  })
  expect(comments).toMatchObject({ status: 'ok' })

  const parentPath = join(server.home, 'code')
  // The clone goes into a folder below the server's home, which has to exist first.
  mkdirSync(parentPath)
  const clone = await git.cloneRepo({ url: 'https://github.com/ada/app.git', parentPath })
  expect(readFileSync(join(clone, 'secret.txt'), 'utf8')).toBe('private\n')

  for (const [providerId, { host, pullRequest }] of [
    ['github', github],
    ['githubEnterprise', enterprise],
  ] as const) {
    const connectionId = connected.find(({ id }) => id === providerId)!.connections[0]!.tokenId
    const target = { providerId, connectionId, domain: host.origin, expectedLogin: 'ada', owner: 'ada', repo: 'app' }
    // These are the things a person saw before merging. The commit is left out, because it is the
    // one that varies between the two attempts.
    const seen = { number: pullRequest.number, expectedNodeId: pullRequest.id, expectedBaseRef: 'main' }
    const merge = (expectedHeadSha: string) =>
      provider.writePullRequest({ ...target, ...seen, expectedHeadSha, action: 'merge', mergeMethod: 'merge' })
    // The order in the array matters: the old commit is read before the push puts a new one in its
    // place.
    const [before, after] = [pullRequest.headSha, host.push(pullRequest)]
    expect(await merge(before)).toEqual({ ok: false, reason: 'head-changed' })
    // Counted after the refused attempt, so that only requests of the next merge make up the
    // difference.
    const sent = hosts.requestsTo('mutation ').length
    // The host carries out the merge, but its answer is lost. The server cannot know the outcome
    // and has to say so.
    hosts.intercept('mutation ', 'cut-after', { times: 1 })
    expect(await merge(after)).toEqual({ ok: false, reason: 'outcome-unknown' })
    // Exactly one mutation was sent although the pull request is merged. Trying again by itself
    // would make it two, as only the first is cut.
    expect([hosts.requestsTo('mutation ').length - sent, pullRequest.state]).toEqual([1, 'MERGED'])
  }

  // Every token went to its own host only, and stands in no file, output or answer.
  const files = [server.dataDir, server.home]
    .flatMap((folder) => readdirSync(folder, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile())
  const written = [
    server.program.output,
    JSON.stringify(connected),
    // The server goes on writing and removing its own.
    ...files.map(({ parentPath, name }) => {
      // Read as latin1, every byte becomes one character, so plain text can be found inside binary
      // files such as the database too.
      const path = join(parentPath, name)
      try {
        return readFileSync(path, 'latin1')
      } catch (error) {
        // An error is passed over only if the file has vanished since the folder was listed. Any
        // other failure would leave a file unsearched, so it is thrown.
        if (existsSync(path)) throw error
        return ''
      }
    }),
  ].join()
  for (const { providerId, standIn, pat } of all) {
    // Only the part after the last colon is secret: of ada:key, it would be key. A token without a
    // colon is taken whole.
    const secret = pat.split(':').at(-1)!
    // Basic credentials are decoded first, because the secret cannot be found in their encoded
    // form.
    const carrying = hosts.requests.filter(({ headers: { authorization = '' } }) =>
      authorization.replace(/^Basic (.*)/, (_, pair: string) => atob(pair)).includes(secret),
    )
    // A host may answer to several names, and not all of them need to have been used. What counts
    // is that no name outside its own received the token.
    expect(standIn.hostNames).toEqual(expect.arrayContaining(carrying.map(({ url }) => url.hostname)))
    // The provider's id is compared along with the result, so that a failure tells whose token
    // leaked without printing the token or the files.
    expect({ providerId, isReadable: written.includes(secret) }).toEqual({ providerId, isReadable: false })
  }

  for (const providerId of ids) expect(await provider.disconnect(providerId)).toMatchObject({ ok: true })
  expect(await listTitles()).toEqual([])
  await server.restart()
  // The second look comes after another restart, since a connection removed only from memory would
  // come back.
  expect(await listConnected()).toEqual([])
}, 300_000)
