/*
 * Tells where a worktree is and what its last commit was, or why it cannot be shown. The `disk`
 * state that the caller passes in `live` picks the notice on top: a gone worktree may be offered
 * for recreation, an unknown one gets an explanation. The commit is read only for a live path,
 * while the recorded path is shown even when the folder no longer exists.
 */
import { FolderX } from 'lucide-react'
import { useRef } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { useIssueAutolinks } from '#ui/changes/data/autolinks.ts'
import { useLastCommit } from '#ui/work/git/git-reads.ts'
import { useWorktreeWatchInterest } from '#ui/work/git/worktree-reads.ts'
import { SeparatedAutolinkChips } from '#ui/changes/dialogs/autolinks/issue-autolinks.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { messageAgeText } from '#ui/work/time/time.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { CopyIconButton } from '../detail/copy-icon-button.tsx'
import { DetailField, DetailFields } from '../detail/detail-frame.tsx'
import type { LiveWorktree } from './live-worktree.ts'
import { useWorktreeRecreation } from './recreation.ts'
import styles from './worktree.module.css'

/** Where a worktree is and what it is on, or how to get it back. */
export function WorktreeInfo({ worktree, live }: { worktree: WorktreeResource; live: LiveWorktree }) {
  const t = useTranslation()
  const { repo, disk, reviewPath, error, retry } = live
  // The hook cannot be skipped, so it gets an empty list when there is no path to watch.
  useWorktreeWatchInterest(reviewPath === null ? [] : [reviewPath])
  // An unknown state has three texts. A failed read shows its message and a button to retry.
  // Without an error, the text depends on `repo`: either the repository does not list the
  // worktree, or the repository itself is not in the catalogue.
  return (
    <div className={styles.info}>
      {disk === 'gone' && <GoneWorktreeNotice worktree={worktree} />}
      {disk === 'unknown' && (
        <div role="alert" className={styles.problem}>
          {error && <p>{t('sync.statusFailed')}</p>}
          <p>{error?.message ?? t(repo ? 'taskDetail.worktree.notListed' : 'taskDetail.worktree.repoGone')}</p>
          {error && (
            <Button size="xs" onClick={retry}>
              {t('changesOverlay.retry')}
            </Button>
          )}
        </div>
      )}
      <DetailFields>
        {reviewPath !== null && <LastCommitField path={reviewPath} />}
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

/** The newest commit, as its author wrote it. */
function LastCommitField({ path }: { path: string }) {
  const t = useTranslation()
  const now = useNow()
  // Passed to the chips as the place for focus to fall back to, which is why the span has a tab
  // index.
  const summary = useRef<HTMLSpanElement>(null)
  const { data: commit } = useLastCommit(path)
  // One text goes in, so `links[0]` below belongs to this commit. The hook has to run before the
  // early return, hence the placeholder while the commit is not there.
  const { data: autolinks } = useIssueAutolinks({ kind: 'message', texts: [commit?.message ?? ''] })
  // The field is left out as long as there is no commit, during loading as well as after a failed
  // read.
  if (!commit) return null
  return (
    <DetailField wide label={t('taskDetail.worktree.commit')}>
      <span ref={summary} tabIndex={-1}>
        {commit.summary}
      </span>{' '}
      <SeparatedAutolinkChips links={autolinks?.links[0]} focusFallback={summary} />
      <p className={styles.author}>
        {commit.author}, {messageAgeText(t, commit.committedAt, now)}
      </p>
    </DetailField>
  )
}

/**
 * The hint and the button both follow `offersRecreation`, so the text does not promise a way back
 * that has no button.
 */
function GoneWorktreeNotice({ worktree }: { worktree: WorktreeResource }) {
  const t = useTranslation()
  const { canRecreate, recreate, pending } = useWorktreeRecreation()
  // Worktrees go with their task, and come back when it goes on.
  const isArchived = useTask(worktree.taskId).data?.status === 'archived'
  // Asks for more than `canRecreate`: the record must also have a path, and a branch or a base to
  // start from. With a null branch and the base `main` the offer stands; with both null the
  // worktree counts as gone for good.
  const offersRecreation =
    canRecreate(worktree) && worktree.path !== null && (worktree.branch ?? worktree.base) !== null
  // React would write a false `data-expected` as the text "false", and the attribute would still
  // be present. Undefined leaves it out.
  return (
    <div className={styles.gone} data-expected={isArchived || undefined}>
      <FolderX aria-hidden />
      <div>
        <h3>{t('taskDetail.worktree.gone')}</h3>
        <p>{t(offersRecreation ? 'taskDetail.worktree.goneHint' : 'taskDetail.worktree.goneForGood')}</p>
      </div>
      {offersRecreation && (
        <Button
          variant={isArchived ? 'secondary' : 'primary'}
          size="sm"
          loading={pending}
          onClick={() => recreate(worktree)}
        >
          {t('taskDetail.worktree.recreate')}
        </Button>
      )}
    </div>
  )
}
