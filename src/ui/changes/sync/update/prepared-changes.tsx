import type { SyncStatus } from '#common/git/branch-sync.ts'
import { LineDelta } from '#ui/components/primitives/text/line-delta.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRangeDiffSummary } from '#ui/changes/data/diff-reads.ts'
import styles from './update.module.css'

const mostShown = 50

/** The files that applying a prepared update changes in the worktree. */
export function PreparedChanges({ path, status }: { path: string; status: SyncStatus | undefined }) {
  const t = useTranslation()
  const { previousSha: from, resultSha: to } = status ?? {}
  const { data, isPending, error, refetch } = useRangeDiffSummary(path, from && to ? { from, to } : null)
  if (error) {
    return (
      <p role="alert" className={styles.notice}>
        {error.message}{' '}
        <button type="button" className={styles.link} onClick={() => void refetch()}>
          {t('changesOverlay.retry')}
        </button>
      </p>
    )
  }
  if (isPending) return <LoadingStatus label={t('common.loading')} />
  const { files } = data
  return (
    <>
      <p>{t('sync.update.prepared', { count: files.length })}</p>
      {files.length > 0 && (
        <ul className={styles.files}>
          {files.slice(0, mostShown).map(({ path: file, additions = 0, deletions = 0 }) => (
            <li key={file}>
              <TruncationTooltip content={file}>
                <span>{file}</span>
              </TruncationTooltip>
              <LineDelta additions={additions} deletions={deletions} />
            </li>
          ))}
          {files.length > mostShown && <li>{t('sync.update.moreFiles', { count: files.length - mostShown })}</li>}
        </ul>
      )}
    </>
  )
}
