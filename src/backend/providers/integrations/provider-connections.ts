import { randomUUID } from 'node:crypto'
import { LostKeyError } from '#common/server/lost-key-error.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { ProviderConnectionStore } from '#backend/storage/tables/provider-connections.ts'
import type { HttpClient } from '../clients/core/http-client.ts'
import { createLoggedNotices } from '../clients/frame/context.ts'
import { createProviderCatalogue, type CatalogueNeighbours, type ProviderCatalogue } from './connections/catalogue.ts'
import type { AccountCloud } from './connections/owner-context.ts'
import { PendingRegistrationStorageError } from './connections/errors.ts'
import { createOwnerStore } from './connections/owner-store.ts'
import { createProviderTokenAccount, type ProviderTokenAccount } from './connections/token-account.ts'
import { checkToken } from './connections/token-check.ts'
import { createProviderGitCredentialLookup } from './credentials/git-credential.ts'
import { CloudProviderTokenSource } from './credentials/token-source.ts'
import type { IntegrationContext, IntegrationHooks } from './frame/context.ts'
import { IntegrationService } from './frame/integration-service.ts'
import { createIntegrationReadCache } from './frame/read-cache.ts'
import { createIntegrationStorage, readSealed, type Sealer } from './frame/stored-values.ts'

export interface ProviderConnectionsOptions extends Pick<
  CatalogueNeighbours,
  'logger' | 'guardEpoch' | 'invalidateProviderList' | 'announce'
> {
  db: ProviderConnectionStore
  secrets: Sealer
  http: HttpClient
  /** Absent where no account service is set up. */
  cloud: AccountCloud | undefined
  getOpenRemotes: IntegrationContext['repositories']['getOpenRemotes']
}

const ownersKey = 'token-owners'
/** The setting that keeps encrypted tokens whose key is missing, in case that somebody finds the key again. */
const setAsideKey = 'token-owners-set-aside'
const recoveryKey = 'credential-recovery'

/**
 * Connects the tokens with the integrations that use them and the list that shows them. Nothing is read or sent before
 * it is needed.
 */
export function createProviderConnections({
  db,
  secrets,
  http,
  cloud,
  getOpenRemotes,
  ...neighbours
}: ProviderConnectionsOptions) {
  const { logger } = neighbours
  const storage = createIntegrationStorage(db, secrets)
  const store = createOwnerStore({
    read() {
      try {
        return readSealed(db, secrets, ownersKey)
      } catch (err) {
        if (!(err instanceof LostKeyError)) throw err
        logger.warn('the key of the provider tokens is gone: they were set aside', { err })
        db.setProviderSecret(setAsideKey, db.getProviderSecret(ownersKey)!)
        db.setProviderValue(recoveryKey, randomUUID())
        db.deleteProviderSecret(ownersKey)
        return undefined
      }
    },
    write(text) {
      db.setProviderSecret(ownersKey, secrets.encrypt(text))
      tokenSource.clear()
    },
  })
  const tokens: ProviderTokenAccount = createProviderTokenAccount({
    store,
    cloud,
    checkToken: (token) => checkToken(service, token),
    commitRegistration: (change): Promise<unknown> => catalogue.commitRegistration(change),
  })
  const tokenSource = new CloudProviderTokenSource(tokens.qmApiFetch)
  const service: IntegrationService = new IntegrationService({
    http,
    storage,
    // No setting names a host whose certificate may go unchecked.
    config: { getRemoteConfigs: () => [] },
    // With an account service the page has sent the person through the sign-in, and only the sync is left to do.
    account: {
      getAccount: () => tokens.getAccount(),
      qmApiFetch: tokens.qmApiFetch,
      connect: async () => cloud !== undefined,
    },
    cache: createIntegrationReadCache(),
    repositories: { getOpenRemotes },
    hooks: createHooks(logger, ({ connectionId, refused }) => catalogue.noteCredential(connectionId, refused)),
  })
  const catalogue: ProviderCatalogue = createProviderCatalogue({ ...neighbours, service, tokens, storage })

  return {
    service,
    tokens,
    catalogue,
    tokenSource,
    /** Identifies the last time when the stored tokens had to be set aside. */
    getCredentialRecovery(): { id: string } | null {
      try {
        store.find('')
      } catch (err) {
        // While the keyring is locked nobody knows.
        if (!(err instanceof PendingRegistrationStorageError)) throw err
      }
      const id = db.getProviderValue(recoveryKey)
      return id === undefined ? null : { id }
    },
    lookupProviderGitCredential: createProviderGitCredentialLookup({ source: tokenSource, catalogue, logger }),
    /**
     * To be called when another account has signed in. The last account's sessions are removed at once, even if the new
     * list can't be read.
     */
    async followAccountChange(): Promise<void> {
      tokenSource.clear()
      catalogue.forgetAccount()
      await service.forgetCloudConnections()
      await catalogue.listProviders()
    },
  }
}

export type ProviderConnections = ReturnType<typeof createProviderConnections>

function createHooks(
  logger: ScopedLogger,
  onCredentialChecked: IntegrationHooks['session']['onCredentialChecked'],
): IntegrationHooks {
  return {
    connection: {
      onStarted: (event, source) => logger.info('connecting providers', { ...event, source }),
      onCompleted: (event, source) => logger.info('connected providers', { ...event, source }),
      onConnectedChanged: (event) => logger.debug('provider connections synced', event),
      onStateChanged: (event) => logger.info('provider connection changed', event),
    },
    // The page has asked the person before it sent its request.
    onConfirmDisconnect: async () => ({ signOut: true }),
    session: { onCredentialChecked, onRefreshSkipped: (event) => logger.debug('session refresh skipped', event) },
    ui: {
      ...createLoggedNotices(logger),
      onDisconnectedAfterTooManyFailures: (name) => logger.warn('session dropped after too many failures', { name }),
    },
  }
}
