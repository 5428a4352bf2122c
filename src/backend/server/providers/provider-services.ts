/*
 * Creates the provider connections and keeps them in step with the account. When an account
 * service is configured, its cloud sends requests through `fetchQmApi`, which is scoped by the
 * credential's tenure. Remembered refusals are dropped when the provider list is invalidated and
 * when `auth-changed` brings a new tenure; the latter also makes the connections follow the
 * account. A change of the providers is announced as `providers-changed`.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { createQmApiFetch } from '#backend/providers/data/records/account-cloud-fetch.ts'
import { digestToken } from '#backend/account/credential.ts'
import { noAccountService } from '#backend/account/account-http.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { HttpClient } from '#backend/providers/clients/core/http-client.ts'
import type { AccountCloud } from '#backend/providers/integrations/connections/owner-context.ts'
import {
  createProviderConnections,
  type ProviderConnectionsOptions,
} from '#backend/providers/integrations/provider-connections.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { createAccountServices } from '../accounts/account-services.ts'
import type { ServiceContext } from '../services.ts'

type Accounts = ReturnType<typeof createAccountServices>

interface Neighbours extends Pick<ProviderConnectionsOptions, 'invalidateProviderList'> {
  events: BackendEventEmitter
  http: HttpClient
  lib: GitLibrary
  accounts: Accounts
}

/** Creates the connections to git hosts and trackers, and the integrations that read through them. */
export function createProviderServices(
  { db, secrets, logger, onRelease }: ServiceContext,
  { events, accounts, lib, ...neighbours }: Neighbours,
) {
  // The token and the tenure are read through functions at the time of use, so a request after a
  // new sign-in carries the new token.
  const { fetchQmApi, forgetRefusals } = createQmApiFetch(
    (path, init = {}) => accounts.http.send(path, init, accounts.holders.getAccessToken()),
    { scope: () => accounts.holders.getCredentialTenure() },
  )
  // Without an account service there is no cloud, and `followAccount` below returns at once.
  const cloud = accounts.apiUrl ? { ...toAccountCloud(accounts), request: fetchQmApi } : undefined
  const log = logger.child('providers')
  const connections = createProviderConnections({
    ...neighbours,
    // Must stay below the spread of `neighbours`, which holds a function of the same name that
    // would otherwise replace this one. Refusals are forgotten first, so that they cannot affect
    // what the invalidation sets off.
    invalidateProviderList(request) {
      forgetRefusals()
      return neighbours.invalidateProviderList(request)
    },
    db,
    secrets,
    cloud,
    logger: log,
    async getOpenRemotes() {
      // A repository that is gone or not trusted has no remotes to offer.
      const lists = await mapSettledWithConcurrency(db.getRepos(), providerConcurrency, async ({ path }) =>
        (await lib.open(path)).remotes.getRemotes(),
      )
      // Duplicates are kept: two clones of one repository offer the same remote twice.
      return lists.flatMap((list) => (list.status === 'fulfilled' ? list.value : []))
    },
    guardEpoch: (operation) => accounts.auth.guardEpoch(operation),
    announce: (providers) => void events.emit('providers-changed', { providers }),
  })
  let tenure = accounts.holders.getCredentialTenure()
  const followAccount = () => {
    if (!cloud || tenure === accounts.holders.getCredentialTenure()) return
    // Updated before the providers are listed. If that fails, the error is only logged, and
    // another `auth-changed` with the same tenure does not try again.
    tenure = accounts.holders.getCredentialTenure()
    forgetRefusals()
    connections
      .followAccountChange()
      .catch((err: unknown) => log.warn('the providers of the account could not be listed', { err }))
  }
  events.on('auth-changed', followAccount)
  onRelease(() => {
    events.off('auth-changed', followAccount)
    connections.service.dispose()
  })
  return connections
}

function toAccountCloud({ holders, http }: Accounts): Omit<AccountCloud, 'request'> {
  return {
    getCredential() {
      const token = holders.getAccessToken()
      // The digest identifies the token without handing the token itself to the connections.
      return token && { fingerprint: digestToken(token.reveal()), tenure: holders.getCredentialTenure() }
    },
    async fetchAccountInfo() {
      const token = holders.getAccessToken()
      // Here a missing token is an error, while `getCredential` answers undefined for it.
      if (!token) throw noAccountService()
      return http.fetchAccountInfo(token)
    },
  }
}
