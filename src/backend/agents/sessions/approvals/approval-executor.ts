import type { ApprovalChoice, ApprovalKind } from '#common/approvals/approval.ts'

/**
 * Carries out one kind of approved actions. What it gets was stored when the agent asked, perhaps by another version of
 * Orvane, so it checks the form of it first.
 */
export interface ApprovalExecutor {
  kind: ApprovalKind
  /**
   * Looks at the action again before it runs. Answers one sentence on why it may no longer run, or null when it may.
   */
  recheck(args: unknown, preconditions: unknown, requesterSessionId: string): Promise<string | null>
  /** Carries the action out. The result is told to the agent that asked. */
  execute(args: unknown, requesterSessionId: string): Promise<unknown>
  /** Carries out what the person picked along with approving, once the action has succeeded. */
  applyChoice?(choice: ApprovalChoice, args: unknown, requesterSessionId: string): Promise<void>
}

/** Keeps what agents did. */
export interface ActionJournal {
  record(action: { sessionId: string; tool: string; args: unknown; outcome: 'approved'; approvalId: string }): void
}
