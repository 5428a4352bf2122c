/**
 * A link's `reviewsBy` names each reviewer together with what they said and of which commit, as `octo:approved@1f2e3d4`,
 * so that a second review by the same person is a new entry.
 */
import type { PullRequestReview } from '#common/providers/rows.ts'
import type { ReviewWakeReason } from '#common/tasks/wake.ts'

const submittedStates = ['approved', 'changes_requested', 'commented']

export const toReviewEntries = (reviews: readonly PullRequestReview[]): string[] =>
  reviews
    .filter(({ state }) => submittedStates.includes(state))
    .map(({ username, state, commitOid }) => `${username}:${state}${commitOid ? `@${commitOid.slice(0, 7)}` : ''}`)

export function parseReviewEntry(entry: string): { reviewer: string; reason: ReviewWakeReason } {
  const [, reviewer = entry, state] = /^(.*):(\w+)(?:@\w+)?$/.exec(entry) ?? []
  const reason = state === 'changes_requested' ? 'changes-requested' : state === 'approved' ? state : 'reviewed'
  return { reviewer, reason }
}

export const newReviews = (reviewsBy: readonly string[], seen: readonly string[]): string[] =>
  reviewsBy.filter((entry) => !seen.includes(entry))

/** The gravest thing that the reviews say; undefined for none. */
export function reviewReason(entries: readonly string[]): ReviewWakeReason | undefined {
  const reasons = entries.map((entry) => parseReviewEntry(entry).reason)
  return (['changes-requested', 'approved', 'reviewed'] as const).find((reason) => reasons.includes(reason))
}
