import type { WorktreeLock } from '#common/git/deletion-guard.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { losesWork, type WorktreeDeletionRow } from './deletion-plan.ts'
import { fateIcons } from './fate-icons.ts'
import { fateTexts, lossesAsText } from './fate-texts.ts'
import styles from './deletion.module.css'

/** What becomes of one worktree's work, beside its name. */
export function FateTags({ fates }: Pick<WorktreeDeletionRow, 'fates'>) {
  const t = useTranslation()
  return fates.map((fate) => {
    const Icon = fateIcons[fate.kind]
    const isLost = losesWork(fate)
    return (
      <Badge key={fate.kind} size="compact" variant={isLost ? 'warning' : 'neutral'}>
        <Icon aria-hidden className={iconClass('sm', isLost ? undefined : styles.safe)} />
        {fateTexts(t, fate).tag}
      </Badge>
    )
  })
}

/** What the person agrees to when worktrees at risk are deleted. */
export function UnsafeDeletionText({ rows }: { rows: readonly WorktreeDeletionRow[] }) {
  const t = useTranslation()
  const [row] = rows
  if (!row || rows.length > 1) return t('dashboard.cleanup.confirmUnsafe.many', { count: rows.length })
  return (
    <>
      {t('dashboard.cleanup.confirmUnsafe.onePrefix')}{' '}
      <strong>{row.guard.branch ?? t('dashboard.cleanup.confirmUnsafe.worktree')}</strong>{' '}
      {t('dashboard.cleanup.confirmUnsafe.oneSuffix', { what: lossesAsText(t, row.fates) })}
    </>
  )
}

/** Who holds a locked worktree. */
export function LockedWorktreeLine({ lock: { kind, task } }: { lock: WorktreeLock }) {
  const t = useTranslation()
  return (
    <p>
      <strong>{t('taskDetail.wtDelete.lock.acceptLead')}</strong>{' '}
      {t(`taskDetail.wtDelete.lock.${kind}.accept`, { name: task?.taskName ?? '' })}
    </p>
  )
}

/** While it is found out what would be lost. */
export const DeletionCheckStatus = ({ label }: { label: string }) => (
  <div role="status" className={styles.waiting}>
    <Spinner />
    {label}
  </div>
)
