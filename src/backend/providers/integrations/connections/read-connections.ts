/** Decides which connection reads for a provider; for a self-hosted provider, for each of its installations. */
import { installationOf, type ConnectionAddress } from '#common/providers/addresses/base-urls.ts'
import type { CloudConnectionRow } from '#common/providers/cloud-connection-rows.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'
import type { RegistrationChange } from './views.ts'

/** The chosen token ids by read key. */
export type ReadConnections = Readonly<Record<string, string>>

export type ReadCandidate = ConnectionAddress & Pick<ProviderConnection, 'tokenId' | 'primary' | 'primaryForHost'>

export const readKeyOf = (providerId: ProviderId, connection: ConnectionAddress): string =>
  isSelfHostedProvider(providerId) ? `${providerId}|${installationOf(providerId, connection) ?? ''}` : providerId

export const providerOfReadKey = (key: string) => key.split('|')[0] as ProviderId

export const connectionsOf = (providers: readonly ProviderSummary[], providerId: ProviderId) =>
  providers.find(({ id }) => id === providerId)?.connections ?? []

export const withoutEntries = (
  map: ReadConnections,
  isDropped: (key: string, tokenId: string) => boolean,
): ReadConnections => Object.fromEntries(Object.entries(map).filter(([key, tokenId]) => !isDropped(key, tokenId)))

/** The connection for reading: the one that the person chose, or else the primary. */
export function chooseReadConnection<Candidate extends ReadCandidate>(
  map: ReadConnections,
  providerId: ProviderId,
  candidates: readonly Candidate[],
) {
  return (
    candidates.find((candidate) => map[readKeyOf(providerId, candidate)] === candidate.tokenId) ??
    candidates.find(({ tokenId }) => map[providerId] === tokenId) ??
    candidates.find(({ primary }) => primary) ??
    candidates.find(({ primaryForHost }) => primaryForHost) ??
    candidates[0]
  )
}

/**
 * Updates the choice for a new connection. A connection that gets a new token keeps its role, and a further account on
 * an installation takes it if nobody was chosen.
 */
export function carryReadConnection(
  map: ReadConnections,
  before: readonly ProviderSummary[],
  after: readonly ProviderSummary[],
  change: RegistrationChange,
): ReadConnections {
  const { providerId, fromIds, toId, credentialId } = change
  const successor = connectionsOf(after, providerId).find(({ tokenId }) => tokenId === toId)
  if (!successor) return map
  const key = readKeyOf(providerId, successor)
  const neighbours = connectionsOf(before, providerId).filter((other) => readKeyOf(providerId, other) === key)
  const isOld = (readKey: string, tokenId: string) =>
    providerOfReadKey(readKey) === providerId && fromIds.includes(tokenId)
  const hadRole = Object.entries(map).some((entry) => isOld(...entry))
  const isFurtherAccount =
    credentialId !== undefined &&
    (successor.registration?.verification ?? 'verified') === 'verified' &&
    neighbours.length > 0 &&
    neighbours.every(({ tokenId }) => !fromIds.includes(tokenId))
  return hadRole || (isFurtherAccount && map[key] === undefined) ? { ...withoutEntries(map, isOld), [key]: toId } : map
}

export function decorateWithReadConnections(
  provider: ProviderSummary,
  map: ReadConnections,
  hasFailedSignIn: (tokenId: string) => boolean,
): ProviderSummary {
  const { id } = provider
  const isSelfHosted = isSelfHostedProvider(id)
  const connections = provider.connections.map((connection): ProviderConnection => {
    const isPending = connection.registration?.sync === 'pending'
    const status = isPending ? 'pending' : hasFailedSignIn(connection.tokenId) ? 'auth-failed' : 'ok'
    return { ...connection, ...(isSelfHosted && { installation: installationOf(id, connection) }), status }
  })
  const readTokenId = chooseReadConnection(map, id, connections)?.tokenId
  const installations = [...Map.groupBy(connections, ({ installation }) => installation).values()]
  const readTokenIds = installations.flatMap((group) => chooseReadConnection(map, id, group)?.tokenId ?? [])
  return { ...provider, connections, ...(readTokenId && { readTokenId }), ...(isSelfHosted && { readTokenIds }) }
}

/**
 * Marks providers for which the maker's tools use another account than Orvane's reads do. The tools always use the
 * account cloud's primary connection.
 */
export function decorateWithMcpIdentity(
  provider: ProviderSummary,
  cloud: readonly CloudConnectionRow[],
): ProviderSummary {
  const { id: providerId, readTokenId, readTokenIds = [readTokenId] } = provider
  const primary = cloud.find((row) => row.provider === providerId && row.primaryKnown !== false)
  if (!primary || readTokenIds.includes(primary.tokenId)) return provider
  return { ...provider, qmMcpActsAs: [{ providerId, readTokenId: primary.tokenId }] }
}
