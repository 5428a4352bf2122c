/*
 * Sets up a simulated GitLab for tests, together with an app-level and a provider-level client
 * that reach it with the same token. The caller owns the result and must dispose of it.
 */
import { vi } from 'vitest'
import { createProviderRequest } from '#backend/providers/clients/core/request.ts'
import { toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import { createGitLabApi } from '../app/gitlab-api.ts'
import { createGitLabProviderApi } from '../provider/gitlab-provider-api.ts'

/** Starts a stand-in for GitLab under a context path, with both clients signed in as ada. */
export async function startGitLab() {
  // The path after the host means that an address built from the domain alone misses this
  // installation.
  const gitlab = new GitLabStandIn('https://git.acme.example/lab')
  const accessToken = gitlab.addToken('glpat-ada', 'ada')
  const hosts = await startHosts([gitlab])
  const id = 'cloud-gitlab-self-hosted' as const
  const integration = {
    id,
    name: 'GitLab Self-Hosted',
    domain: 'git.acme.example',
    getIgnoreSSLErrors: () => false,
    trackRequestException: vi.fn<() => void>(),
  }
  // The app-level call takes a base address ending in `/api`, the provider client the plain one.
  return {
    gitlab,
    hosts,
    call: { integration, session: toTokenWithInfo(id, { id: 'first', accessToken }), baseUrl: `${gitlab.url}/api` },
    api: createGitLabApi(hosts.context),
    provider: createGitLabProviderApi({
      request: createProviderRequest(hosts.http),
      token: accessToken,
      baseUrl: gitlab.url,
    }),
    // Passes disposal on to the hosts, so `await using` shuts them down at the end of a test's
    // scope.
    [Symbol.asyncDispose]: () => hosts[Symbol.asyncDispose](),
  }
}
