import type { z } from 'zod'
import type { ApprovalChoice, ApprovalKind } from '#common/approvals/approval.ts'
import type { ApprovalExecutor } from '#backend/agents/sessions/approvals/approval-executor.ts'
import type { FiledApproval } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { typedId } from '../text/tool-ids.ts'
import { recordAnswer, type ToolAnswer } from './answers.ts'

export const badArgumentsSentence = 'The stored request is not in a form that Orvane can carry out, so nothing ran.'

const approvedHint = 'The user approved such requests in advance, so it is running. Its outcome arrives in your inbox.'
const waitingHint =
  "Nothing has happened yet: the user has been asked. The outcome arrives in your inbox and wakes you, so don't ask again; go on with other work or end your turn."

/** The answer of a tool that asked the person instead of acting. */
export function approvalToolResult(
  { status, approvalId, summary, approvedBy, expiresWith, repeated }: FiledApproval,
  { hint, ...extra }: Record<string, unknown> & { hint?: string | undefined } = {},
): ToolAnswer {
  const standard = status === 'approved' ? approvedHint : waitingHint
  const record = {
    status,
    approvalId: typedId('approval', approvalId),
    summary,
    ...(status === 'approved' ? { approvedBy } : { expiresWith }),
    repeated,
    ...extra,
    hint: hint ? `${hint} ${standard}` : standard,
  }
  return { ...recordAnswer(record), approvalStatus: status }
}

interface ExecutorDefinition<Args, Preconditions> {
  kind: ApprovalKind
  args: z.ZodType<Args>
  preconditions: z.ZodType<Preconditions>
  /**
   * Reads the current state again. It answers a sentence on what changed since the person was asked, or null to let the
   * action run.
   */
  recheck(args: Args, preconditions: Preconditions, requesterSessionId: string): Promise<string | null> | string | null
  /** Carries the action out, and answers its outcome as `recordText` writes it. */
  execute(args: Args, requesterSessionId: string): Promise<string> | string
  applyChoice?(choice: ApprovalChoice, args: Args, requesterSessionId: string): Promise<void> | void
}

/**
 * Makes an executor that acts only on stored requests that pass its schemas, since another version of Orvane may have
 * filed them.
 */
export function defineExecutor<Args, Preconditions>(
  definition: ExecutorDefinition<Args, Preconditions>,
): ApprovalExecutor {
  return {
    kind: definition.kind,
    async recheck(storedArgs, storedPreconditions, requesterSessionId) {
      const args = definition.args.safeParse(storedArgs)
      const preconditions = definition.preconditions.safeParse(storedPreconditions)
      if (!args.success || !preconditions.success) return badArgumentsSentence
      return definition.recheck(args.data, preconditions.data, requesterSessionId)
    },
    async execute(storedArgs, requesterSessionId) {
      const args = definition.args.safeParse(storedArgs)
      if (!args.success) throw new Error(badArgumentsSentence)
      return definition.execute(args.data, requesterSessionId)
    },
    async applyChoice(choice, storedArgs, requesterSessionId) {
      const args = definition.args.safeParse(storedArgs)
      if (args.success) await definition.applyChoice?.(choice, args.data, requesterSessionId)
    },
  }
}
