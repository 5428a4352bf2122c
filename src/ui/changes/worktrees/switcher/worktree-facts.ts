/*
 * Gathers what git and the linked pull requests say about each worktree of a task. Resources are
 * first turned into places, whose ids key the loaded statuses and comparisons. The returned
 * functions join these on demand: factsOf for deciding whether a worktree has merged, countsOf for
 * describing it. Both give undefined until that worktree's status has loaded, so callers can show
 * the entry before anything is known of it.
 */
import { useQueries } from '@tanstack/react-query'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import { baseName } from '#common/text/base-name.ts'
import { useSyncDetectMany } from '#ui/work/git/sync-reads.ts'
import { useWorktreeStatuses } from '#ui/work/git/worktree-reads.ts'
import { countUncommitted } from '#ui/work/git/branch-summary.ts'
import { ownPullRequestsOf } from '#ui/changes/sync/status/own-pull-requests.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { worktreeCorrelationsQuery } from '#ui/providers/data/link-correlations.ts'
import { countPills, type PillCounts } from '../pills/pill-counts.ts'
import type { ActiveItem, MergeFacts } from './merged-items.ts'

interface Place extends ActiveItem {
  resource: WorktreeResource
  path: string
}

/**
 * A worktree with goneAt set gets no path, even if the resource still records one. Its name is
 * still drawn from the recorded path when no branch is known, and from the repository when there
 * is no path either.
 */
const toPlace = (resource: WorktreeResource): Place => ({
  resource,
  id: resource.id,
  path: resource.goneAt === null ? (resource.path ?? '') : '',
  branch: resource.branch ?? baseName(resource.path ?? resource.repo.name),
  repoName: resource.repo.name,
})

interface WorktreeFacts {
  places: readonly Place[]
  /** Nothing until the worktree's status is known. */
  factsOf: (place: Place) => MergeFacts | undefined
  countsOf: (place: ActiveItem) => PillCounts | undefined
}

/** How each of a task's worktrees stands to git and to its pull requests. */
export function useWorktreeFacts(taskId: string, worktrees: readonly WorktreeResource[]): WorktreeFacts {
  const client = useBackendClient()
  const places = worktrees.map(toPlace)
  const statuses = useWorktreeStatuses(places).loaded
  const { detects } = useSyncDetectMany(places)
  // One query for each worktree, in the order of places, since the lookup below goes by index.
  // With an infinite staleTime a cached answer is not fetched again merely for its age.
  const correlations = useQueries({
    queries: worktrees.map(({ repo, worktreeId }) => ({
      ...worktreeCorrelationsQuery(client, { repoId: repo.id, worktreeId, taskId }),
      staleTime: Infinity,
    })),
  })
  // Finds the answer by the place's position. While it is loading, or for an id that isn't among
  // the places, the list is empty.
  const pullRequestsOf = ({ id }: ActiveItem) =>
    ownPullRequestsOf(correlations[places.findIndex((place) => place.id === id)]?.data?.pullRequests ?? [])

  function factsOf(place: Place): MergeFacts | undefined {
    const status = statuses.get(place.id)
    if (!status) return undefined
    return {
      detection: detects.get(place.id),
      pullRequests: pullRequestsOf(place),
      // That folder is no place whose work is over.
      mainOnDefaultBranch: place.resource.isMain,
      ...countUncommitted(status),
      head: status.head,
    }
  }
  return {
    places,
    factsOf,
    // Needs no more than an id to look things up, so it also takes the reduced items that
    // splitMergedItems returns.
    countsOf(item) {
      const status = statuses.get(item.id)
      return status && countPills({ status, detection: detects.get(item.id), pullRequests: pullRequestsOf(item) })
    },
  }
}
