import { onTestFinished, vi } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { BackendEventPayloads } from '#contract/events.ts'
import { startTestServer } from '#backend/server/testing/test-backend.ts'
import { startHosts } from '#test/kit/hosts/hosts.ts'
import type { StandIn } from '#test/kit/hosts/stand-in.ts'
import { pageClient } from '#test/kit/requests.ts'

/**
 * Opens a real server with stand-ins for the hosts, and a page that sends requests over HTTP. All of it ends with the
 * test.
 */
export async function openProviderPage(standIns: StandIn[]) {
  const hosts = await startHosts(standIns)
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  for (const [name, value] of Object.entries(hosts.env)) vi.stubEnv(name, value)
  onTestFinished(hosts.trustInThisProcess())
  const { root, server, signIn, lines } = await startTestServer()
  const { provider, app } = pageClient(server.origin, signIn().token)

  async function connect(providerId: ProviderId, domain: string, pat: string, expectedAccountId = 'local') {
    const result = await provider.registerSelfHosted({ providerId, domain, pat, expectedAccountId, storage: 'local' })
    if (!result.ok) throw new Error(`Could not connect ${providerId}: ${result.reason}`)
    return result.connectionId
  }

  /** Answers a list to which every such event is added from now on. */
  function record<Name extends keyof BackendEventPayloads>(name: Name): BackendEventPayloads[Name][] {
    const seen: BackendEventPayloads[Name][] = []
    root.events.on(name, (payload) => seen.push(payload as BackendEventPayloads[Name]))
    return seen
  }

  return { root, hosts, lines, provider, app, connect, record }
}
