import { connectionBaseUrl, installationKey, installationOf } from '#common/providers/addresses/base-urls.ts'
import { installationBaseUrlForItem } from '#common/providers/addresses/item-installation.ts'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import { normalizeReadCoverage, type ReadCoverage } from '#common/providers/coverage/read-coverage.ts'
import { integrationIdOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import { isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderConnection, ProviderSummary } from '#common/providers/provider-summary.ts'

/**
 * A connection through which data are read: that of a public provider, or of one installation of a self-hosted
 * provider.
 */
export interface ConnectionTarget {
  providerId: ProviderId
  integrationId: IntegrationId
  connectionId: string
  /** The installation's address. This and the next two members exist for a self-hosted provider only. */
  domain?: string
  baseUrl?: string
  installation?: string
}

export type TargetOutcome = 'ok' | 'incomplete' | 'failed'

export const targetKey = ({ integrationId, connectionId }: ConnectionTarget): string =>
  JSON.stringify([integrationId, connectionId])

/** The form in which the integration service takes a target. */
export const scopeOf = ({ integrationId, connectionId, domain }: ConnectionTarget) => ({
  providerId: integrationId,
  connectionId,
  domain,
})

/** The connection for reading: the one that the person chose, or else the primary one. */
function readConnectionFor({ readTokenId, readTokenIds = [] }: ProviderSummary, candidates: ProviderConnection[]) {
  return (
    candidates.find(({ tokenId }) => readTokenIds.includes(tokenId)) ??
    candidates.find(({ tokenId }) => tokenId === readTokenId) ??
    candidates.find(({ primaryForHost }) => primaryForHost) ??
    candidates.find(({ primary }) => primary) ??
    candidates[0]
  )
}

/** The connections of all connected providers that `reads` accepts. */
export function listTargets(
  providers: readonly ProviderSummary[],
  reads: (providerId: ProviderId) => boolean,
): ConnectionTarget[] {
  return providers.flatMap((provider) => {
    const { id: providerId, connected, connections } = provider
    const integrationId = integrationIdOf(providerId)
    if (!connected || !integrationId || !reads(providerId)) return []
    const isSelfHosted = isSelfHostedProvider(providerId)
    const usable = connections.filter(({ status }) => status !== 'pending')
    const groups = Map.groupBy(usable, (connection) =>
      isSelfHosted ? installationOf(providerId, connection) : undefined,
    )
    return [...groups].map(([installation, candidates]) => {
      const connection = readConnectionFor(provider, candidates)!
      const baseUrl = connectionBaseUrl(connection)
      const address = isSelfHosted && { domain: connection.domain ?? baseUrl, baseUrl, installation }
      return { providerId, integrationId, connectionId: connection.tokenId, ...address }
    })
  })
}

/** The connections of one provider that can read a host, a remote or an item's address. */
export function targetsServing(targets: readonly ConnectionTarget[], address: string | undefined): ConnectionTarget[] {
  const providerId = targets[0]?.providerId
  if (!address || !isSelfHostedProvider(providerId)) return [...targets]
  return matchRemoteUrlToConnections(targets, address, providerId)
}

export const servesInstallation = (target: ConnectionTarget, installation: string): boolean =>
  target.installation === installationKey(target.providerId, installation)

/** The connection through which an item was read, as far as its address tells. */
export function findTargetOfItem(targets: readonly ConnectionTarget[], providerId: ProviderId, url: string) {
  const own = targets.filter((target) => target.providerId === providerId)
  const installation = installationBaseUrlForItem(providerId, { url }, own)
  return own.find((target) => target.installation === installation) ?? targetsServing(own, url)[0]
}

export function coverageOfTarget(target: ConnectionTarget, outcome: TargetOutcome): ReadCoverage {
  const { providerId, connectionId: tokenId, installation } = target
  const entries = installation && {
    installationReadCoverage: [{ providerId, installation, tokenId, ...(outcome !== 'ok' && { incomplete: true }) }],
  }
  if (outcome === 'ok') return { ...entries }
  const hasFailed = outcome === 'failed'
  return normalizeReadCoverage({
    ...entries,
    [hasFailed ? 'failedProviderIds' : 'incompleteProviderIds']: [providerId],
    failedConnectionIds: hasFailed ? [tokenId] : [],
    incompleteConnectionIds: hasFailed ? [] : [tokenId],
  })
}
