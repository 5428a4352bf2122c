/*
 * Draws the head of a worktree's page from two sources: the live state, and the task's own record
 * where the live state has nothing. The live path decides whether the pills and the buttons for
 * opening it appear, while the switcher is shown either way. The header element is also the place
 * for focus to go when a control of the branch's links is no longer there to take it.
 */
import { GitBranch } from 'lucide-react'
import { useRef, type ReactNode } from 'react'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { BranchAutolinks } from '#ui/changes/dialogs/autolinks/issue-autolinks.tsx'
import { WorktreePills } from '#ui/changes/worktrees/pills/worktree-pills.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import detailStyles from '../detail/detail.module.css'
import { DetailTitle } from '../detail/detail-title.tsx'
import { OpenInButtons } from '../detail/open-in-buttons.tsx'
import type { DetailTitleRow } from '../detail/title-row.ts'
import { useLiveWorktree } from './live-worktree.ts'

interface WorktreeHeaderProps {
  worktree: WorktreeResource
  titleRow?: DetailTitleRow | undefined
  /** Leads to the task's other worktrees. */
  switcher?: ReactNode
}

/** Names a worktree by its branch, and tells in a glance what is in it. */
export function WorktreeHeader({ worktree, titleRow, switcher }: WorktreeHeaderProps) {
  const t = useTranslation()
  // `title` always has a text, but `branch` can be null, when neither git nor the task's record
  // names one. The links are then left out.
  const { title, branch, repo, reviewPath } = useLiveWorktree(worktree)
  // The negative tab index lets code put focus on the header without making it a stop for the Tab
  // key.
  const header = useRef<HTMLElement>(null)
  // The recorded name steps in when the repository has no custom name, or is not in the list.
  const repoName = repo?.customName ?? worktree.repo.name
  // `titleRow` is spread after the branch icon, so a glyph from the caller replaces it.
  return (
    <header ref={header} tabIndex={-1} className={detailStyles.header}>
      <DetailTitle
        title={title}
        titleRow={{ glyph: <GitBranch aria-hidden className={iconClass('md')} />, ...titleRow }}
        actions={
          <>
            {reviewPath !== null && (
              <WorktreePills
                place="header"
                taskId={worktree.taskId}
                worktree={{ worktreeId: worktree.worktreeId, repoId: worktree.repo.id, path: reviewPath }}
              />
            )}
            {reviewPath !== null && <OpenInButtons path={reviewPath} />}
            {switcher}
          </>
        }
      />
      <p className={detailStyles.subtitle}>
        {worktree.base === null
          ? repoName
          : `${t('taskDetail.worktree.fromBase', { base: worktree.base })} · ${repoName}`}
      </p>
      {branch !== null && <BranchAutolinks branch={branch} focusFallback={header} />}
    </header>
  )
}
