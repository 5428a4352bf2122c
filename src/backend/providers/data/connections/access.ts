import { providerNames, type ProviderId } from '#common/providers/provider-ids.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { ProviderCatalogue } from '#backend/providers/integrations/connections/catalogue.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'

/** Access to the connections of the signed-in account, or of the local owner. */
export interface ConnectionAccess {
  manager: IntegrationService
  catalogue: ProviderCatalogue
  /** Whether somebody is signed in. Always true where no account service is set up. */
  isSignedIn: () => boolean
  /** Answers a function that tells whether the account and its token are still the same. */
  watchCredential(): () => boolean
}

export class ProviderNotSignedInError extends CodedError {
  override name = 'ProviderNotSignedInError'

  constructor() {
    super('not_signed_in', 'Sign in to use your git hosts and trackers.', { kind: 'conflict' })
  }
}

export class ProviderNotConnectedError extends CodedError {
  override name = 'ProviderNotConnectedError'

  constructor(providerId: ProviderId) {
    const message = `${providerNames[providerId]} is not connected.`
    super('provider_not_connected', message, { kind: 'not-found', data: { providerId } })
  }
}

export async function listProviders({ catalogue, isSignedIn }: ConnectionAccess, force = false) {
  if (!isSignedIn()) throw new ProviderNotSignedInError()
  return catalogue.listProviders({ force })
}

/**
 * The connections of one provider. When none is known, the list is read again, because another device may have just
 * added one.
 */
export async function requireConnections(access: ConnectionAccess, providerId: ProviderId) {
  for (const force of [false, true]) {
    const connections = (await listProviders(access, force)).find(({ id }) => id === providerId)?.connections ?? []
    if (connections.length > 0) return connections
  }
  throw new ProviderNotConnectedError(providerId)
}
