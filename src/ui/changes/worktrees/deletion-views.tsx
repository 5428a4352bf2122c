/*
 * Renders the pieces of text and the tags that tell what deleting worktrees does, from guards,
 * fates and locks handed in as props. None of them keeps state or starts a deletion. Tags and the
 * warning take their words from the same fate texts, and losesWork decides which tags look like
 * warnings.
 */
import type { WorktreeDeletionGuard, WorktreeLock } from '#common/git/deletion-guard.ts'
import { baseName } from '#common/text/base-name.ts'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { nameSome } from '#ui/foundation/helpers/name-some.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { byteSize } from '#ui/session/byte-size.ts'
import { losesWork, type WorktreeDeletionRow } from './deletion-plan.ts'
import { fateIcons } from './fate-icons.ts'
import { fateTexts, lossesAsText } from './fate-texts.ts'
import styles from './deletion.module.css'

/** What becomes of one worktree's work, beside its name. */
export function FateTags({ fates }: Pick<WorktreeDeletionRow, 'fates'>) {
  const t = useTranslation()
  // The kind is also the React key, so a list of fates must hold each kind once at most.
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
  // One row is described by name, any other number is just counted. Testing for a missing row
  // sends an empty list here with a count of 0, and lets the code below use row without further
  // checks.
  if (!row || rows.length > 1) return t('dashboard.cleanup.confirmUnsafe.many', { count: rows.length })
  // A guard without a branch is called by a general word. The fates may include some that lose
  // nothing; lossesAsText passes over those.
  return (
    <>
      {t('dashboard.cleanup.confirmUnsafe.onePrefix')}{' '}
      <strong>{row.guard.branch ?? t('dashboard.cleanup.confirmUnsafe.worktree')}</strong>{' '}
      {t('dashboard.cleanup.confirmUnsafe.oneSuffix', { what: lossesAsText(t, row.fates) })}
    </>
  )
}

/** What can be had again after the worktrees are deleted, and what takes up much space until then. */
export function KeptFilesNote({ guards }: { guards: readonly WorktreeDeletionGuard[] }) {
  const t = useTranslation()
  // flatMap filters and maps in one go: the empty array drops a worktree without large remains,
  // and a text is added as one entry.
  const large = guards.flatMap(({ branch, worktreePath, largeRemains }) => {
    if (!largeRemains) return []
    const { names, bytes, isAtLeast } = largeRemains
    // A worktree without a branch goes by the base name of its path.
    const worktree = branch ?? baseName(worktreePath)
    const says = { worktree, names: nameSome(t, names), size: byteSize(t, bytes) }
    return t(isAtLeast ? 'dashboard.cleanup.keptLargeAtLeast' : 'dashboard.cleanup.keptLarge', says)
  })
  // The general sentence is there even when no worktree has large remains; the others follow it in
  // the same paragraph.
  return <p className={styles.muted}>{[t('dashboard.cleanup.keptFiles'), ...large].join(' ')}</p>
}

/** Who holds a locked worktree. */
export function LockedWorktreeLine({ lock: { kind, task } }: { lock: WorktreeLock }) {
  // The message key is put together from the kind of lock, so each kind needs its own accept text.
  // A lock without a task fills in an empty name.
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
