import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { AgentAccounts } from '../accounts.ts'
import type { QuotaHolds } from '../quota-holds.ts'
import type { AgentSignIns } from '../sign-ins.ts'

/** Accounts for agents that have only the login of their own program. */
export const ownLoginsOnly: AgentAccounts = {
  owned: () => undefined,
  row: () => undefined,
  effectiveAccount: () => null,
  spawnEnv: () => ({}),
  awaitReady: async () => {},
  conversationScope: () => undefined,
  sharesHistory: () => false,
  holdsConversation: () => false,
}

/** Holds that never hold anybody, because no plan is watched. */
export const noQuotaHolds: QuotaHolds = {
  holdFor: () => null,
  releaseSession: async () => {},
  ingestObservedRateLimits: () => {},
  refreshForLimit: async () => {},
  dispose: () => {},
}

/** Remembers what sessions learn, and takes every account as signed in. */
export function createRememberedSignIns(): AgentSignIns {
  const methods = new Map<string, readonly AdvertisedAuthMethod[]>()
  return {
    advertisedMethods: (adapterId) => methods.get(adapterId),
    rememberAdvertisedMethods: (adapterId, advertised) => void methods.set(adapterId, advertised),
    generation: () => 0,
    recordSignedIn: () => {},
    recordNeedsSignIn: () => {},
    recordAccepted: () => {},
    checkSignIn: async () => ({ is: 'yes' }),
    assertSignedIn: async () => {},
    listAdapterAuthEnvNames: () => [],
    shutdown: async () => {},
  }
}
