import type { ProviderReviewRecord, ProviderReviewState } from '#common/providers/provider-records.ts'

const byWeight = ['CHANGES_REQUESTED', 'APPROVED', 'COMMENTED', 'REVIEW_REQUESTED'] as const

/** Bitbucket names no required reviewers with a pull request, so the weightiest review of anybody decides. */
export function deriveReviewDecision(reviews: readonly ProviderReviewRecord[]): ProviderReviewState | null {
  return byWeight.find((state) => reviews.some((review) => review.state === state)) ?? null
}
