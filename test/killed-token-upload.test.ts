/*
 * Kills the server at the moment it uploads a provider token to the account service, once before
 * the service has stored it and once after. The server is then restarted and must settle on a
 * single connected row, with a single token in the cloud. A second account signs in at the end and
 * must see nothing of the first one's token.
 */
import { expect, test } from 'vitest'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { startAccountService } from './kit/account-service.ts'
import { createAccountTokens } from './kit/account-tokens.ts'
import { GitLabStandIn } from './kit/hosts/gitlab/gitlab.ts'
import { startHosts } from './kit/hosts/hosts.ts'
import { signInAt } from './kit/requests.ts'
import { startServer } from './kit/server.ts'

test.each(['before', 'after'])('a kill %s the account cloud has taken an upload ends in one row', async (moment) => {
  const gitlab = new GitLabStandIn('https://git.acme.example')
  const pat = gitlab.addToken('glpat-ada', 'ada')
  await using hosts = await startHosts([gitlab])
  using service = await startAccountService()
  const tokens = createAccountTokens()
  await using server = await startServer({ env: { ...hosts.env, ORVANE_ACCOUNT_URL: service.url } })
  const request = await signInAt(server.signInAddress)
  const listConnected = async () =>
    (await request<ProviderSummary[]>('/api/providers')).filter(({ connected }) => connected)
  async function signInAs(name: string) {
    const code = service.signInAt(await request('/api/auth/login-url'), service.addAccount(name))
    await request('/api/auth/exchange-code', { code })
  }

  let killed: Promise<void> | undefined
  // The routes for the account itself leave this path unanswered, so the call gets here.
  service.routes.push(async (call) => {
    if (killed || call.request.method !== 'POST' || call.url.pathname !== '/v1/provider-tokens')
      return tokens.route(call)
    if (moment === 'after') await tokens.route(call)
    // The variable is set before the kill is awaited, so a repeated upload takes the normal path
    // above and the server dies just once.
    await (killed = server.kill())
    return [503]
  })
  await signInAs('ada')
  const fields = { providerId: 'gitlabSelfHosted', domain: gitlab.url, pat, expectedAccountId: 'id-ada' }
  // The request breaks off because the server answering it is gone.
  await expect(request('/api/providers/register-self-hosted', { request: fields })).rejects.toThrow('fetch failed')
  await killed
  await server.restart()

  await expect.poll(listConnected).toMatchObject([{ connections: [{ tokenId: 'cloud-1', status: 'ok' }] }])
  expect(tokens.of('ada')).toMatchObject([{ accessToken: pat }])

  await request('/api/auth/logout', {})
  await signInAs('bob')
  expect(await listConnected()).toEqual([])
})
