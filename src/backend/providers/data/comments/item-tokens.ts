import { connectionBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { cloudProviderOfHost, cloudTrackerOfHost } from '#common/providers/addresses/hosts.ts'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection } from '#common/providers/provider-summary.ts'
import { digestToken } from '#backend/account/credential.ts'
import { sessionAuthorization } from '#backend/providers/clients/core/authorization.ts'
import type { TokenInfo } from '#backend/providers/clients/core/token.ts'
import { matchProviderForMediaUrl } from '#backend/providers/integrations/credentials/media.ts'
import type { CloudProviderTokenSource } from '#backend/providers/integrations/credentials/token-source.ts'
import { listProviders, type ConnectionAccess } from '../connections/access.ts'
import { resourceNameOf } from './item-targets.ts'

export interface ItemToken extends Pick<TokenInfo, 'type'> {
  /** The value of the `Authorization` header. */
  authorization: string
  /** The base address of a self-hosted connection. */
  domain?: string
  readKey: string
}

/** Chooses the token for requests that are sent to a host without its API client. */
export function createItemTokens(access: ConnectionAccess, source: Pick<CloudProviderTokenSource, 'readToken'>) {
  async function listUsable(providerId: ProviderId) {
    const providers = access.isSignedIn() ? await listProviders(access) : []
    return providers.find(({ id }) => id === providerId)?.connections.filter(({ status }) => status !== 'pending') ?? []
  }

  async function readToken(providerId: ProviderId, candidates: ProviderConnection[]): Promise<ItemToken | undefined> {
    const connection = access.catalogue.readConnectionFor(providerId, candidates)
    const token = connection && (await source.readToken(connection.tokenId))
    if (!connection || !token) return undefined
    const { accessToken } = token
    const type = token.type as TokenInfo['type']
    return {
      type,
      authorization: sessionAuthorization({ providerId: integrationIdOf(providerId)!, accessToken, type }),
      domain: isSelfHostedProvider(providerId) ? connectionBaseUrl(connection) : undefined,
      readKey: digestToken(`${connection.tokenId}\n${accessToken}`).slice(0, 16),
    }
  }

  return {
    /**
     * The token for an address. Undefined unless the address belongs to the provider's own service, or to one of its
     * connected installations.
     */
    resolveToken: async (providerId: ProviderId, url: URL) =>
      readToken(providerId, connectionsServing(providerId, await listUsable(providerId), url)),

    /** Identifies the connections through which a read would go now. */
    async listReadKeys(this: void, providerIds: readonly ProviderId[]): Promise<string[]> {
      const tokens: (ItemToken | undefined)[] = []
      for (const providerId of new Set(providerIds)) {
        const places = Map.groupBy(await listUsable(providerId), (each) => each.installation ?? each.resourceName)
        for (const candidates of places.values()) tokens.push(await readToken(providerId, candidates))
      }
      return tokens.flatMap((token) => token?.readKey ?? [])
    },
  }
}

export type ItemTokens = ReturnType<typeof createItemTokens>

function connectionsServing(id: ProviderId, connections: ProviderConnection[], url: URL): ProviderConnection[] {
  if (isSelfHostedProvider(id)) return matchProviderForMediaUrl([{ id, connections }], url.href)?.connections ?? []
  if (url.protocol !== 'https:' || (cloudProviderOfHost(url.host) ?? cloudTrackerOfHost(url.host)) !== id) return []
  const resource = resourceNameOf(id, url)
  const own = connections.filter(({ resourceName }) => resourceName?.toLowerCase() === resource)
  // A personal token was given for one site or organization; one from a sign-in may hold for several.
  return own.length > 0 ? own : connections.filter(({ type }) => type !== 'pat')
}
