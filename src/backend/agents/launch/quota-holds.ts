import type { RateLimitReading } from '#common/agents/usage.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

/** Which accounts have used up their plan, and the prompts that wait for that to change. */
export interface QuotaHolds {
  /** What holds the account's prompts back; null when the account may work. */
  holdFor(adapterId: AgentAdapterId, accountSlot: string): QuotaHold | null
  /** Lets go of the prompts of one session. `reason` is a word such as `account_moved`. */
  releaseSession(sessionId: string, reason: string): Promise<void>
  /**
   * Takes the limits that an agent reported while it worked, at the time `at`, or else now. Repeats of one `producer`
   * count once.
   */
  ingestObservedRateLimits(
    adapterId: AgentAdapterId,
    accountId: string | null,
    windows: readonly RateLimitReading[],
    at?: number,
    producer?: string,
  ): void
  /**
   * Reads the usage after a turn has met a limit. Resolves when a hold would be known, or soon. `strong`: the agent
   * said that the limit is the plan's.
   */
  refreshForLimit(adapterId: AgentAdapterId, accountId: string | null, strong: boolean): Promise<void>
  dispose(): void
}
