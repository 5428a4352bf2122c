import { ownMetaKey } from '#common/agents/tool-call-meta.ts'
import { recordOf, textOf } from '#common/json/read.ts'

const outcomes = ['accepted', 'rejected', 'cancelled'] as const
export type PlanReviewOutcome = (typeof outcomes)[number]

/** Ties the tool call of a plan to the request of the agent that waits for the person's review of it. */
export interface PlanReviewMark {
  requestId: string
  /** Absent while the plan is under review. */
  outcome?: PlanReviewOutcome
}

export const planReviewMeta = (planReview: PlanReviewMark) => ({ [ownMetaKey]: { planReview } })

/** The mark in the `_meta` of a tool call. Undefined for everything that is no plan under review, or the end of one. */
export function readPlanReviewMark(meta: unknown): PlanReviewMark | undefined {
  const mark = recordOf(recordOf(recordOf(meta)?.[ownMetaKey])?.planReview)
  const requestId = textOf(mark?.requestId)
  if (!requestId) return undefined
  const outcome = outcomes.find((known) => known === mark?.outcome)
  return { requestId, ...(outcome && { outcome }) }
}
