import {
  CircleAlert,
  CircleCheck,
  CloudUpload,
  FilePen,
  GitBranch,
  GitCommitHorizontal,
  GitMerge,
  GitPullRequest,
  TriangleAlert,
} from 'lucide-react'
import type { WorktreeLock } from '#common/git/deletion-guard.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { losesWork, type WorktreeDeletionPlan, type WorktreeDeletionRow, type WorktreeFate } from './deletion-plan.ts'
import { fateTexts, lossesAsText } from './fate-texts.ts'
import styles from './deletion.module.css'

const icons: Readonly<Record<WorktreeFate['kind'], IconComponent>> = {
  uncommitted: FilePen,
  detached: GitCommitHorizontal,
  statusUnavailable: TriangleAlert,
  branchUnpublished: GitCommitHorizontal,
  branchLoss: GitCommitHorizontal,
  branchCoveredByPullRequest: GitPullRequest,
  branchMergedByPullRequest: GitMerge,
  branchPushed: CloudUpload,
  branchLocalSafe: CircleCheck,
  branchLanded: GitMerge,
  branchKept: GitBranch,
  clean: CircleCheck,
}

/** What becomes of one worktree's work, beside its name. */
export function FateTags({ fates }: Pick<WorktreeDeletionRow, 'fates'>) {
  const t = useTranslation()
  return fates.map((fate) => {
    const Icon = icons[fate.kind]
    const isLost = losesWork(fate)
    return (
      <Badge key={fate.kind} size="compact" variant={isLost ? 'warning' : 'neutral'}>
        <Icon aria-hidden className={iconClass('sm', isLost ? undefined : styles.safe)} />
        {fateTexts(t, fate).tag}
      </Badge>
    )
  })
}

interface DeletionSummaryProps {
  plan: WorktreeDeletionPlan
  /** The person chose to delete those at risk too. */
  deletesUnsafe: boolean
}

/** In one line, what deleting several worktrees does. */
export function DeletionSummary({ plan: { atRisk, rows }, deletesUnsafe }: DeletionSummaryProps) {
  const t = useTranslation()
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
  const total = rows.length
  return (
    <p className={styles.muted}>
      {t('dashboard.cleanup.section.summaryKept', { deleted: total - atRisk.length, total })}
    </p>
  )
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
