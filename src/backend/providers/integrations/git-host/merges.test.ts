import { describe, expect, test } from 'vitest'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { createAzureDevOps } from '#test/kit/hosts/azure-devops/azure-devops.ts'
import { createBitbucketCloud } from '#test/kit/hosts/bitbucket-cloud/bitbucket-cloud.ts'
import { createBitbucketServer } from '#test/kit/hosts/bitbucket-server/bitbucket-server.ts'
import { GitLabStandIn } from '#test/kit/hosts/gitlab/gitlab.ts'
import type { HostRequest, StandIn } from '#test/kit/hosts/stand-in.ts'
import { startConnected } from '../testing/connected.ts'
import type { GitHostIntegration } from './git-host-integration.ts'

/** A host with one open pull request of the person. */
interface Host {
  standIn: StandIn
  token: string
  address?: string
  /**
   * Moves the head of the pull request, as a new commit would, so that an earlier read becomes
   * stale.
   */
  push(): void
  isMerged(): boolean
}

const pushedHead = 'c'.repeat(40)

function azure(server?: string): Host {
  const standIn = createAzureDevOps(server ? { server, maxVersion: 5.1 } : undefined)
  const stored = standIn.addPullRequest('acme/My Web/app')
  return {
    standIn,
    token: standIn.addToken('the-token', { organization: 'acme' }),
    address: `${server ?? 'https://dev.azure.com'}/acme`,
    push: () => void (stored.headSha = pushedHead),
    isMerged: () => stored.status === 'completed',
  }
}

/**
 * `satisfies` checks the keys against the integration ids but keeps them literal, so that `keyof
 * typeof hosts` lists just these hosts.
 */
const hosts = {
  azureDevOps: () => azure(),
  'azure-devops-server': () => azure('https://tfs.example.com/tfs'),
  bitbucket() {
    const standIn = createBitbucketCloud()
    const stored = standIn.addPullRequest('acme/app')
    const push = () => void (stored.headSha = pushedHead)
    return { standIn, token: standIn.token, push, isMerged: () => stored.state === 'MERGED' }
  },
  'bitbucket-server'() {
    const standIn = createBitbucketServer()
    const stored = standIn.addPullRequest('acme/app')
    // The version rises along with the head, so a merge that sends the earlier version is out of
    // date.
    const push = () => void Object.assign(stored, { headSha: pushedHead, version: stored.version + 1 })
    return { standIn, token: standIn.token, address: standIn.baseUrl, push, isMerged: () => stored.state === 'MERGED' }
  },
  gitlab() {
    const standIn = new GitLabStandIn()
    const stored = standIn.addMergeRequest('acme/app', { author: 'ada' })
    const push = () => standIn.push(stored)
    return { standIn, token: standIn.addToken('glpat-ada', 'ada'), push, isMerged: () => stored.state === 'merged' }
  },
} satisfies Partial<Record<IntegrationId, () => Host>>

/**
 * Covers the ways in which these hosts take a merge: a PATCH of the pull request for Azure DevOps,
 * a path ending in `/merge` for Bitbucket, and a GraphQL mutation for GitLab.
 */
const isMerge = ({ method, url, body }: HostRequest) =>
  method === 'PATCH' || url.pathname.endsWith('/merge') || body.includes('mergeRequestAccept')

describe.each(Object.keys(hosts) as (keyof typeof hosts)[])('a pull request from a sweep of %s', (providerId) => {
  async function start() {
    const host: Host = hosts[providerId]()
    const world = await startConnected([host.standIn])
    const connectionId = await world.connect(providerId, host.token, host.address)
    const integration = (await world.service.getIntegrationForRead(providerId)) as GitHostIntegration
    // Sweeps again on each call, so a read after a push carries the new head. The first item is
    // enough because the host has one pull request.
    const read = async () =>
      (await world.service.sweepPullRequests({ targets: [{ providerId, connectionId }] })).items[0]!
    // Extends the world itself and not a copy, so that `await using` disposes of what was started.
    return Object.assign(world, { host, integration, read })
  }

  test('is merged only with the head that was seen', async () => {
    await using t = await start()
    const seen = await t.read()
    t.host.push()
    expect([await t.integration.mergePullRequest(seen), t.host.isMerged()]).toEqual([false, false])
    expect([await t.integration.mergePullRequest(await t.read()), t.host.isMerged()]).toEqual([true, true])
  })

  test('is merged once when the answer is lost', async () => {
    await using t = await start()
    const seen = await t.read()
    // The request takes effect but its answer is cut off. The integration therefore reports false
    // although the pull request is merged.
    t.hosts.intercept(isMerge, 'cut-after')
    expect([await t.integration.mergePullRequest(seen), t.host.isMerged()]).toEqual([false, true])
    // A single request shows that the merge isn't sent again after the lost answer.
    expect(t.hosts.requestsTo(isMerge)).toHaveLength(1)
  })
})
