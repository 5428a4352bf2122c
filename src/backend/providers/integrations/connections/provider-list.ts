/*
 * Groups the configured connections by integration into one summary for each known integration,
 * including those without a connection.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { integrationIds, providerIdOf } from '#common/providers/integration-ids.ts'
import { isSelfHostedProvider, providerNames } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { ConfiguredConnection } from '../frame/configured-connections.ts'

/** Makes the list of all providers that can be connected. */
export function buildProviderSummaries(configured: readonly ConfiguredConnection[]): ProviderSummary[] {
  return integrationIds.map((integrationId) => {
    const id = providerIdOf(integrationId)
    const records = configured.filter((record) => record.integrationId === integrationId)
    const primary = records.find((record) => record.primary)
    const connections = records.map((record) => {
      const { id: tokenId, type, accountName, resourceName, resourceId, domain, baseUrl } = record
      // Self-hosted providers can have a primary record for each installation, so the record's own
      // flag is kept here.
      const primaryForHost = isSelfHostedProvider(id) ? record.primary : undefined
      const details = withoutUndefined({ type, accountName, resourceName, resourceId, domain, baseUrl, primaryForHost })
      // Only the first primary record gets `primary: true`. With two flagged records on hosts A
      // and B, both have `primaryForHost`, but just A's is `primary`.
      return { ...details, tokenId, primary: record === primary }
    })
    return { id, name: providerNames[id], connected: connections.length > 0, connections }
  })
}
