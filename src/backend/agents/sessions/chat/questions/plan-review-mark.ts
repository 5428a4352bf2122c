import { ownMetaKey } from '#common/agents/tool-call-meta.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

export type PlanReviewOutcome = 'accepted' | 'rejected' | 'cancelled'

/** Ties the tool call of a plan to the request of the agent that waits for the user's review of it. */
export interface PlanReviewMark {
  requestId: string
  /** Absent while the plan is under review. */
  outcome?: PlanReviewOutcome
}

const outcomes: readonly unknown[] = ['accepted', 'rejected', 'cancelled'] satisfies PlanReviewOutcome[]

export const planReviewMeta = (planReview: PlanReviewMark) => ({ [ownMetaKey]: { planReview } })

/** Undefined for every update that is no plan under review, or the end of one. */
export function planReviewMark(update: SessionUpdate): PlanReviewMark | undefined {
  if (update.type !== 'session_update') return undefined
  const mark = recordOf(recordOf(recordOf(update.update._meta)?.[ownMetaKey])?.planReview)
  const requestId = textOf(mark?.requestId)
  if (!requestId) return undefined
  return { requestId, ...(outcomes.includes(mark?.outcome) && { outcome: mark!.outcome as PlanReviewOutcome }) }
}
