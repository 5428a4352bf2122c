import type {
  ProviderMergeableState,
  ProviderPullRequestState,
  ProviderReviewState,
} from '#common/providers/provider-records.ts'
import type { AzureMergeStatus, AzurePullRequest, AzureReviewer } from './wire.ts'

/* How Azure's words and votes read. The record, the model and the change-detection fields all take them from here. */

export const shortRefName = (ref: string | undefined): string => ref?.replace(/^refs\/(?:heads|tags)\//, '') ?? ''

export function stateOfPullRequest({ status }: AzurePullRequest): ProviderPullRequestState {
  return status === 'completed' ? 'MERGED' : status === 'abandoned' ? 'CLOSED' : 'OPEN'
}

/** When a pull request last changed, as far as that is known: Azure doesn't store the time of the last update. */
export const lastChangeOf = (pullRequest: AzurePullRequest): Date =>
  new Date(pullRequest.closedDate ?? pullRequest.creationDate)

const mergeableStates: Partial<Record<AzureMergeStatus, ProviderMergeableState>> = {
  succeeded: 'MERGEABLE',
  conflicts: 'CONFLICTS',
  rejectedByPolicy: 'BLOCKED',
}

export const mergeableStateOf = ({ mergeStatus = 'notSet' }: AzurePullRequest): ProviderMergeableState =>
  mergeableStates[mergeStatus] ?? 'UNKNOWN'

export function reviewStateOf({ vote }: AzureReviewer): ProviderReviewState {
  if (!vote) return 'REVIEW_REQUESTED'
  return vote > 0 ? 'APPROVED' : 'CHANGES_REQUESTED'
}

/** The decision of the reviews. Only required reviewers count; without one there is no decision. */
export function reviewDecisionOf({ reviewers = [] }: AzurePullRequest): ProviderReviewState | null {
  const states = reviewers.filter((reviewer) => reviewer.isRequired).map(reviewStateOf)
  const byWeight = ['CHANGES_REQUESTED', 'REVIEW_REQUESTED', 'APPROVED'] as const
  return byWeight.find((state) => states.includes(state)) ?? null
}
