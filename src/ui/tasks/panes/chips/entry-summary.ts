/*
 * Describes what a task holds of one kind and turns it into words. The order of the keys in
 * `decisions` is the ranking that `strongestDecision` walks through, so moving a key changes which
 * state wins.
 */
import type { PullRequestReviewState } from '#ui/work/items/review-state.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'

/** What a task holds of one kind, in short. */
export interface SummaryEntry {
  kind: 'worktree' | 'pr' | 'issue' | 'folder' | 'file' | 'note' | 'link'
  count: number
  mergedCount: number
  decision?: PullRequestReviewState | undefined
  hasChanges: boolean
}

/**
 * An empty entry isn't merged, although 0 merged of 0 would pass the second test alone.
 */
export const isMergedEntry = ({ count, mergedCount }: SummaryEntry): boolean => count > 0 && mergedCount >= count

/** The strongest first. */
export const decisions = {
  'changes-requested': 'dashboard.preview.review.changesRequested',
  'merge-blocked': 'dashboard.preview.review.mergeBlocked',
  comments: 'dashboard.preview.review.comments',
  'approved-with-comments': 'dashboard.preview.review.approvedWithComments',
  'ready-to-merge': 'dashboard.preview.review.readyToMerge',
} as const satisfies Record<PullRequestReviewState, PlainMessageKey>

/**
 * Null and undefined may stand in the list and never match. If no decision is found, the result is
 * undefined.
 */
export const strongestDecision = (
  found: readonly (PullRequestReviewState | null | undefined)[],
): PullRequestReviewState | undefined =>
  (Object.keys(decisions) as PullRequestReviewState[]).find((decision) => found.includes(decision))

export function entrySummaryText(entry: SummaryEntry, t: Translator): string {
  const { count, decision, hasChanges, kind, mergedCount } = entry
  // Worktrees that are all merged get a sentence of their own, ahead of any decision or changes.
  if (kind === 'worktree' && isMergedEntry(entry))
    return t('dashboard.preview.summary.worktreeMerged', { count: mergedCount })
  const text = t(`taskPreview.${kind}`, { count })
  // A decision ends the text: changes and merged counts are left out. Without one, 3 pull requests
  // of which 1 is merged give the count, then the suffix for 1.
  if (decision) return `${text}, ${t(decisions[decision]).toLocaleLowerCase(t.locale)}`
  const changes = hasChanges ? `, ${t('dashboard.preview.summary.withChanges')}` : ''
  const merged = mergedCount > 0 ? `, ${t('dashboard.preview.summary.mergedSuffix', { count: mergedCount })}` : ''
  return text + changes + merged
}
