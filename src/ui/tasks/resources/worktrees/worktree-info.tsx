import { FolderX } from 'lucide-react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { CopyIconButton } from '../detail/copy-icon-button.tsx'
import { DetailField, DetailFields } from '../detail/detail-frame.tsx'
import type { LiveWorktree } from './live-worktree.ts'
import { useWorktreeRecreation } from './recreation.ts'
import { WorktreeSigns } from './worktree-signs.tsx'
import styles from './worktree.module.css'

/** Where a worktree is and what it is on, or how to get it back. */
export function WorktreeInfo({ worktree, live }: { worktree: WorktreeResource; live: LiveWorktree }) {
  const t = useTranslation()
  const { repo, disk, branch, head, signals, error } = live
  return (
    <div className={styles.info}>
      {disk === 'gone' && <GoneWorktreeNotice worktree={worktree} />}
      {disk === 'unknown' && (
        <p role="alert" className={styles.problem}>
          {error?.message ?? t(repo ? 'taskDetail.worktree.notListed' : 'taskDetail.worktree.repoGone')}
        </p>
      )}
      <DetailFields>
        {branch !== null && <DetailField label={t('worktreeMenu.branch')}>{branch}</DetailField>}
        {worktree.base !== null && <DetailField label={t('taskDetail.tip.base')}>{worktree.base}</DetailField>}
        <DetailField label={t('taskDetail.tip.repo')}>{repo?.customName ?? worktree.repo.name}</DetailField>
        {head !== null && (
          <DetailField label={t('taskDetail.worktree.commit')}>
            <code>{head.slice(0, 10)}</code>
          </DetailField>
        )}
        {signals && (
          <DetailField wide label={t('taskDetail.tip.status')}>
            <WorktreeSigns signals={signals} />
          </DetailField>
        )}
        <DetailField wide label={t('taskDetail.tip.path')}>
          {worktree.path === null ? (
            t('taskDetail.worktree.noPath')
          ) : (
            <span className={styles.path}>
              {worktree.path}
              <CopyIconButton text={worktree.path} label={t('worktreePill.copyPath')} />
            </span>
          )}
        </DetailField>
      </DetailFields>
    </div>
  )
}

function GoneWorktreeNotice({ worktree }: { worktree: WorktreeResource }) {
  const t = useTranslation()
  const { canRecreate, recreate, pending } = useWorktreeRecreation()
  const offersRecreation =
    canRecreate(worktree) && worktree.path !== null && (worktree.branch ?? worktree.base) !== null
  return (
    <div className={styles.gone}>
      <FolderX aria-hidden />
      <div>
        <h3>{t('taskDetail.worktree.gone')}</h3>
        <p>{t(offersRecreation ? 'taskDetail.worktree.goneHint' : 'taskDetail.worktree.goneForGood')}</p>
      </div>
      {offersRecreation && (
        <Button variant="primary" size="sm" loading={pending} onClick={() => recreate(worktree)}>
          {t('taskDetail.worktree.recreate')}
        </Button>
      )}
    </div>
  )
}
