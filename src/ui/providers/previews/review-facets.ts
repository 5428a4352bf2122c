/*
 * Turns a review summary into up to three labelled facets, in the fixed order review, checks and
 * merge. Lookup tables give each known value its text and tone, and values that say nothing yield
 * no facet. Callers get only facets that are ready to show.
 */
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { PullRequestReviewSummary } from '#ui/work/menus/links/review-summary.ts'

export type ReviewTone = 'good' | 'bad' | 'waiting'

interface ReviewFacet {
  label: PlainMessageKey
  state: PlainMessageKey
  tone: ReviewTone
}

const decisions = {
  approved: { state: 'providers.review.approved', tone: 'good' },
  changes_requested: { state: 'providers.review.changesRequested', tone: 'bad' },
  review_required: { state: 'providers.review.required', tone: 'waiting' },
} as const
/**
 * "none" is listed as undefined on purpose: the key is known, but there is nothing to show for it.
 */
const checkStates = {
  success: { state: 'providers.checks.success', tone: 'good' },
  failure: { state: 'providers.checks.failure', tone: 'bad' },
  pending: { state: 'providers.checks.pending', tone: 'waiting' },
  none: undefined,
} as const
const mergeStates = {
  mergeable: { state: 'providers.merge.mergeable', tone: 'good' },
  conflicts: { state: 'providers.merge.conflicts', tone: 'bad' },
  'failing-checks': { state: 'providers.merge.failingChecks', tone: 'bad' },
  'blocked-by-policy': { state: 'providers.merge.blocked', tone: 'waiting' },
  behind: { state: 'providers.merge.behind', tone: 'waiting' },
  unknown: undefined,
} as const

const inMergeQueue = { state: 'providers.merge.queued', tone: 'waiting' } as const

/** What stands between a pull request and its merge. One that is closed waits for nothing. */
export function reviewFacetsOf(
  { decision, checks, mergeability }: PullRequestReviewSummary,
  { status, isQueued }: { status: string; isQueued: boolean },
): ReviewFacet[] {
  // Must come first, since a merged pull request can still carry an old decision or old conflicts.
  if (status === 'merged' || status === 'closed') return []
  // Spreading a missing value adds nothing, so such a facet has only its label. A place in the
  // merge queue takes precedence over the mergeability, even over conflicts.
  const facets = [
    { label: 'providers.review.label', ...(decision && decisions[decision]) },
    { label: 'providers.checks.label', ...(checks && checkStates[checks]) },
    { label: 'providers.merge.label', ...(isQueued ? inMergeQueue : mergeability && mergeStates[mergeability]) },
  ] as const
  // Drops the facets that have only a label and narrows the type. Requested changes, checks of
  // "none" and conflicts leave two facets, both bad.
  return facets.filter((facet): facet is typeof facet & ReviewFacet => 'state' in facet && facet.state !== undefined)
}
