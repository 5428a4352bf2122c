/*
 * Gathers what a task holds, adds the pull requests found for its branches, and has
 * `buildRailSections` make the rail from it. The result is kept between renders for as long as its
 * inputs are the same objects, which is why the pull requests get a stable identity first.
 * Contents that aren't there yet count as empty lists, so the rail can be drawn while they load.
 */
import { useMemo } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { groupTaskSwitcherSections } from '#ui/session/workspace/switcher/task-switcher.ts'
import { useTaskLinkCorrelations } from '#ui/providers/data/link-correlations.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import type { TaskContents } from '../data/task-contents.ts'
import { buildRailSections, railItemLabel, type RailSection, type ShownBranchPullRequest } from './rail-sections.ts'

/** The pull requests of the task's branches that nobody has linked to it. */
function useBranchPullRequests(task: TaskSummary): ShownBranchPullRequest[] {
  const { worktrees } = useTaskLinkCorrelations(task)
  // Both sides go through `linkUrlKey`, so a linked request and a found one are compared in the
  // same form.
  const linked = new Set(task.prLinks.map(({ url }) => linkUrlKey(url, 'pr')))
  const found = [...worktrees.values()]
    .flatMap(({ pullRequests }) => pullRequests)
    .filter(({ source, entry }) => source === 'branch-match' && !linked.has(linkUrlKey(entry.pullRequest.url, 'pr')))
    .map(({ entry: { providerId, pullRequest } }): ShownBranchPullRequest => {
      const { url, title, number, state, draft, merged, headBranch } = pullRequest
      return { providerId, url, title, number, state, draft, merged, headBranch, ref: `#${number}` }
    })
  // The answers are read anew far more often than they change.
  const key = JSON.stringify([...new Map(found.map((each) => [each.url, each])).values()])
  return useMemo(() => JSON.parse(key) as ShownBranchPullRequest[], [key])
}

export function useRailSections(task: TaskSummary, contents: TaskContents): RailSection[] {
  const { sessions, archivedSessions, terminals, resources } = contents
  const t = useTranslation()
  const { data: repos } = useRepositoryList()
  const branchPullRequests = useBranchPullRequests(task)
  // An archived task gets no row for starting a session.
  const mayStart = task.status !== 'archived'
  return useMemo(() => {
    // Until the repositories are read this has no names to give, and the labels fall back to the
    // name in the worktree's own repository record.
    const names = repoDisplayNames(repos ?? [])
    const groups = groupTaskSwitcherSections({
      sessions: sessions ?? [],
      terminals: terminals ?? [],
      resources: resources ?? [],
      branchPullRequests,
    })
    return buildRailSections(groups, {
      newSession: mayStart,
      archived: { count: archivedSessions?.length ?? 0 },
      labelOf: (item) => railItemLabel(t, item, (repoId) => names.get(repoId)),
      repoNameOf: (repoId) => names.get(repoId),
    })
  }, [t, sessions, archivedSessions, terminals, resources, repos, branchPullRequests, mayStart])
}
