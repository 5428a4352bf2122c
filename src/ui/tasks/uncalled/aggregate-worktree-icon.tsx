/*
 * Sums up several entries as one worktree icon with a counter. The counts are added, and the
 * strongest decision among the entries sets the badge's fill; without one, it shows merged if that
 * holds for all of them.
 */
import { ResourceKindIcon } from '#ui/work/rows/resource-icons.tsx'
import { CountBadge } from '../panes/chips/entry-icons.tsx'
import { isMergedEntry, strongestDecision, type SummaryEntry } from '../panes/chips/entry-summary.ts'
import styles from '../panes/chips/chips.module.css'

/** All worktrees of several entries in one icon. */
export function AggregateWorktreeIcon({ entries }: { entries: readonly SummaryEntry[] }) {
  const count = entries.reduce((sum, entry) => sum + entry.count, 0)
  // The check of the length is needed because `every` is true for an empty list, which would then
  // show as merged.
  const isMerged = entries.length > 0 && entries.every(isMergedEntry)
  return (
    <span className={styles.entry}>
      <ResourceKindIcon kind="worktree" size={16} />
      <CountBadge
        count={count}
        fill={strongestDecision(entries.map(({ decision }) => decision)) ?? (isMerged ? 'merged' : undefined)}
      />
    </span>
  )
}
