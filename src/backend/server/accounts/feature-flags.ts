/*
 * Connects the general flags client to this installation's database, account and events. Flags are
 * cached in a setting that is cleared together with the account's other caches. The variants that
 * come with the flags are kept in memory only, tied to the credential they were assigned under.
 */
import { isDeepStrictEqual } from 'node:util'
import { textOf } from '#common/json/read.ts'
import { deviceIdKey } from '#common/settings/profile-seed.ts'
import type { Fetch } from '#backend/account/account-http.ts'
import type { AccountService } from '#backend/account/account-service.ts'
import type { CredentialSource } from '#backend/account/credential.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { parseFlagList } from '#backend/foundation/flags/feature-flag.ts'
import { createFeatureFlagsClient } from '#backend/foundation/flags/feature-flags-client.ts'
import type { ServiceContext } from '../services.ts'
import { featureFlagsCacheKey } from './active-organisation.ts'

/** Knows the feature flags of the installation or account, and the variants of experiments that they give it. */
export function createFeatureFlags(
  { db, logger, makerServices, orbiterRuntime }: ServiceContext,
  {
    events,
    fetch,
    holders,
    account,
  }: { events: BackendEventEmitter; fetch: Fetch; holders: CredentialSource; account: AccountService },
) {
  // Variants count only for the tenure in which they arrived. Once the credential's tenure
  // differs, `experimentArms` answers with an empty object until new ones are assigned, so nobody
  // inherits another's experiments.
  let assigned = { tenure: holders.getCredentialTenure(), arms: {} as Record<string, string> }
  const experimentArms = () => (assigned.tenure === holders.getCredentialTenure() ? assigned.arms : {})

  const client = createFeatureFlagsClient({
    auth: holders,
    apiUrl: makerServices.featureFlags,
    logger,
    providerFetch: fetch,
    accountId: async () => (await account.whoami())?.user.id ?? null,
    persistence: {
      loadAuthenticatedFlags: () => parseFlagList(db.getSetting(featureFlagsCacheKey) ?? ''),
      saveAuthenticatedFlags: (flags) => db.setSetting(featureFlagsCacheKey, JSON.stringify({ flags })),
    },
    telemetry: {
      // The device id from the settings goes first; the runtime's install id fills in when there
      // is none.
      getDeviceID: () => textOf(db.getSettingParsed(deviceIdKey)) ?? orbiterRuntime.installId,
      assignExperiments(flags) {
        // Flags without a variant drop out: `a` with variant `x` and `b` without one give `{ a:
        // 'x' }`.
        const arms = Object.fromEntries(flags.flatMap(({ key, variant }) => (variant ? [[key, variant]] : [])))
        // Compares with the arms that count now, not with the raw `assigned`, so the same arms
        // under a new tenure are stored and announced again.
        if (isDeepStrictEqual(arms, experimentArms())) return
        assigned = { tenure: holders.getCredentialTenure(), arms }
        events.emit('experiment-arms-changed', arms)
      },
    },
  })
  return { ...client, experimentArms }
}
