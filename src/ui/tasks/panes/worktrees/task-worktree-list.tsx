/*
 * Draws a row for each live worktree of a task and works out what the rows can't know by
 * themselves: the pull request that belongs to a worktree, whether an agent is active there, and
 * whether the repository must be named. Pull requests are matched by way of their owners from
 * `useTaskLinkCorrelations`, looked up by the key of the address and then by worktree id.
 */
import { useState } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import type { TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { createRovingGroup } from '#ui/components/roving/roving-group.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isTurnActive } from '#ui/session/view/status/session-facts.ts'
import { useTaskLinkCorrelations } from '#ui/providers/data/link-correlations.ts'
import { isLiveLink } from '#ui/tasks/resources/links/task-links-view.tsx'
import panes from '../panes.module.css'
import { WorktreeRow } from './worktree-row.tsx'

/**
 * A type guard, so that filtering with it yields worktree resources without a cast.
 */
export const isShownWorktree = (resource: TaskResourceRecord): resource is WorktreeResource =>
  resource.kind === 'worktree' && resource.bindingState === 'live'

interface TaskWorktreeListProps {
  task: TaskSummary | null
  resources: readonly TaskResourceRecord[]
  sessions: readonly SessionRecord[]
}

/** The worktrees of a task, and how much is done in each. */
export function TaskWorktreeList({ task, resources, sessions }: TaskWorktreeListProps) {
  const t = useTranslation()
  // The function itself is passed, so React calls it only for the first draw. The rows share this
  // one group from then on; a new one on each draw would lose track of which control holds the tab
  // stop.
  const [group] = useState(createRovingGroup)
  const worktrees = resources.filter(isShownWorktree)
  const pullRequests = resources.filter(isLiveLink).filter(({ linkKind }) => linkKind === 'pr')
  // A hook can't be skipped, so it gets `undefined` when there is no task or no live pull request
  // to find an owner for.
  const { prOwners } = useTaskLinkCorrelations((pullRequests.length > 0 && task) || undefined)
  if (worktrees.length === 0) return null
  // The name of a branch doesn't tell: a task often has the same one in several repositories.
  const pullRequestOf = ({ worktreeId }: WorktreeResource) =>
    pullRequests.find(({ url }) =>
      prOwners.get(linkUrlKey(url, 'pr'))?.owners.some((owner) => owner.worktreeId === worktreeId),
    )
  // Counts distinct repositories, not worktrees: two worktrees of `shop` give a set of one and no
  // names, while one of `shop` and one of `web` give two, and each row names its repository.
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
