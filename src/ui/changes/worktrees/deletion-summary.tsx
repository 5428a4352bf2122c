/*
 * Chooses one line for a deletion plan: nothing is lost, some work is lost, or the worktrees at
 * risk stay. The checks build on each other, so the last line is reached only if something is at
 * risk and deletesUnsafe is false.
 */
import { CircleAlert, CircleCheck } from 'lucide-react'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { WorktreeDeletionPlan } from './deletion-plan.ts'
import styles from './deletion.module.css'

interface DeletionSummaryProps {
  plan: WorktreeDeletionPlan
  /** The person chose to delete those at risk too. */
  deletesUnsafe: boolean
}

/** In one line, what deleting several worktrees does. */
export function DeletionSummary({ plan: { atRisk, rows }, deletesUnsafe }: DeletionSummaryProps) {
  const t = useTranslation()
  // Has to come first: a plan without rows has nothing at risk either, and would otherwise be
  // reported as a deletion that loses nothing.
  if (rows.length === 0) return null
  if (atRisk.length === 0) {
    return (
      <p className={mergeClassNames(styles.line, styles.safe)}>
        <CircleCheck aria-hidden className={iconClass()} />
        {t('dashboard.cleanup.section.summarySafe')}
      </p>
    )
  }
  if (deletesUnsafe) {
    return (
      <p className={mergeClassNames(styles.line, styles.unsafe)}>
        <CircleAlert aria-hidden className={iconClass()} />
        {t('dashboard.cleanup.section.summaryLoses', { count: atRisk.length })}
      </p>
    )
  }
  // rows includes those at risk, so with 5 rows and 2 at risk the line tells of 3 out of 5.
  const total = rows.length
  return (
    <p className={styles.muted}>
      {t('dashboard.cleanup.section.summaryKept', { deleted: total - atRisk.length, total })}
    </p>
  )
}
