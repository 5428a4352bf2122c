/*
 * Shows one worktree of a task: a header, and below it whatever its present state allows. The body
 * takes the first view that fits, in the order of loading, trust question, changes panel and plain
 * information. The header and the body each call `useLiveWorktree` for the same worktree, so the
 * body can also be used without the header.
 */
import type { ReactNode } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { changesViews } from '#ui/changes/changes-views.ts'
import type { WorktreeChangesPanelProps } from '#ui/work/git/changes-views.ts'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { useLiveWorktree } from './live-worktree.ts'
import { RepositoryTrustNotice } from './trust-notice.tsx'
import { WorktreeHeader } from './worktree-header.tsx'
import { WorktreeInfo } from './worktree-info.tsx'
import styles from './worktree.module.css'

interface WorktreeDetailProps {
  taskId: string
  worktree: WorktreeResource
  onOpenChanges: WorktreeChangesPanelProps['onOpenChanges']
}

interface WorktreeDetailPaneProps extends WorktreeDetailProps {
  titleRow?: DetailTitleRow | undefined
  worktreeSwitcher?: ReactNode
}

/**
 * What is left in `detail` after the two header props is just what the body needs.
 */
export const WorktreeDetailPane = ({ titleRow, worktreeSwitcher, ...detail }: WorktreeDetailPaneProps) => (
  <section className={styles.pane}>
    <WorktreeHeader worktree={detail.worktree} titleRow={titleRow} switcher={worktreeSwitcher} />
    <WorktreeDetailBody {...detail} />
  </section>
)

/** A worktree below its header. */
export function WorktreeDetailBody({ taskId, worktree, onOpenChanges }: WorktreeDetailProps) {
  const t = useTranslation()
  const live = useLiveWorktree(worktree)
  const { repo, isLoading, isUntrusted, disk, error, reviewPath, title } = live
  // The panel may be missing here. A worktree that could be reviewed then falls through to
  // `WorktreeInfo`.
  const { ChangesPanel } = changesViews
  if (isLoading) return <LoadingStatus label={t('common.loading')} />
  // Comes before the panel and the information, which would otherwise stand there without the
  // reason why git was not read. A gone worktree skips the question, because its notice rests on
  // the task's own record.
  if (isUntrusted && repo && disk !== 'gone') return <RepositoryTrustNotice repo={repo} error={error} />
  // The key gives each worktree its own panel, so state kept in the panel does not carry over when
  // the person switches to another one.
  if (reviewPath !== null && ChangesPanel) {
    return (
      <ChangesPanel
        key={worktree.worktreeId}
        taskId={taskId}
        repoId={worktree.repo.id}
        worktreePath={reviewPath}
        worktreeResourceId={worktree.id}
        title={title}
        onOpenChanges={onOpenChanges}
      />
    )
  }
  return <WorktreeInfo worktree={worktree} live={live} />
}
