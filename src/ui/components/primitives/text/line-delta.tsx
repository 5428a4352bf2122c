/*
 * Shows added and deleted line counts as text or as styled spans, leaving out a side that isn't
 * above zero: 12 and 0 give `+12`.
 */
import { mergeClassNames } from '../class-names.ts'
import styles from './line-delta.module.css'

export const hasLineDelta = (additions: number, deletions: number): boolean => additions !== 0 || deletions !== 0

/** What `LineDelta` shows, as a text. */
export const lineDeltaText = (additions: number, deletions: number): string =>
  [additions > 0 && `+${additions}`, deletions > 0 && `−${deletions}`].filter(Boolean).join(' ')

export interface LineDeltaProps {
  additions: number
  deletions: number
  className?: string
}

/** `+12 −3` */
export function LineDelta({ additions, deletions, className }: LineDeltaProps) {
  // Without this, two zeros would leave an empty span, which could still take up a gap in the
  // parent's layout.
  if (!hasLineDelta(additions, deletions)) return null
  return (
    <span data-slot="line-delta" className={mergeClassNames(styles.delta, className)}>
      {additions > 0 && <span className={styles.additions}>+{additions}</span>}
      {deletions > 0 && <span className={styles.deletions}>−{deletions}</span>}
    </span>
  )
}
