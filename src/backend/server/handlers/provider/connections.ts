/*
 * Checks what a page asks about its connections and carries it out through the catalogue, the
 * token service, the reads and the visibility service. A change of connection takes a fixed path:
 * the change itself, a fresh provider list, then a refresh in the background. If the list or the
 * refresh fails, that is only logged, because the change already stands. Disconnecting and
 * reconnecting also hold a guard, which is called again after their waits and stops them once the
 * account has changed.
 */
import { z } from 'zod'
import { integrationIdOf } from '#common/providers/integration-ids.ts'
import { isProviderId, isSelfHostedProvider, providerIds, type ProviderId } from '#common/providers/provider-ids.ts'
import type { AllVisibleToken } from '#common/providers/read-health.ts'
import { parseVisibilityScope } from '#common/providers/visibility/visibility-scope.ts'
import { isNonBlankText } from '#common/providers/write-checks.ts'
import { CodedError, invalidRequest } from '#common/server/coded-error.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { AuthSupersededError } from '#backend/account/auth-service.ts'
import {
  listProviders,
  ProviderNotSignedInError,
  requireConnections,
} from '#backend/providers/data/connections/access.ts'
import { ProviderVisibilityInvalidError } from '#backend/providers/data/visibility/visibility-service.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { expectedEpoch } from '../sign-in.ts'

type Services = Pick<BackendServices, 'accounts' | 'providers' | 'providerActions' | 'providerVisibility' | 'logger'>

const provider = z.enum(providerIds)
/**
 * Zod keeps just these two fields of what the page sends and drops others, such as `revision`. A
 * generation of 0 fails and counts as not loaded.
 */
const holderSchema = z.object({ instanceId: z.string().min(1), generation: z.int().min(1) })

/**
 * Parses strictly, so that one bad entry refuses the whole scope. Only a self-hosted provider may
 * have `installations`: the same scope that passes for `githubEnterprise` is refused for `github`,
 * with the message for malformed input.
 */
function requireScope(providerId: ProviderId, value: unknown, refusal: string) {
  const scope = parseVisibilityScope(value, 'strict')
  if (!scope || (scope.installations && !isSelfHostedProvider(providerId)))
    throw new ProviderVisibilityInvalidError(refusal)
  return scope
}

/**
 * Requests for connecting git hosts and trackers, for choosing the connection that reads, and for hiding parts of what
 * it sees.
 */
