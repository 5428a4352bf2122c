import { expect, test, vi } from 'vitest'
import type { VisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import { startAccountService } from '#test/kit/account-service.ts'
import { createAccountTokens } from '#test/kit/account-tokens.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { openProviderPage } from './testing/provider-page.ts'

const scope = (...orgs: string[]): VisibilityScope => ({ orgs, repos: [], projects: [] })
const enterprise = 'https://git.example.com'

/**
 * The service's address is put in the environment before the page is opened. The result can be
 * held with `using`, which stops the service when the test leaves its scope, even after a failed
 * assertion.
 */
async function startWithAccountService() {
  const service = await startAccountService()
  service.routes.push(createAccountTokens().route)
  vi.stubEnv('ORVANE_ACCOUNT_URL', service.url)
  const github = new GitHubStandIn(enterprise)
  return { ...(await openProviderPage([github])), github, service, [Symbol.dispose]: () => service[Symbol.dispose]() }
}

test('of two connections the person chooses which one is primary, which reads, and which goes', async () => {
  const github = new GitHubStandIn()
  const { provider, connect, record } = await openProviderPage([github])
  // With nothing connected, a removal is refused with a code instead of passing as done.
  await expect(provider.disconnect('github')).rejects.toMatchObject({ code: 'provider_not_connected' })
  const ada = await connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  const bob = await connect('github', 'github.com', github.addToken('ghp_bob', 'bob'))
  const announced = record('providers-changed')
  // Asks anew on each call, so that an assertion sees the state after the change just before it.
  const listed = async () => (await provider.listProviders()).find(({ id }) => id === 'github')!

  // Whichever of the two was primary after connecting, the second pass is a real switch, from Bob
  // to Ada.
  for (const tokenId of [bob, ada]) {
    expect(await provider.setPrimaryConnection('github', tokenId)).toEqual({ allVisibleDropToken: expect.any(Number) })
    expect((await listed()).connections.filter(({ primary }) => primary)).toMatchObject([{ tokenId }])
  }
  expect(await provider.setReadConnection('github', bob)).toEqual({ allVisibleDropToken: expect.any(Number) })
  expect(await listed()).toMatchObject({ readTokenId: bob })
  // The last announcement has to equal what a page gets by asking, or open pages would show a
  // different list.
  expect(announced.at(-1)?.providers).toEqual(await provider.listProviders())

  await expect(provider.setPrimaryConnection('github', 'gone')).rejects.toThrow("Connection 'gone' is not configured")
  // With two connections the provider alone does not say which one to remove. Once Bob's is gone,
  // the same call below succeeds, because only Ada's is left.
  await expect(provider.disconnect('github')).rejects.toThrow('Choose a connection to disconnect.')
  // The spaces around the id are trimmed: the answer names the plain one.
  expect(await provider.disconnectConnection('github', ` ${bob} `)).toMatchObject({ ok: true, tokenId: bob })
  expect(await provider.disconnect('github')).toMatchObject({ ok: true, tokenId: ada })
  expect(await listed()).toMatchObject({ connected: false, connections: [] })
})

test('without an account service, what needs one says so at once', async () => {
  const { provider, hosts } = await openProviderPage([])
  // A blank address is a bad request and is thrown, while the lack of an account service comes
  // back as an `error` in an ordinary answer.
  await expect(provider.prepareReconnect('github', ' ')).rejects.toThrow('Invalid redirect URI')
  expect(await provider.prepareReconnect('github', 'orvane://back')).toEqual({ error: 'No account service is set up.' })
  const move = { providerId: 'githubEnterprise', expectedAccountId: 'local', tokenId: 't', storage: 'cloud' } as const
  expect(await provider.moveSelfHostedConnection(move)).toEqual({ ok: false, reason: 'not-offered' })
  expect([await provider.resolveConnectReturn(), await provider.getCredentialRecovery()]).toEqual([[], null])
  // None of the answers above may cost a request to a host.
  expect(hosts.requests).toEqual([])
})

test('a reconnect is prepared only for the account that the page was showing', async () => {
  using t = await startWithAccountService()
  // Where an account service is set up, a page without a sign-in gets a refusal and not an empty
  // list.
  await expect(t.provider.listProviders()).rejects.toMatchObject({ code: 'not_signed_in' })
  await t.app.setAccessToken(t.service.addAccount('ada'))
  // Taken while Ada is signed in. After Bob's sign-in the same call still sends her epoch, and
  // that has to be refused even though the change came before the request.
  const epoch = await t.app.getCredentialEpoch()
  const prepare = () => t.provider.prepareReconnect('github', 'orvane://back', 'old', epoch)
  expect(await prepare()).toEqual({ url: 'https://account.example/connect/github' })
  await t.app.setAccessToken(t.service.addAccount('bob'))
  await expect(prepare()).rejects.toMatchObject({ code: 'auth_superseded' })
})

test('a remote is resolved by the connection that serves it, and by none on another host', async () => {
  const github = new GitHubStandIn(enterprise)
  const { root, hosts, connect } = await openProviderPage([github])
  await connect('githubEnterprise', enterprise, github.addToken('ghp_ada', 'ada'))
  github.addRepository('ada/app')
  const resolve = (remoteUrl: string) =>
    root.providerActions.resolveRepository({ providerId: 'githubEnterprise', remoteUrl })

  expect(await resolve('git@git.example.com:ada/app.git')).toMatchObject({
    status: 'resolved',
    identity: { repo: 'app' },
  })
  // Counted just before the remote on the other host is tried, so that an equal count afterwards
  // proves that the mismatch was found without sending anything.
  const sent = hosts.requests.length
  expect(await resolve('https://other.example.com/ada/app.git')).toEqual({ status: 'host_mismatch', identity: null })
  expect(hosts.requests).toHaveLength(sent)
})

test('a hidden scope is saved only over the one that the person saw', async () => {
  const { provider, record } = await openProviderPage([])
  // The holder says which state of the hidden scopes the page has seen, and each save has to hand
  // it back.
  const holder = await provider.getProviderVisibility()
  const changes = record('provider-visibility-changed')
  expect(holder).toMatchObject({ status: 'ready', hidden: {} })

  const { visibility, allVisibleDropToken } = await provider.setProviderVisibility(
    'github',
    scope(' acme '),
    scope(),
    holder,
  )
  // One save raises the revision by one, and ' acme ' is stored without its spaces.
  expect(visibility).toMatchObject({ revision: holder.revision + 1, hidden: { github: scope('acme') } })
  // Each call breaks one rule: the base is empty although 'acme' is hidden by now, the instance is
  // another one, the generation is below 1, `installations` is given for a provider that is not
  // self-hosted, an organization is a number, or the provider is unknown.
  for (const [change, refusal] of [
    [['github', scope('other'), scope(), holder], 'changed meanwhile'],
    [['github', scope(), scope('acme'), { ...holder, instanceId: 'earlier run' }], 'changed meanwhile'],
    [['github', scope(), scope('acme'), { ...holder, generation: 0 }], 'The hidden scope is not loaded'],
    [
      ['github', { ...scope(), installations: { [enterprise]: scope('a') } }, scope(), holder],
      'Malformed hidden scope',
    ],
    [['github', scope(), { orgs: [1] }, holder], 'Malformed base scope'],
    [['sourcehut', scope(), scope(), holder], 'Unknown provider: sourcehut'],
  ] as [Parameters<typeof provider.setProviderVisibility>, string][]) {
    await expect(provider.setProviderVisibility(...change)).rejects.toThrow(refusal)
  }
  // Only the save that succeeded was announced; the six refused ones left no event.
  expect(changes).toEqual([{ ...visibility, allVisibleDropToken }])
})

test("a hidden organization's issues leave the list of all that the person can see", async () => {
  const github = new GitHubStandIn()
  const { provider, connect } = await openProviderPage([github])
  await connect('github', 'github.com', github.addToken('ghp_ada', 'ada'))
  for (const title of ['acme', 'noise']) {
    github.addOrganization(title, ['ada'])
    github.addIssue(`${title}/app`, { title, author: 'bob' })
  }
  const listTitles = async () => (await provider.listAllVisibleIssues()).issues.map(({ issue }) => issue.title).sort()
  expect(await listTitles()).toEqual(['acme', 'noise'])
  // The base is the empty scope, because nothing is hidden yet. No refresh follows, so the next
  // list has to leave out 'noise' by itself.
  await provider.setProviderVisibility('github', scope('noise'), scope(), await provider.getProviderVisibility())
  expect(await listTitles()).toEqual(['acme'])
})

test('the account service never learns of an installation that is kept on this device, nor the next account of either', async () => {
  using t = await startWithAccountService()
  const { provider, app, service } = t
  // `theme` and `note` belong to no scope. They show that a save is merged into the account's
  // document and leaves the rest of it as it was.
  const userData = { theme: 'dark', providerVisibility: { githubEnterprise: { note: 'kept' } } }
  const [ada, bob] = [service.addAccount('ada', { userData }), service.addAccount('bob')]
  expect(await provider.getProviderVisibility()).toMatchObject({ status: 'waiting' })
  await app.setAccessToken(ada)
  await t.connect('githubEnterprise', enterprise, t.github.addToken('ghp_ada', 'ada'), 'id-ada')
  const holder = await provider.getProviderVisibility()
  const hidden = { ...scope('shared'), installations: { [enterprise]: scope('secret') } }
  await provider.setProviderVisibility('githubEnterprise', hidden, scope(), holder)
  // The organizations to hide reach the account's document, but `installations`, which names the
  // self-hosted address, must not.
  expect((await t.root.accounts.userData.read()).document).toEqual({
    theme: 'dark',
    providerVisibility: { githubEnterprise: { note: 'kept', ...scope('shared') } },
  })

  await app.setAccessToken(bob)
  // Nothing of Ada's may show for Bob, and her holder must not let a page that is still open save
  // into his account.
  expect((await provider.getProviderVisibility()).hidden).toEqual({})
  await expect(provider.setProviderVisibility('github', scope('a'), scope(), holder)).rejects.toThrow(
    'changed meanwhile',
  )
  await app.setAccessToken(ada)
  // Back with Ada, both parts are joined again: 'shared' from her account and 'secret' from this
  // device.
  expect((await provider.getProviderVisibility()).hidden).toEqual({ githubEnterprise: hidden })
})
