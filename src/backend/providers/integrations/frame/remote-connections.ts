import type { _GitRemote } from '#backend/git/records/remote.ts'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import { isSelfHostedIntegration, providerIdOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import { integrationIdForRemote, remoteKindsByIntegration } from '#common/providers/remote-kinds.ts'
import { parseSelfHostedRemote } from '#common/providers/remotes/link-repos.ts'
import type { ConfiguredConnection } from './configured-connections.ts'

export type RemoteRepository = NonNullable<NonNullable<_GitRemote['provider']>['repoDesc']>

type Connection = Pick<ConfiguredConnection, 'id' | 'integrationId' | 'domain' | 'baseUrl' | 'primary'>

export interface RemotePlace {
  id: IntegrationId
  domain?: string
  repository?: RemoteRepository
  /** The connection; set only when the host's primary connection belongs to another installation. */
  connectionId?: string
}

/**
 * Finds the integration of a remote. Git only knows the public hosts; any other remote belongs to the connected
 * installation in whose address it lies.
 */
export function placeRemote(remote: _GitRemote, configured: readonly Connection[]): RemotePlace | undefined {
  const { provider, url } = remote
  const id = integrationIdForRemote(provider)
  if (id) return { id, domain: provider?.domain, repository: provider?.repoDesc }

  const gitHosts = configured.filter(
    ({ integrationId: id }) => isSelfHostedIntegration(id) && remoteKindsByIntegration[id],
  )
  const matches = [...Map.groupBy(gitHosts, ({ integrationId }) => providerIdOf(integrationId))].flatMap(
    ([providerId, records]) => matchRemoteUrlToConnections(records, url, providerId),
  )
  // Between the products of one host the longer context path decides, which an SSH address does not have.
  const depthOf = ({ baseUrl = '' }: Connection) => (/^https?:/i.test(url) ? baseUrl.length : 0)
  const deepest = matches.filter((record) => matches.every((other) => depthOf(other) <= depthOf(record)))
  const record = deepest.find(({ primary }) => primary) ?? deepest[0]
  if (!record || deepest.some(({ integrationId }) => integrationId !== record.integrationId)) return undefined

  const parsed = parseSelfHostedRemote({ url, baseUrl: record.baseUrl }, providerIdOf(record.integrationId))
  const { owner, project, repo: name } = parsed ?? {}
  return {
    id: record.integrationId,
    domain: record.domain,
    ...(owner &&
      name && { repository: { key: [owner, project, name].filter(Boolean).join('/'), owner, name, project } }),
    ...(!record.primary && { connectionId: record.id }),
  }
}
