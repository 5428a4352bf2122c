import type { _GitRemote } from '#backend/git/records/remote.ts'
import { providerIdOf, type IntegrationId } from '#common/providers/integration-ids.ts'
import type { IntegrationApis } from '../apis/integration-apis.ts'
import { createCloudIntegrations } from './cloud-integrations.ts'
import type { ConfiguredIntegrationService } from './configured-connections.ts'
import type { IntegrationContext } from './context.ts'
import { createGate } from './gate.ts'
import type { IntegrationBase } from './integration-base.ts'
import type { RemotePlace } from './remote-connections.ts'
import { domainsMatch, isExpired, sessionFromCloudToken } from './session.ts'
import type { CloudConnection, ProviderSession, SessionDescriptor } from './session.ts'

export interface SessionOptions {
  /** Whether the token service is also asked for a connection that isn't configured here. */
  sync?: boolean
  /** Whether it is asked even when a valid session is stored. */
  refetch?: boolean
  refreshRejectedToken?: boolean
  isRejectedToken?: (accessToken: string) => boolean
  /** The connection, when the caller has just read it and the list needn't be read again. */
  connection?: CloudConnection
}

interface Neighbours {
  ctx: IntegrationContext
  configured: ConfiguredIntegrationService
  apis: IntegrationApis
  resolveRemote: (remote: _GitRemote) => Promise<(RemotePlace & { integration: IntegrationBase }) | undefined>
}

/** Finds the session of a connection: the stored one while it is valid, or else a new one from the token service. */
export function createAuthenticationService({ ctx, configured, apis, resolveRemote }: Neighbours) {
  const cloudIntegrations = createCloudIntegrations(ctx.account)
  const gate = createGate()

  async function findConnection(id: IntegrationId, connectionId: string | undefined, domain: string | undefined) {
    const connections = await cloudIntegrations.getConnections()
    if (!connections) throw new Error('The provider connections are unavailable')
    return connections.find(
      (connection) =>
        connection.provider === providerIdOf(id) &&
        (connectionId === undefined ? domainsMatch(id, connection.domain, domain) : connection.id === connectionId),
    )
  }

  async function getSession(
    id: IntegrationId,
    descriptor: SessionDescriptor,
    options: SessionOptions = {},
  ): Promise<ProviderSession | undefined> {
    const signOutMark = configured.getSignOutMark()
    const stored = await configured.getStoredSession(id, descriptor)
    if (stored?.cloud === false || descriptor.cloud === false) return stored
    const isRejected =
      !!stored && (options.isRejectedToken?.(stored.accessToken) ?? options.refreshRejectedToken ?? false)
    if (stored && !isRejected && !options.refetch && !isExpired(stored)) return stored
    const connectionId = stored?.id ?? configured.resolveConnectionId(id, descriptor)
    if (!options.sync && !configured.getConfigured(id, { cloud: true }).some((record) => record.id === connectionId))
      return undefined

    return gate('fetchSession', [id, connectionId ?? descriptor.domain, isRejected, signOutMark], async () => {
      const connection = options.connection ?? (await findConnection(id, connectionId, descriptor.domain))
      const token = connection && (await cloudIntegrations.getToken(connection.id, isRejected || isExpired(stored)))
      if (!connection || !token) return undefined
      const session = sessionFromCloudToken(id, connection, token)
      const isStored = await configured.storeSession(id, session, {
        signOutMark,
        expectedStoredAccessToken: stored?.accessToken,
      })
      return isStored ? session : configured.getStoredSession(id, { ...descriptor, connectionId: connection.id })
    })
  }

  return {
    apis,
    cloudIntegrations,
    resolveRemote,
    getSession,
    getSignOutMark: () => configured.getSignOutMark(),

    deleteSession: (id: IntegrationId, descriptor: SessionDescriptor, signOutMark: number) =>
      configured.deleteStoredSessions(id, descriptor, { signOutMark }),

    async deleteAllSessions(id: IntegrationId, domain: string): Promise<void> {
      const connectionIds = configured.getConfigured(id, { domain }).map((record) => record.id)
      // Also without a record: a store that is under way must not outlive the sign-out.
      for (const connectionId of connectionIds.length > 0 ? connectionIds : [undefined]) {
        await configured.deleteStoredSessions(id, { connectionId, domain }, { signOut: true })
      }
    },

    /** Makes a check for whether the session is still the stored one. A write runs it right before it is sent. */
    trackStoredSession: (id: IntegrationId, session: ProviderSession) => ({
      isCurrent: async (): Promise<boolean> =>
        (await configured.peekStoredSession(id, session.id, session.cloud).catch(() => undefined))?.accessToken ===
        session.accessToken,
    }),
  }
}

export type AuthenticationService = ReturnType<typeof createAuthenticationService>
