import { createAccountBackend } from '#backend/account/account-backend.ts'
import { createAccountHttp } from '#backend/account/account-http.ts'
import { createAccountService } from '#backend/account/account-service.ts'
import { createAiCreditsBackend, createAiCreditsService } from '#backend/account/ai-credits.ts'
import { createAuthService } from '#backend/account/auth-service.ts'
import { createCloudAccount, localOwnerAccount } from '#backend/account/cloud-account.ts'
import { createCredentialRejectionReporter } from '#backend/account/rejection-reporter.ts'
import { createStoredToken, ignoredStoredToken } from '#backend/account/stored-token.ts'
import { AccountTokenHolders } from '#backend/account/token-holders.ts'
import { accountUserData, createUserDataStore, profileUserData } from '#backend/account/user-data.ts'
import { createAccessTokenProbe } from '#backend/account/verify-token.ts'
import type { ActiveOrgPolicy } from '#backend/agents/launch/caps/org-policy.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { observeFetch } from '#backend/foundation/utilities/observe-fetch.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import type { ServiceContext } from '../services.ts'
import { createActiveOrganizationService, parseWhoami, whoamiCacheKey } from './active-organisation.ts'
import { createFeatureFlags } from './feature-flags.ts'

/**
 * Creates everything that talks to the maker's account service. While that has no address, none of it sends or waits
 * for anything.
 */
export function createAccountServices(
  context: ServiceContext,
  { events, fetch }: { events: BackendEventEmitter; fetch: Fetch },
) {
  const { dataDir, db, logger, secrets } = context
  const apiUrl = context.makerServices.account
  const serviceConfigured = apiUrl !== ''

  const holders = new AccountTokenHolders({
    stored: serviceConfigured
      ? createStoredToken({ dataDir, secrets, logger: logger.child('auth') })
      : ignoredStoredToken,
    serviceConfigured,
    allowDevTokenImport: false,
    // Uses `activeOrganization` and `account`, which are declared further down, so it must not run
    // before this function has passed those lines. The refresh needs a stored `whoami`; signing
    // out has emptied that cache, so a later sign-in doesn't ask from here.
    announceChange(change) {
      // Before anybody hears of it, so that nobody finds what belonged to the account that is gone.
      if (!change.authenticated) activeOrganization.clearPersistedAuthCaches()
      events.emit('auth-changed', change)
      // Another token may be another person's, which only the service can tell.
      if (change.authenticated && loadWhoami()) void account.refresh('auth-changed')
    },
    announceRejection: (state) => events.emit('auth-credential-rejected', state),
    logger: logger.child('auth'),
  })
  const accessTokenProbe = createAccessTokenProbe({ apiUrl, fetch, logger })
  const rejections = createCredentialRejectionReporter({ probe: accessTokenProbe, holders, logger })
  // Only answers to requests that carried an authorization are reported, since the status of any
  // other request says nothing about the token.
  const http = createAccountHttp({
    apiUrl,
    fetch: observeFetch(fetch, {
      sent() {},
      observe(_address, authorization, status) {
        if (authorization) rejections.observe('account', status)
      },
    }),
  })

  // Reads the database at each call, so a cleared cache counts at once.
  const loadWhoami = () => (serviceConfigured ? parseWhoami(db.getSettingParsed(whoamiCacheKey)) : null)
  const activeOrganization = createActiveOrganizationService({
    db,
    events,
    // The arrow puts off the lookup of `account`, which doesn't exist yet at this point.
    whoami: () => account.whoami(),
    readCached: loadWhoami,
  })
  const account = createAccountService({
    backend: createAccountBackend({ holders, http, logger }),
    holders,
    persistence: {
      loadWhoami,
      saveWhoami(whoami) {
        // The order matters: clearing also empties the `whoami` cache, so the old answer is read
        // first and the new one is written last. With 'u1' stored and 'u2' arriving, the caches of
        // 'u1' go and then 'u2' is stored. The same user keeps the caches and the chosen
        // organisation.
        const before = loadWhoami()
        if (before && before.user.id !== whoami.user.id) activeOrganization.clearPersistedAuthCaches()
        db.setSetting(whoamiCacheKey, JSON.stringify(whoami))
      },
    },
    logger,
  })

  return {
    apiUrl,
    holders,
    http,
    accessTokenProbe,
    rejections,
    auth: createAuthService({ apiUrl, http, holders }),
    account,
    activeOrganization,
    /** The rules that the organisation sets for agents; null without any. */
    agentPolicy(): ActiveOrgPolicy | null {
      // Goes by the stored answer and sends no request. Without a stored `whoami`, or with an
      // organisation that sets no rules, the result is null.
      const { name: orgName, agentPolicy: policy } = activeOrganization.readPersisted() ?? {}
      return orgName !== undefined && policy ? { orgName, policy } : null
    },
    cloudAccount: serviceConfigured ? createCloudAccount({ holders, http, logger }) : localOwnerAccount,
    userData: createUserDataStore(serviceConfigured ? accountUserData({ holders, http }) : profileUserData(db)),
    aiCredits: createAiCreditsService({ backend: createAiCreditsBackend({ holders, http, logger }), holders }),
    featureFlags: createFeatureFlags(context, { events, fetch, holders, account }),
  }
}
