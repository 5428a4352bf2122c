import type { UsageError, UsageReading, UsageResetOutcome, UsageSnapshot } from '#common/agents/usage.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Environment } from '../agent-adapter.ts'
import type { AccountOfCheck } from './sign-in.ts'

/** How an agent tells how much of an account's plan is used. `env` is always the whole environment of the account. */
export interface UsageMembers {
  /** Without it, no usage is shown for the agent. */
  fetchUsage?: (env: Environment, request: UsageRequest) => Promise<FetchedUsage>
  /** False for an account that pays by use, such as with an API key. Asked often; without it, every account has a plan. */
  hasPlanUsage?: (env: Environment, account: AccountOfCheck) => boolean
  /** The identity that several accounts may share, so that their usage is one. Asked often. */
  readUsageIdentity?: (env: Environment, account: AccountOfCheck) => string | null
  /** Whose usage it is, where that takes time to find out. */
  observeUsageOwnership?: (env: Environment, account: AccountOfCheck) => Promise<string | null>
  /**
   * When the person must sign in again, in milliseconds. Null when never, or when signed out; undefined when nobody can
   * tell now.
   */
  resolveLoginExpiry?: (env: Environment, nowMs: number) => Promise<number | null | undefined>
  /**
   * Asked after a `token-expired`: whether the program has yet to renew the token. It sends no request; without this
   * member, a fetch tells.
   */
  isCredentialExpired?: (env: Environment, nowMs: number) => Promise<boolean>
  /**
   * Redeems a credit that resets the usage. The same `requestId` again is the same redemption. Fails with a sentence
   * for the user.
   */
  redeemUsageReset?: (env: Environment, creditId: string, requestId: string) => Promise<UsageResetOutcome>
}

export interface UsageRequest extends AccountOfCheck {
  now: number
  logger: ScopedLogger
}

/**
 * A reading of the usage. With neither a snapshot nor an error, there is nothing new to tell. Model windows count as
 * known unless it says no.
 */
export interface FetchedUsage extends Partial<Omit<UsageReading, 'snapshot'>> {
  snapshot: UsageSnapshot | null
  error: UsageError | null
  /** Only a session can tell, through `sessionPlanUsage`, and no live one did: one is started for it. */
  askSession?: true
}
