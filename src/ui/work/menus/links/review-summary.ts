import type { ItemPerson, ProviderPullRequest } from '#common/providers/rows.ts'

export interface PullRequestReviewSummary {
  decision: ProviderPullRequest['reviewDecision'] | null
  checks: ProviderPullRequest['checks'] | null
  mergeability: ProviderPullRequest['mergeability'] | null
  /** How many reviewers have answered, and how many there are; null without reviewers. */
  submitted: number | null
  requested: number | null
  updatedAt: string | null
  /** The pull request is the person's own. */
  updatedByMe: boolean
  author: ItemPerson | null
  headBranch: string | null
  baseBranch: string | null
}

export function prReviewSummary(pullRequest: ProviderPullRequest): PullRequestReviewSummary {
  const { author, authoredByMe, baseBranch, checks, headBranch, mergeability, reviewDecision, updatedAt } = pullRequest
  const { reviewers = [] } = pullRequest
  const hasReviewers = reviewers.length > 0
  return {
    decision: reviewDecision ?? null,
    checks: checks ?? null,
    mergeability: mergeability ?? null,
    submitted: hasReviewers ? reviewers.filter(({ state }) => !isOpenRequest(state)).length : null,
    requested: hasReviewers ? reviewers.length : null,
    updatedAt: updatedAt ?? null,
    updatedByMe: authoredByMe === true,
    author: author ?? null,
    headBranch: headBranch ?? null,
    baseBranch: baseBranch ?? null,
  }
}

/** Whether the reviewer was asked and hasn't answered. */
const isOpenRequest = (state: string | undefined) => !state || state === 'requested' || state === 'pending'
