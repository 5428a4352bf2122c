/*
 * Test setup that runs a GitHub host in the kit and builds both GitHub clients against it. The two
 * clients share one set of hosts, one token and one installations object, so a test can compare
 * them under equal conditions. The caller must dispose the result, since that stops the hosts and
 * then checks the recorded faults.
 */
import { expect } from 'vitest'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { GitHubStandIn } from '#test/kit/hosts/github/github.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { createGitHubApi } from '../app/github-api.ts'
import type { GitHubCall } from '../app/requesters.ts'
import { createGitHubInstallations } from '../host/installations.ts'
import { createGitHubProviderApi } from '../provider/github-provider-api.ts'

export const adasToken = 'ghp_adasMarkedToken'
export const enterprise = 'https://git.acme.example'

/**
 * Starts a stand-in for GitHub with both clients, signed in as ada. Disposing fails when a client has sent a document
 * that GitHub would refuse.
 */
export async function startGitHub({ origin, timeoutMs }: { origin?: string; timeoutMs?: number } = {}) {
  const github = new GitHubStandIn(origin)
  github.addToken(adasToken, 'ada')
  const hosts = await startHosts([github], { timeoutMs })
  // An origin selects the Enterprise id and an explicit API address. Without one the id is
  // 'github' and baseUrl stays undefined.
  const id = origin ? 'cloud-github-enterprise' : 'github'
  const baseUrl = origin && github.apiUrl
  const call: GitHubCall = {
    integration: {
      id,
      name: 'GitHub',
      icon: 'github',
      domain: new URL(github.origin).host,
      getIgnoreSSLErrors: () => false,
      trackRequestException() {},
    },
    session: toTokenWithInfo(id, { id: 'first', accessToken: adasToken, type: 'pat', scopes: ['repo', 'read:user'] }),
    baseUrl,
  }
  const installations = createGitHubInstallations()
  return {
    github,
    hosts,
    call,
    api: createGitHubApi(hosts.context, installations),
    provider: createGitHubProviderApi(
      { request: createProviderRequest(hosts.http), token: adasToken, baseUrl },
      installations,
    ),
    async [Symbol.asyncDispose]() {
      // The hosts stop before the assertion, so a failing check on the faults doesn't leave them
      // running.
      await hosts[Symbol.asyncDispose]()
      expect(github.faults).toEqual([])
    },
  }
}

export type TestGitHub = Awaited<ReturnType<typeof startGitHub>>

/**
 * Names an item in acme/app: inApp(7) gives { owner: 'acme', repo: 'app', number: 7 }.
 */
export const inApp = (number: number) => ({ owner: 'acme', repo: 'app', number })

/** The value of each settled item, or the name of its error. */
export const outcomesOf = <Value>(items: readonly PromiseSettledResult<Value>[] | undefined) =>
  items?.map((item) => (item.status === 'fulfilled' ? item.value : (item.reason as Error).name))
