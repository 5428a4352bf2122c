import { expect, test } from 'vitest'
import { startConnected } from '../testing/connected.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { basicAuthorization } from '#test/kit/hosts/stand-in.ts'

test('git gets the token for HTTPS remotes of its host only, and not after a disconnect', async () => {
  const github = new GitHubStandIn()
  await using world = await startConnected([github])
  await world.connect('github', github.addToken('ghp_ada', 'ada'))
  const lookUp = (remote: string, account = 0) => world.lookupProviderGitCredential(remote, account)
  expect(await lookUp('https://github.com/acme/app.git')).toEqual({
    header: `Authorization: ${basicAuthorization('x-access-token:ghp_ada')}`,
    urlScope: 'https://github.com/',
  })
  // A plain HTTP address, a host that merely begins with the right name, and a host without a
  // connection must all get nothing.
  for (const remote of [
    'http://github.com/acme/app.git',
    'https://github.com.evil.test/a/b',
    'https://gitlab.com/a/b',
  ]) {
    expect(await lookUp(remote)).toBeUndefined()
  }
  await world.connect('github', github.addToken('ghp_work', 'ada-work'))
  const headers = await Promise.all([0, 1, 2].map((account) => lookUp('https://github.com/acme/app.git', account)))
  // Two connections answer three account numbers: 2 is past the end and gets the same token as 1.
  expect(new Set(headers.map((each) => each?.header)).size).toBe(2)
  expect(headers[2]).toEqual(headers[1])
  for (const { connections } of await world.catalogue.listProviders())
    for (const { tokenId } of connections) await world.catalogue.disconnect('github', tokenId)
  expect(await lookUp('https://github.com/acme/app.git')).toBeUndefined()
})
