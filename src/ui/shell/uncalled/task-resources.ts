/*
 * Turns the raw counts of what belongs to a task into a short list of chips in a fixed order:
 * worktrees, pull requests, issues, then everything else summed into one. Chips with nothing to
 * count are dropped, and the decisions of the pull requests are folded into a single one.
 */
import type { ReviewDecision } from '#common/providers/models/pull-request.ts'

export interface TaskResourceCounts {
  unmergedWorktreeCount: number
  mergedWorktreeCount: number
  worktreeHasChanges: boolean
  prCount: number
  prDecisions: readonly (ReviewDecision | undefined)[]
  issueCount: number
  noteCount: number
  fileCount: number
  folderCount: number
  linkCount: number
  relatedTaskCount: number
}

export interface ResourceChip {
  kind: 'worktree' | 'pr' | 'issue' | 'resources'
  /** Of worktrees, only the unmerged ones. */
  count: number
  mergedCount: number
  decision: ReviewDecision | undefined
  hasChanges: boolean
}

export function summarizeTaskResources(counts: TaskResourceCounts): ResourceChip[] {
  const { noteCount, fileCount, folderCount, linkCount, relatedTaskCount } = counts
  const plain = { mergedCount: 0, decision: undefined, hasChanges: false }
  const chips: ResourceChip[] = [
    {
      ...plain,
      kind: 'worktree',
      count: counts.unmergedWorktreeCount,
      mergedCount: counts.mergedWorktreeCount,
      hasChanges: counts.worktreeHasChanges,
    },
    { ...plain, kind: 'pr', count: counts.prCount, decision: combineDecisions(counts) },
    { ...plain, kind: 'issue', count: counts.issueCount },
    { ...plain, kind: 'resources', count: noteCount + fileCount + folderCount + linkCount + relatedTaskCount },
  ]
  // Merged worktrees keep their chip alive: with 0 unmerged and 2 merged it stays, with a `count`
  // of 0.
  return chips.filter(({ count, mergedCount }) => count + mergedCount > 0)
}

/** What asks most of the person wins, and the chip says approved only when every pull request is. */
function combineDecisions({ prCount, prDecisions }: TaskResourceCounts): ReviewDecision | undefined {
  if (prDecisions.includes('CHANGES_REQUESTED')) return 'CHANGES_REQUESTED'
  if (prDecisions.includes('REVIEW_REQUIRED')) return 'REVIEW_REQUIRED'
  // Measured against `prCount`, so a pull request without a decision blocks approval: 2 approvals
  // of 3 give undefined. With no pull requests 0 >= 0 yields 'APPROVED', but that chip is filtered
  // out.
  return prDecisions.filter((decision) => decision === 'APPROVED').length >= prCount ? 'APPROVED' : undefined
}
