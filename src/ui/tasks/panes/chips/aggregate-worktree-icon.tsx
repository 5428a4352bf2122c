/*
 * Sums up the worktrees of several entries in one icon with a count, whose colour tells the most
 * pressing review state among them. A decision outranks the merged colour.
 */
import type { PullRequestReviewState } from '#ui/dashboard/model/review-state.ts'
import { ResourceKindIcon } from '#ui/tasks/menus/rows/resource-icons.tsx'
import { CountBadge } from './entry-icons.tsx'
import { decisions, isMergedEntry, type SummaryEntry } from './entry-summary.ts'
import styles from './chips.module.css'

/** All worktrees of several entries in one icon. */
export function AggregateWorktreeIcon({ entries }: { entries: readonly SummaryEntry[] }) {
  const count = entries.reduce((sum, entry) => sum + entry.count, 0)
  // `every` is true for an empty list, so the length is checked first; otherwise no entries at all
  // would count as merged.
  const isMerged = entries.length > 0 && entries.every(isMergedEntry)
  return (
    <span className={styles.entry}>
      <ResourceKindIcon kind="worktree" size={16} />
      <CountBadge count={count} fill={strongestDecision(entries) ?? (isMerged ? 'merged' : undefined)} />
    </span>
  )
}

function strongestDecision(entries: readonly SummaryEntry[]): PullRequestReviewState | undefined {
  // The order comes from how `decisions` is written, not from the entries. With `comments` in the
  // first entry and `merge-blocked` in the second, the result is `merge-blocked`.
  const order = Object.keys(decisions) as PullRequestReviewState[]
  return order.find((decision) => entries.some((entry) => entry.decision === decision))
}
