import type { Query, QueryClient } from '@tanstack/react-query'
import { isRecord } from '#common/json/read.ts'
import { isProviderId, isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { queryKeys } from '../cache/query-keys.ts'

export interface ProviderConnection {
  tokenId: string
  /** Names the host of a self-hosted provider. */
  installation?: string
}

export interface ConnectedProvider {
  id: ProviderId
  connected: boolean
  connections: readonly ProviderConnection[]
  readTokenId?: string
  readTokenIds?: readonly string[]
  /** The connections as which the maker's own tools act. */
  qmMcpActsAs?: readonly { providerId: ProviderId; readTokenId: string }[]
}

/** The connections that the provider reads with: at most one for each of its hosts. */
export function providerReadConnections(provider: ConnectedProvider): ProviderConnection[] {
  const { id, connections, readTokenId, readTokenIds, qmMcpActsAs = [] } = provider
  const withToken = (candidates: readonly ProviderConnection[], token: string | undefined) =>
    candidates.find(({ tokenId }) => tokenId === token)
  if (!isSelfHostedProvider(id)) {
    const connection = withToken(connections, readTokenId)
    return connection ? [connection] : []
  }

  // A token that several connections use does not tell which of them is meant.
  const isAlone = ({ tokenId }: ProviderConnection) =>
    connections.filter((connection) => connection.tokenId === tokenId).length === 1
  const choose = (host: readonly ProviderConnection[]) => {
    if (readTokenIds) {
      const listed = host.filter(({ tokenId }) => readTokenIds.includes(tokenId))
      return listed.length === 1 ? listed[0] : undefined
    }
    const actsAs = qmMcpActsAs.find((entry) => entry.providerId === id && withToken(host, entry.readTokenId))
    return withToken(host, actsAs?.readTokenId) ?? withToken(host, readTokenId)
  }
  return [...Map.groupBy(connections, ({ installation }) => installation).values()]
    .map(choose)
    .filter((connection) => connection !== undefined && isAlone(connection)) as ProviderConnection[]
}

/** Differs whenever the provider would read with other connections. */
export const connectionFingerprint = (provider: ConnectedProvider): string =>
  providerReadConnections(provider)
    .map(({ tokenId, installation = '' }) => `${installation}=${tokenId}`)
    .toSorted()
    .join()

/**
 * The read of a provider's projects that is on screen under this key; none when its answer would not be true any more.
 * @uncalled
 */
export function liveProviderProjectsQuery(queryClient: QueryClient, key: readonly unknown[]): Query | undefined {
  const [family, providerId, , fingerprint] = key
  if (key.length !== 4 || family !== queryKeys.providerProjectsRoot()[0] || !isProviderId(providerId)) return undefined
  const providers = queryClient.getQueryData<readonly ConnectedProvider[]>(queryKeys.providers())
  const provider = providers?.find(({ id }) => id === providerId)
  const visibility = queryClient.getQueryData(queryKeys.providerVisibility())
  if (!provider?.connected || (isRecord(visibility) && visibility.status === 'waiting')) return undefined
  if (connectionFingerprint(provider) !== fingerprint) return undefined
  const query = queryClient.getQueryCache().find({ queryKey: key, exact: true })
  return query && query.getObserversCount() > 0 && query.options.queryFn ? query : undefined
}
