import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import type { LinkResource, TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import { createRovingGroup } from '#ui/components/roving/roving-group.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isTurnActive } from '#ui/session/view/status/session-facts.ts'
import panes from '../panes.module.css'
import { WorktreeRow } from './worktree-row.tsx'

export const isShownWorktree = (resource: TaskResourceRecord): resource is WorktreeResource =>
  resource.kind === 'worktree' && resource.bindingState === 'live'

interface TaskWorktreeListProps {
  resources: readonly TaskResourceRecord[]
  sessions: readonly SessionRecord[]
}

/** The worktrees of a task, and how much is done in each. */
export function TaskWorktreeList({ resources, sessions }: TaskWorktreeListProps) {
  const t = useTranslation()
  const [group] = useState(createRovingGroup)
  const worktrees = resources.filter(isShownWorktree)
  if (worktrees.length === 0) return null
  const pullRequestOf = ({ branch }: WorktreeResource) =>
    resources.find(
      (each): each is LinkResource => each.kind === 'link' && branch !== null && each.headBranch === branch,
    )
  const namesRepo = new Set(worktrees.map(({ repo }) => repo.id)).size > 1
  return (
    <section aria-label={t('taskDetail.switcher.worktrees')} className={panes.sessions}>
      <h3>{t('taskDetail.switcher.worktrees')}</h3>
      <ul>
        {worktrees.map((worktree) => (
          <li key={worktree.id}>
            <WorktreeRow
              worktree={worktree}
              group={group}
              namesRepo={namesRepo}
              pullRequest={pullRequestOf(worktree)}
              fileActivity={sessions.some((each) => each.worktreeId === worktree.worktreeId && isTurnActive(each))}
            />
          </li>
        ))}
      </ul>
    </section>
  )
}
