/*
 * Turns the git signals of a worktree into a row of pills. Each count above zero gets its own
 * pill, so two uncommitted files and one commit ahead give two of them. The green pill stands only
 * where no other does.
 */
import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { DetailPill } from '../detail/detail-frame.tsx'
import styles from './worktree.module.css'

/** What a worktree holds that its branch's upstream lacks, and the other way round. */
export function WorktreeSigns({ signals }: { signals: WorktreeSignals }) {
  const t = useTranslation()
  const { uncommittedFiles, ahead, behind, detached, liveUpstream } = signals
  // Leaves `detached` out, so the green pill has to check it as well: a detached head with all
  // counts at zero shows just the warning. `liveUpstream` picks the wording, as only a branch with
  // an upstream can be up to date with it.
  const isClean = uncommittedFiles === 0 && ahead === 0 && behind === 0
  return (
    <span className={styles.signs}>
      {detached && <DetailPill tone="warning">{t('taskDetail.worktree.detached')}</DetailPill>}
      {uncommittedFiles > 0 && (
        <DetailPill tone="warning">{t('taskDetail.worktree.uncommitted', { count: uncommittedFiles })}</DetailPill>
      )}
      {ahead > 0 && <DetailPill>{t('worktreeTab.sync.ahead', { count: ahead })}</DetailPill>}
      {behind > 0 && <DetailPill>{t('worktreeTab.sync.behind', { count: behind })}</DetailPill>}
      {isClean && !detached && (
        <DetailPill tone="success">
          {t(liveUpstream ? 'worktreeTab.sync.upToDateShort' : 'taskDetail.worktree.clean')}
        </DetailPill>
      )}
    </span>
  )
}
