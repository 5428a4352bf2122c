import type { RateLimitReading } from '#common/agents/usage.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { AgentAdapterId } from '#backend/agents/adapters/agent-adapter.ts'

/** Which accounts have used up their plan, and the prompts that wait for that to change. */
export interface QuotaHolds {
  /** Null when the account may work. */
  holdFor(adapterId: AgentAdapterId, accountSlot: string): QuotaHold | null
  /** Lets go of the prompts of one session; `reason` such as `account_moved`. */
  releaseSession(sessionId: string, reason: string): Promise<void>
  /** Limits that an agent reported while it worked. */
  ingestObservedRateLimits(
    adapterId: AgentAdapterId,
    accountId: string | null,
    windows: readonly RateLimitReading[],
  ): void
  dispose(): void
}

/** No plan is watched, so no account is ever held. */
export const noQuotaHolds: QuotaHolds = {
  holdFor: () => null,
  releaseSession: async () => {},
  ingestObservedRateLimits: () => {},
  dispose: () => {},
}
