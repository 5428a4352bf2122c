/*
 * Turns tasks into the list of queries that show their progress, and hands that list to a query
 * keeper while a component is mounted. The list is built without side effects from tasks,
 * repositories and known worktree paths; the hook leaves out archived tasks, waits briefly and
 * then passes the list on whole. Local git reads don't depend on provider access, while the
 * correlation queries are listed only with it.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo } from 'react'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { createQueryKeeper, type KeptQuery } from '#ui/foundation/cache/query-keeper.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useProviderAccess } from '#ui/work/hosts/provider-access.ts'
import {
  taskIssueCorrelationsQuery,
  taskPrCorrelationsQuery,
  taskPrLinkCheckoutsQuery,
  worktreeCorrelationsQuery,
} from '#ui/providers/data/link-correlations.ts'
import { repoWorktreesQuery } from '#ui/work/tasks/places.ts'
import { liveEntries, type StageRepository } from './stage-inputs.ts'

/**
 * In milliseconds. A change of the inputs within this time starts the wait anew.
 */
const drawingMs = 20

interface StageReads {
  tasks: readonly TaskSummary[]
  repositories: readonly StageRepository[]
  /** The worktrees' paths by id, as far as the lists of worktrees are here. */
  worktreePaths: ReadonlyMap<string, string>
  asksHosts: boolean
}

/** Every read that shows how far these tasks are. */
export function stageQueriesOf(client: BackendClient, reads: StageReads): KeptQuery[] {
  const { tasks, repositories, worktreePaths, asksHosts } = reads
  const known = new Map(repositories.map((repository) => [repository.id, repository]))
  // A set, so that a repository which several worktrees share gets its two reads below only once.
  const used = new Set<StageRepository>()
  const queries: KeptQuery[] = []
  for (const task of tasks) {
    const { id: taskId, issueLinks, prLinks } = task
    for (const { repoId, worktreeId } of liveEntries(task)) {
      const repository = known.get(repoId)
      // Without its repository an entry is skipped altogether, its correlations too.
      if (!repository) continue
      used.add(repository)
      const path = worktreePaths.get(worktreeId)
      // A path that isn't known yet only leaves out the signals. The hook's effect runs again once
      // the map of paths is replaced.
      if (path !== undefined) {
        queries.push({ queryKey: queryKeys.worktreeSignals(path), queryFn: () => client.git.worktreeSignals(path) })
      }
      if (asksHosts) queries.push(worktreeCorrelationsQuery(client, { repoId, worktreeId, taskId }))
    }
    if (asksHosts && issueLinks.length > 0) queries.push(taskIssueCorrelationsQuery(client, taskId))
    if (asksHosts && prLinks.length > 0) {
      queries.push(taskPrCorrelationsQuery(client, taskId), taskPrLinkCheckoutsQuery(client, taskId))
    }
  }
  for (const repository of used) {
    const { path } = repository
    queries.push(repoWorktreesQuery(client, repository), {
      queryKey: queryKeys.gitDefaultBranch(path),
      queryFn: () => client.git.getDefaultBranch(path),
    })
  }
  return queries
}

/** Keeps read what shows how far the tasks are that aren't archived. Stands once in a window. */
export function useStageReads(reads: Omit<StageReads, 'asksHosts'>): void {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  // Anything but a plain true counts as no access, so no host is asked on a doubtful answer.
  const asksHosts = useProviderAccess() === true
  const keeper = useMemo(() => createQueryKeeper(queryClient), [queryClient])
  const { tasks, repositories, worktreePaths } = reads
  useEffect(() => {
    const current = tasks.filter(({ status }) => status !== 'archived')
    // The rows that they are for are just being drawn.
    const timer = setTimeout(
      () => keeper.keep(stageQueriesOf(client, { tasks: current, repositories, worktreePaths, asksHosts })),
      drawingMs,
    )
    // Drops a list that is already outdated: of several changes in quick succession only the last
    // reaches the keeper.
    return () => clearTimeout(timer)
  }, [keeper, client, tasks, repositories, worktreePaths, asksHosts])
  // Apart from the effect above, so that the keeper is emptied only on unmount or when it is
  // replaced itself, not with each change of the tasks.
  useEffect(() => () => keeper.keep([]), [keeper])
}
