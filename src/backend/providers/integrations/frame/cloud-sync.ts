/*
 * Brings the local records of cloud connections in line with the token service, one integration at
 * a time but all integrations side by side. For each it deletes records that are no longer listed,
 * fetches sessions for new or changed ones, sets the primary connection, and only then tells the
 * integration objects of each host. The result names the integrations that have a listed
 * connection.
 */
import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import {
  integrationIds,
  isSelfHostedIntegration,
  providerIdOf,
  type IntegrationId,
} from '#common/providers/integration-ids.ts'
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { IntegrationRegistry } from './integration-registry.ts'
import { baseUrlOf, type CloudConnection } from './session.ts'

/** Makes the configured connections match the token service's list. Does nothing when that can't be read. */
export async function syncCloudIntegrations(
  registry: IntegrationRegistry,
  force: boolean,
): Promise<Set<IntegrationId> | undefined> {
  const { ctx, authenticationService } = registry
  // Without an account the list is empty rather than unreadable, so the cloud records are removed
  // below.
  const connections = (await ctx.account.getAccount())
    ? await authenticationService.cloudIntegrations.getConnections()
    : []
  // Going on without a list would delete every cloud record because of a passing failure.
  if (!connections) return undefined
  const connectionsOf = (id: IntegrationId) => connections.filter(({ provider }) => provider === providerIdOf(id))
  await Promise.all(integrationIds.map((id) => syncIntegration(registry, id, connectionsOf(id), force)))
  const connected = integrationIds.filter((id) => connectionsOf(id).length > 0)
  ctx.hooks.connection.onConnectedChanged({ integrationIds: connected })
  return new Set(connected)
}

async function syncIntegration(
  registry: IntegrationRegistry,
  id: IntegrationId,
  listed: CloudConnection[],
  force: boolean,
) {
  const { configured, authenticationService } = registry
  const isSelfHosted = isSelfHostedIntegration(id)
  // Integrations that aren't self-hosted share one group, the empty host. For a self-hosted one,
  // undefined marks an invalid domain.
  const hostOf = ({ domain }: { domain?: string }) => (isSelfHosted ? normalizeDomain(domain) : '')
  const connections = listed.filter((connection) => {
    if (hostOf(connection) === undefined)
      Logger.warn(`Invalid domain for ${id} integration: ${connection.domain}. Ignoring.`)
    return hostOf(connection) !== undefined
  })
  const records = configured.getConfigured(id, { cloud: true })
  // Taken before the loops below change the records, to tell later whether a host's primary
  // connection is another one.
  const primariesBefore = new Map(records.filter(({ primary }) => primary).map((record) => [hostOf(record), record.id]))

  // The records come first, so that an integration that looks for its primary connection finds the right one.
  for (const record of records) {
    if (!connections.some((connection) => connection.id === record.id))
      await configured.deleteConnection(id, record.id, true)
  }
  for (const connection of connections) {
    const record = records.find((each) => each.id === connection.id)
    const isCurrent = record && (!isSelfHosted || record.baseUrl === baseUrlOf(connection))
    if (force || !isCurrent) {
      // Passing the connection spares a new read of the list for each one.
      await authenticationService
        .getSession(id, { connectionId: connection.id, cloud: true }, { sync: true, refetch: true, connection })
        .catch(async (err: unknown) => {
          Logger.error(err)
          if (record) return
          // Listed without its session, its reads fail and say so. Left out, it would look like no connection.
          const { accountName, domain } = connection
          const address = isSelfHosted && { domain, baseUrl: baseUrlOf(connection) }
          await configured.addOrUpdateConfigured({
            id: connection.id,
            integrationId: id,
            cloud: true,
            scopes: '',
            accountName,
            ...address,
          })
        })
    }
    // Comes after the session is stored, because only a connection with a record can be made
    // primary.
    if (connection.primary) await configured.setPrimaryConnection(id, connection.id)
  }

  // Hosts of the old records are included, so that one whose last connection was just deleted
  // still hears that it is disconnected.
  for (const host of new Set([...connections, ...records].map(hostOf))) {
    const integration = await registry.get(id, host)
    // If the primary was a and is now b, the integration switches before its connection state is
    // synced.
    if (primariesBefore.get(host) !== configured.resolveConnectionId(id, { domain: host, cloud: true }))
      await integration?.switchConnection()
    const isConnected = connections.some((connection) => hostOf(connection) === host)
    await integration?.syncCloudConnection(isConnected ? 'connected' : 'disconnected', force)
  }
}
