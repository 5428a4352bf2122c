import { expect, test } from 'vitest'
import { GitHubStandIn } from './kit/hosts/github/github.ts'
import { GitLabStandIn } from './kit/hosts/gitlab/gitlab.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { pageClientAt } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

test('after a restart the pull requests are there, whether the hosts are down or hang', async () => {
  const [github, gitlab] = [new GitHubStandIn(), new GitLabStandIn()]
  github.addPullRequest('ada/app', { author: 'ada', title: 'Hub' })
  gitlab.addMergeRequest('ada/lab', { author: 'ada', title: 'Lab' })
  await using hosts = await startHosts([github, gitlab])
  await using server = await startServer({ env: hosts.env })
  const { provider } = await pageClientAt(server.signInAddress)
  const expectedAccountId = 'local'
  await provider.registerSelfHosted({
    providerId: 'github',
    domain: 'github.com',
    pat: github.addToken('ghp_ada', 'ada'),
    expectedAccountId,
  })
  await provider.registerSelfHosted({
    providerId: 'gitlab',
    domain: 'gitlab.com',
    pat: gitlab.addToken('glpat-ada', 'ada'),
    expectedAccountId,
  })
  expect((await provider.listAllPullRequests()).pullRequests).toHaveLength(2)
  const pullRequests = ['Hub', 'Lab'].map((title) => ({ carried: true, pullRequest: { title } }))

  const mend = hosts.intercept('https', 'cut')
  await server.restart()
  expect(await provider.listAllPullRequests()).toMatchObject({ pullRequests })
  await expect
    .poll(() => provider.listAllPullRequests(), { timeout: 30_000 })
    .toMatchObject({ pullRequests, failedProviderIds: ['github', 'gitlab'] })

  mend()
  hosts.intercept('https', 'hang')
  await server.restart()
  expect(await provider.listAllPullRequests()).toMatchObject({ pullRequests, warnings: [] })
}, 300_000)