export function createProviderConnectionHandlers(services: Services) {
  const { accounts, providers, providerActions, providerVisibility } = services
  const { catalogue, tokens, service } = providers
  const { access, reads } = providerActions
  const logger = services.logger.child('provider')

  /** Reads the provider list again from the token service. The catalogue has already announced the list that it had. */
  const listAgain = (failure: string) =>
    listProviders(access, true).catch((err: unknown) => logger.warn(failure, { err }))
  // Not awaited, so that the answer does not wait for the hosts. The catch keeps a failed refresh
  // from becoming an unhandled rejection.
  const startRefresh = (failure: string) => void reads.refresh().catch((err: unknown) => logger.warn(failure, { err }))

  // Without an id the catalogue has to find the connection itself, and with two of them it reports
  // that it cannot, which becomes the conflict below. The answer names the connection that was
  // really removed, so a caller who gave no id learns it, too.
  async function disconnect(providerId: ProviderId, tokenId?: string) {
    const guard = accounts.auth.guardEpoch('disconnect')
    if (!access.isSignedIn()) throw new ProviderNotSignedInError()
    // A registration that is set aside is no connection, and still has to be removable by its id.
    if (tokenId === undefined) await requireConnections(access, providerId)
    // Another account may have signed in during any wait. Without this call the removal could hit
    // the connections of the new one.
    guard()
    const removal = await catalogue.disconnect(providerId, tokenId)
    guard()
    if (!removal.ok)
      throw new CodedError('ambiguous_connection', 'Choose a connection to disconnect.', { kind: 'conflict' })
    // Comes after the check of the result, so that a refused removal leaves the warnings in place.
    reads.clearObservedWarnings(providerId)
    await listAgain('disconnect: post-remove providers re-list failed; announcing the kept list')
    guard()
    startRefresh('disconnect: background post-remove refresh failed')
    return {
      ok: true as const,
      tokenId: removal.tokenId,
      allVisibleDropToken: removal.allVisibleDropToken as AllVisibleToken,
      ...(removal.remoteCleanupPending && { remoteCleanupPending: true as const }),
    }
  }

  return {
    listProviders: checked([optional(z.object({ forceRefresh: z.boolean().optional() }))], async (options) => {
      const start = performance.now()
      const list = await listProviders(access, options?.forceRefresh)
      const connected = list.filter((each) => each.connected).length
      logger.info('provider list latency', {
        ms: Math.round(performance.now() - start),
        providers: list.length,
        connected,
      })
      return list
    }),
    registerSelfHosted: (request) => tokens.registerSelfHosted(request),
    moveSelfHostedConnection: (request) => tokens.moveSelfHostedConnection(request),
    getCredentialRecovery: () => providers.getCredentialRecovery(),
    disconnect: checked([provider], (providerId) => disconnect(providerId)),
    disconnectConnection: checked([provider, id], disconnect),

    prepareReconnect: checked(
      [provider, z.unknown(), optional(id), expectedEpoch],
      async (providerId, redirectUri, tokenId, epoch) => {
        if (!isNonBlankText(redirectUri)) throw invalidRequest('Invalid redirect URI')
        // The epoch comes from the page, so a sign-in that happened before this request arrived
        // counts as well as one during it.
        const guard = accounts.auth.guardEpoch('reconnect', epoch)
        // Decides whether a failure may be softened. A change of account is thrown on; after
        // anything else it returns, and the catch that called it goes on with its own answer.
        function survive(err: unknown) {
          guard()
          if (err instanceof AuthSupersededError) throw err
        }
        let url: string
        // An epoch that is already out of date ends the request here, before a connect address is
        // asked for.
        guard()
        try {
          url = await accounts.auth.getConnectUrl(redirectUri, providerId)
        } catch (err) {
          survive(err)
          return { error: errorMessage(err) }
        }
        guard()
        if (tokenId === undefined) return { url }
        // A failure to arm does not cost the person the address: it is logged, and the reconnect
        // goes on without it.
        await catalogue.armReconnect(providerId, tokenId).catch((err: unknown) => {
          survive(err)
          logger.warn('reconnect: arming the replacement failed', { providerId, tokenId, err })
        })
        // If the account changed while the replacement was being armed, it has to be disarmed
        // before the error goes out. Otherwise it would stay armed for a reconnect whose address
        // the page never gets.
        try {
          guard()
        } catch (err) {
          catalogue.disarmReconnect(tokenId)
          throw err
        }
        return { url }
      },
    ),
    // A page that is not signed in gets an empty list, not an error, and the catalogue is not
    // asked.
    resolveConnectReturn: async () => (access.isSignedIn() ? catalogue.resolveReturn(false) : []),

    setPrimaryConnection: checked([provider, id], async (providerId, connectionId) => {
      // Looked up before the switch, so that an id which is not among the provider's connections
      // ends as 'not-found' and changes nothing.
      if (!(await requireConnections(access, providerId)).some(({ tokenId }) => tokenId === connectionId)) {
        const message = `Connection '${connectionId}' is not configured for provider '${providerId}'`
        throw new CodedError('provider_not_connected', message, { kind: 'not-found' })
      }
      await service.setPrimaryConnection(integrationIdOf(providerId)!, connectionId)
      await listAgain('setPrimaryConnection: post-switch providers re-list failed; announcing the retained list')
      // Only now, or a read could still take the old connection from the list.
      const allVisibleDropToken = reads.resetProvider(providerId)
      startRefresh('setPrimaryConnection: background post-switch refresh failed')
      return { allVisibleDropToken }
    }),
    setReadConnection: checked([provider, orNull(id)], async (providerId, tokenId) => {
      if (!access.isSignedIn()) throw new ProviderNotSignedInError()
      // Here the catalogue hands out the drop token together with the change, whereas
      // `setPrimaryConnection` gets it from `resetProvider` after listing again.
      const allVisibleDropToken = (await catalogue.setReadConnection(providerId, tokenId)) as
        | AllVisibleToken
        | undefined
      await listAgain('setReadConnection: post-change providers re-list failed; announcing the committed list')
      startRefresh('setReadConnection: background post-change refresh failed')
      return { allVisibleDropToken }
    }),

    getProviderVisibility: () => providerVisibility.getVisibility(),
    setProviderVisibility: checked(
      [z.string(), z.unknown(), z.unknown(), z.unknown()],
      (providerId, hidden, base, given) => {
        // Checked here and not by the `provider` schema, which lets the message name the id, as in
        // 'Unknown provider: sourcehut'.
        if (!isProviderId(providerId)) throw invalidRequest(`Unknown provider: ${providerId}`)
        const scope = requireScope(providerId, hidden, 'Malformed hidden scope')
        const baseScope = requireScope(providerId, base, 'Malformed base scope')
        // `safeParse` gives no data for a bad holder, which turns into a request to reload. A
        // well-formed one that is out of date passes here and is refused by the service.
        const holder = holderSchema.safeParse(given).data
        if (!holder) throw new ProviderVisibilityInvalidError('The hidden scope is not loaded; reload it before saving')
        return providerVisibility.setVisibility(providerId, scope, baseScope, holder)
      },
    ),
  } satisfies HandlerSet<'provider'>
}
