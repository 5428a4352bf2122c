import type { AdvertisedAuthMethod } from '#common/agents/auth-methods.ts'
import type { AgentAdapter, AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'
import type { AdapterAuthRequiredError } from './launch-errors.ts'

export type SignInFact =
  | { is: 'yes' }
  | { is: 'no'; refusal: AdapterAuthRequiredError }
  | { is: 'unknown'; reason: string }

/** What is known of accounts' sign-ins, and the sign-ins that are under way. */
export interface AgentSignIns {
  /** The methods that the agent advertised last. */
  advertisedMethods(adapterId: AgentAdapterId): readonly AdvertisedAuthMethod[] | undefined
  rememberAdvertisedMethods(adapterId: AgentAdapterId, methods: readonly AdvertisedAuthMethod[]): void
  /**
   * A number that rises with every sign-in and sign-out, so that a failure of an older launch can be told from one of
   * the present login.
   */
  generation(accountSlot: string): number
  /**
   * Notes that a look at the account's files found a login. That doesn't end a refusal: the login was there then, too.
   */
  recordSignedIn(accountSlot: string): void
  /**
   * Notes that the account needs a sign-in. With `refusal`, the agent has refused to work and said so; without, a look
   * at the login found none.
   */
  recordNeedsSignIn(accountSlot: string, refusal?: string): void
  /** Notes that the agent has done a turn's work under the account. */
  recordAccepted(accountSlot: string): void
  /**
   * Checks the sign-in before a launch; with `anew`, also when the check has just been passed. Fails with what the
   * agent's own check says, such as that the program is too old.
   */
  checkSignIn(adapter: AgentAdapter, accountId: string | null, options?: { anew?: boolean }): Promise<SignInFact>
  /**
   * Like `checkSignIn`, but fails when signed out. For a start that somebody watches: where nobody can tell, the agent
   * itself will say it.
   */
  assertSignedIn(adapter: AgentAdapter, accountId: string | null): Promise<void>
  listAdapterAuthEnvNames: (adapterId: AgentAdapterId, accountId: string | null) => string[]
  /** Ends the sign-ins that this back end started. */
  shutdown(): Promise<void>
}
