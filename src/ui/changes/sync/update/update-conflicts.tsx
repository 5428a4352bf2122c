import { useState } from 'react'
import type { SyncOperation, SyncRunAnswer, UnresolvedFile } from '#common/git/branch-sync.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useConflictPreview } from '#ui/work/git/sync-reads.ts'
import { ConflictFileList, ConflictRegionView } from '../conflicts/conflict-files.tsx'
import { needsGit } from './action-plan.ts'
import { useGitUpdate } from '#ui/work/git/git-update.ts'
import type { BranchUpdate } from './use-branch-update.tsx'
import styles from './update.module.css'

interface UpdateConflictsProps {
  path: string
  base: string
  update: BranchUpdate
  /** The files that git expects conflicts in; none after a run, which has found out. */
  predicted: readonly string[]
  /** The answer of the run that the conflicts have stopped; null before one. */
  answer: SyncRunAnswer | null
  /** Git has taken the update over. */
  onHandedOver: () => void
}

const noFiles: readonly UnresolvedFile[] = []

/** Why an update can't be prepared, or won't be: the conflicts, file by file, and git itself as the way on. */
export function UpdateConflicts({ path, base, update, predicted, answer, onHandedOver }: UpdateConflictsProps) {
  const t = useTranslation()
  const { operation, base: chosen } = update
  const { unresolvedFiles = noFiles, errorReason } = answer ?? {}
  const isConflict = answer === null || unresolvedFiles.length > 0
  const preview = useConflictPreview(path, chosen, { enabled: isConflict, operation })
  const stop = answer && update.progress.findLast((event) => event.type === 'conflict-stop')
  const stoppedAt = stop?.commit?.message?.split('\n', 1)[0]
  const [selected, select] = useState<string | null>(null)
  if (!isConflict) {
    return (
      <p role="alert" className={styles.notice}>
        {errorReason ?? t('sync.update.failed.run')}
      </p>
    )
  }
  const previewed = preview.data ?? []
  // A file that has no lines to show, as it is too long or one side has deleted it, conflicts all the same.
  const files = [
    ...previewed,
    ...[...predicted, ...unresolvedFiles.map(({ file }) => file)]
      .filter((file) => !previewed.some((shown) => shown.file === file))
      .map((file) => ({ file, regions: [] })),
  ]
  // Without a model, each of them just conflicts.
  const wasAssisted = update.progress.some((event) => event.type === 'resolution-complete')
  const reasons = new Map(
    wasAssisted
      ? unresolvedFiles.map((left) => [
          left.file,
          left.reason === 'unresolved' ? left.detail : t(`sync.update.ai.left.${left.reason}`),
        ])
      : [],
  )
  const regions = files.find(({ file }) => file === selected)?.regions ?? []
  return (
    <div className={styles.conflicts}>
      <p>{t(answer ? 'sync.update.conflicted' : 'sync.update.willConflict', { base })}</p>
      {answer === null && update.hasModel && update.ai && (
        <p className={styles.hint}>{t('sync.update.ai.willResolve')}</p>
      )}
      {stoppedAt && <p className={styles.hint}>{t('sync.update.stoppedAt', { commit: stoppedAt })}</p>}
      <ConflictFileList
        files={files.map((each) => ({ ...each, note: reasons.get(each.file) }))}
        pending={preview.isLoading}
        selected={selected}
        onSelect={(file) => select(file === selected ? null : file)}
      />
      {regions.map((region) => (
        <ConflictRegionView key={region.startLine} region={region} base={base} />
      ))}
      <p className={styles.hint}>{t('sync.update.git.hint')}</p>
      {!needsGit(update) && (
        <GitUpdateButton path={path} base={base} operation={operation} isMain={false} onHandedOver={onHandedOver} />
      )}
    </div>
  )
}

interface GitUpdateButtonProps extends Pick<UpdateConflictsProps, 'path' | 'base' | 'onHandedOver'> {
  operation: SyncOperation
  isMain: boolean
}

export function GitUpdateButton({ path, base, operation, isMain, onHandedOver }: GitUpdateButtonProps) {
  const t = useTranslation()
  const git = useGitUpdate(path, { showsState: true })
  return (
    <Button
      size="sm"
      variant={isMain ? 'primary' : 'secondary'}
      loading={git.isPending}
      onClick={() => void git.start({ operation, base }).then((isHandedOver) => isHandedOver && onHandedOver())}
    >
      {t(`sync.update.git.${operation}`)}
    </Button>
  )
}
