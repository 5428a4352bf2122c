import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

/** What is known of accounts' sign-ins, and the sign-ins that are under way. */
export interface AgentSignIns {
  /** The methods that the agent advertised last. */
  advertisedMethods(adapterId: AgentAdapterId): readonly AdvertisedAuthMethod[] | undefined
  rememberAdvertisedMethods(adapterId: AgentAdapterId, methods: readonly AdvertisedAuthMethod[]): void
  /** Rises with every sign-in and sign-out, so that a failure of an older launch is told from one of the present login. */
  generation(accountSlot: string): number
  recordSignedIn(accountSlot: string): void
  recordNeedsSignIn(accountSlot: string): void
  /** Ends the sign-ins that this back end started. */
  shutdown(): Promise<void>
}

/** Remembers what sessions learn; signing in is the agent programs' own matter. */
export function createRememberedSignIns(): AgentSignIns {
  const methods = new Map<AgentAdapterId, readonly AdvertisedAuthMethod[]>()
  return {
    advertisedMethods: (adapterId) => methods.get(adapterId),
    rememberAdvertisedMethods: (adapterId, advertised) => void methods.set(adapterId, advertised),
    generation: () => 0,
    recordSignedIn: () => {},
    recordNeedsSignIn: () => {},
    shutdown: async () => {},
  }
}
