import { expect, test } from 'vitest'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import { startConnected, toRemotes } from '../testing/connected.ts'
import { placeRemote } from './remote-connections.ts'

/**
 * `domain` keeps the port, as in `hub.test:8443`. Every connection is primary, so `placeRemote`
 * sets no `connectionId` for these.
 */
const at = (integrationId: IntegrationId, baseUrl: string) => {
  return { id: baseUrl, integrationId, baseUrl, domain: new URL(baseUrl).host, cloud: true, scopes: '', primary: true }
}
/**
 * GitLab and Bitbucket share `code.test`, so the context path has to decide between them, and Jira
 * stands for a kind without git remotes.
 */
const configured = [
  at('cloud-github-enterprise', 'https://hub.test:8443'),
  at('cloud-gitlab-self-hosted', 'https://code.test'),
  at('bitbucket-server', 'https://code.test/stash'),
  at('jira-server', 'https://jira.test'),
  at('azure-devops-server', 'https://tfs.test/tfs'),
]

// The `stash` address lies under both base addresses of `code.test`, of 17 and 23 characters, and
// the longer wins. The SSH address has no context path, so both weigh 0 and two products remain,
// which gives no place. `hub.test` without its port 8443 matches nothing.
test.each([
  ['git@github.com:acme/app.git', 'github', 'acme/app'],
  ['https://hub.test:8443/acme/app.git', 'cloud-github-enterprise', 'acme/app'],
  ['git@hub.test:3d-team/app.git', 'cloud-github-enterprise', '3d-team/app'],
  ['https://code.test/acme/web/app.git', 'cloud-gitlab-self-hosted', 'acme/web/app'],
  ['https://code.test/stash/scm/KEY/app.git', 'bitbucket-server', 'KEY/app'],
  ['https://tfs.test/tfs/Main/Shop/_git/app', 'azure-devops-server', 'Main/Shop/app'],
  ['git@code.test:acme/app.git', undefined, undefined],
  ['https://hub.test/acme/app.git', undefined, undefined],
  ['https://jira.test/acme/app.git', undefined, undefined],
])('%s belongs to %s', (url, id, key) => {
  const place = placeRemote(toRemotes(url)[0]!, configured)
  expect([place?.id, place?.repository?.key]).toEqual([id, key])
})

test('a remote is read at its own installation, also where another one leads on the host', async () => {
  const [first, second] = [new GitLabStandIn('https://git.test/one'), new GitLabStandIn('https://git.test/two')]
  for (const gitlab of [first, second]) gitlab.addIssue('acme/app', { author: 'ada', assignees: ['ada'] })
  await using world = await startConnected([
    { hostNames: ['git.test'], handle: (call) => (call.url.pathname.startsWith('/one') ? first : second).handle(call) },
  ])
  const remotes = toRemotes('https://git.test/two/acme/app.git')
  expect(await world.service.getMyIssuesForRemotes(toRemotes('https://github.com/a/b'))).toBeUndefined()
  expect(await world.service.getByRemote(remotes[0]!)).toBeUndefined()

  const changes: unknown[] = []
  // Subscribed before connecting, or the first event would be missed.
  world.service.onDidChangeConnectionState((change) => void changes.push(change))
  await world.connect('cloud-gitlab-self-hosted', first.addToken('glpat-one', 'ada'), 'git.test/one')
  await world.connect('cloud-gitlab-self-hosted', second.addToken('glpat-two', 'ada'), 'git.test/two')
  // Both installations hold a like issue, so only the address in the result shows which one was
  // read.
  expect(await world.service.getMyIssuesForRemotes(remotes)).toMatchObject({
    value: [{ url: expect.stringContaining('git.test/two/') }],
  })
  // Two connections on one host share one integration and its key, so one `connected` is expected.
  await expect.poll(() => changes).toEqual([{ key: 'cloud-gitlab-self-hosted:git.test', reason: 'connected' }])
})

test('a server that was connected by the address of its API serves its remotes, and is one with the same server', async () => {
  const github = new GitHubStandIn('https://hub.test')
  await using world = await startConnected([github])
  await world.connect('cloud-github-enterprise', github.addToken('ghp-one', 'ada'), github.apiUrl)
  await world.connect('cloud-github-enterprise', github.addToken('ghp-two', 'ada'), 'hub.test')
  const { connections } = (await world.catalogue.listProviders()).find(({ id }) => id === 'githubEnterprise')!
  for (const remote of ['https://hub.test/acme/app.git', 'git@hub.test:acme/app.git']) {
    // Each form of the remote must match the whole list, whichever address was used for
    // connecting.
    expect(matchRemoteUrlToConnections(connections, remote, 'githubEnterprise')).toEqual(connections)
  }
})
