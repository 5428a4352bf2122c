import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startAccountService } from './kit/account-service.ts'
import { createAccountTokens } from './kit/account-tokens.ts'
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
  // Registering does not wait for the lists, so the first answers may hold fewer than two. The
  // restart below needs both of them stored.
  await expect.poll(async () => (await provider.listAllPullRequests()).pullRequests).toHaveLength(2)
  // Rows that come from the store are marked as carried. The order counts too, since arrays are
  // matched place by place.
  const pullRequests = ['Hub', 'Lab'].map((title) => ({ carried: true, pullRequest: { title } }))

  // The pattern fits the addresses of both hosts, and the function it returns lifts the
  // disturbance again.
  const mend = hosts.intercept('https', 'cut')
  await server.restart()
  expect(await provider.listAllPullRequests()).toMatchObject({ pullRequests })
  // Once the hosts have been tried, both are named as failed, and the rows must still be there.
  await expect
    .poll(() => provider.listAllPullRequests(), { timeout: 30_000 })
    .toMatchObject({ pullRequests, failedProviderIds: ['github', 'gitlab'] })

  // The cut is lifted before the hang is set, so that the requests now get no answer at all
  // instead of a quick failure.
  mend()
  hosts.intercept('https', 'hang')
  await server.restart()
  // A hanging host has not failed yet, so there is nothing to warn of, and the list must not wait
  // for it.
  expect(await provider.listAllPullRequests()).toMatchObject({ pullRequests, warnings: [] })
}, 300_000)

test('single items and the list outlive a restart while neither the host nor the account service answers', async () => {
  // A host under its own domain is registered as an enterprise one, with the full address as its
  // domain.
  const origin = 'https://git.example.com'
  const github = new GitHubStandIn(origin)
  const { number } = github.addPullRequest('ada/app', { author: 'ada', title: 'Hub' })
  const issue = github.addIssue('ada/app', { author: 'ada', title: 'Bug' })
  using service = await startAccountService()
  service.routes.push(createAccountTokens().route)
  await using hosts = await startHosts([github])
  await using server = await startServer({ env: { ...hosts.env, ORVANE_ACCOUNT_URL: service.url } })
  const { provider, app } = await pageClientAt(server.signInAddress)
  // This signs in with an account, so the registration below expects that account's id where the
  // other test has the local one.
  await app.exchangeAuthCode(service.signInAt(await app.getLoginUrl(), service.addAccount('ada')))
  const providerId = 'githubEnterprise'
  const pat = github.addToken('ghp_ada', 'ada')
  expect(
    await provider.registerSelfHosted({ providerId, domain: origin, pat, expectedAccountId: 'id-ada' }),
  ).toMatchObject({ ok: true })
  const readAll = () =>
    Promise.all([
      provider.listAllPullRequests(),
      provider.getPullRequest({ providerId, url: `${origin}/ada/app/pull/${number}` }),
      provider.resolveProviderItem({ providerId, ref: `${origin}/ada/app/issues/${issue.number}` }),
    ])
  const hub = { pullRequest: { title: 'Hub' } }
  const expected = [{ pullRequests: [hub] }, hub, { issue: { title: 'Bug' } }]
  // The same three reads with the same expectation are repeated after the restart. This first
  // round also makes the server fetch the single items.
  expect(await readAll()).toMatchObject(expected)
  // Single items are saved a moment later.
  const isSaved = () =>
    ['app.db', 'app.db-wal'].some((name) => readFileSync(join(server.dataDir, name)).includes('"title":"Bug"'))
  // The bytes are searched in the database and in its write-ahead log, because a fresh row can
  // stand in the log alone. A restart before that moment could lose the issue.
  await expect.poll(isSaved, { timeout: 30_000 }).toBe(true)

  hosts.intercept('https', 'cut')
  // The refusal goes in front of the routes that are already there, so the account service answers
  // with an error and no longer with tokens.
  service.routes.unshift(() => [503])
  await server.restart()
  expect(await readAll()).toMatchObject(expected)
  // The connection itself must hold too, though the account behind it cannot be confirmed now.
  expect((await provider.listProviders()).filter(({ connected }) => connected)).toMatchObject([{ id: providerId }])
  await expect
    .poll(() => provider.listAllPullRequests(), { timeout: 30_000 })
    .toMatchObject({ pullRequests: [hub], failedProviderIds: [providerId] })
}, 300_000)
