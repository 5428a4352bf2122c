/*
 * Reduces a pull request's reviews and mergeability to the one state that matters most, or null.
 * The checks run in order of precedence: requested changes, conflicts, comments, then readiness to
 * merge.
 */
import type { ProviderPullRequest } from '#common/providers/rows.ts'

export type PullRequestReviewState =
  | 'changes-requested'
  | 'merge-blocked'
  | 'comments'
  | 'approved-with-comments'
  | 'ready-to-merge'

/** The review state of a pull request. Reviews from before its last commit don't count. */
export function pullRequestReviewState(pullRequest: ProviderPullRequest): PullRequestReviewState | null {
  const { state, draft, reviewDecision, headSha, mergeability } = pullRequest
  const { changesRequestedCommitOids: requested, commentOnlyReviewCommitOids: commented = [] } = pullRequest
  // An unknown head supersedes nothing. With head `b`, reviews of `['a']` are superseded, and
  // those of `['a', 'b']` are not.
  const isSuperseded = (commits: readonly string[]) => headSha !== undefined && !commits.includes(headSha)
  const isOpen = state === 'open' && !draft
  const isApproved = reviewDecision === 'approved'

  // Without a list of commits, the request for changes still stands.
  if (reviewDecision === 'changes_requested' && !(requested && isSuperseded(requested))) return 'changes-requested'
  if (isOpen && mergeability === 'conflicts') return 'merge-blocked'
  if (commented.length > 0 && !isSuperseded(commented)) {
    if (!isApproved || draft) return 'comments'
    return isOpen ? 'approved-with-comments' : null
  }
  return isOpen && isApproved && mergeability !== 'blocked-by-policy' ? 'ready-to-merge' : null
}
