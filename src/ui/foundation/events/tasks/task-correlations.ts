/*
 * Compares each new list of tasks with the one before and refreshes the reads that the difference
 * touches. A tracker remembers the last list and says which tasks and worktrees changed; histories
 * are then either read again or patched from the rows at hand. Given an earlier list, it also
 * drops the signals of worktrees that a task no longer holds, and refreshes reads that may have
 * been made too early for new tasks and entries.
 */
import type { QueryClient } from '@tanstack/react-query'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import { isRecord } from '#common/json/read.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { CacheKey } from '#ui/foundation/cache/key-family.ts'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { cachedRepos } from '#ui/foundation/helpers/place-context.ts'
import type { BridgeParts } from '../event-bridge.ts'
import { createCorrelationTracker } from './correlation-tracker.ts'

type Tasks = readonly TaskSummary[]

/** The order in which the back end lists tasks. */
export const compareTasks = (one: TaskSummary, other: TaskSummary): number =>
  one.createdAt + one.id < other.createdAt + other.id ? -1 : 1

/** Keeps what was read about the tasks' worktrees, issues and pull requests in step with the list of tasks. */
export function followTaskCorrelations({ queryClient, invalidateOrDefer, refresh }: BridgeParts) {
  // Lives as long as the returned function, which must see every list: a skipped one would show up
  // as part of the next difference.
  const track = createCorrelationTracker()
  return (tasks: Tasks, previous: Tasks | undefined): void => {
    const { allWorktrees, taskIds, unpinned, changed } = track(tasks)
    if (changed) {
      invalidateOrDefer(queryKeys.linkedTaskHistoryPrefix())
      invalidateOrDefer(queryKeys.prLaunchStatesBatchPrefix())
    } else rewriteHistories(queryClient, tasks)

    for (const query of queryClient.getQueryCache().findAll({ queryKey: queryKeys.worktreeCorrelationsRoot() })) {
      const { worktreeId, askedBy } = queryKeyMatchers.worktreeCorrelationsRoot.parse(query.queryKey)!
      // If task 1 gives up w1, reads asked by task 1 or about w1 are refreshed; one about w2 asked
      // by task 2 is not.
      if (allWorktrees || taskIds.has(String(askedBy)) || unpinned.has(String(worktreeId))) refresh(query)
    }
    invalidateOrDefer(queryKeys.tasksForWorktreeRoot())
    // Without another earlier list there is nothing to compare.
    if (!previous || previous === tasks) return
    dropSignals(queryClient, entriesMissingIn(tasks, previous))
    // A page may have asked for these before the back end had the task.
    for (const key of listNewKeys(tasks, previous)) invalidateOrDefer(key)
  }
}

/** A history is a list of tasks, or a record of such lists. */
function rewriteHistories(queryClient: QueryClient, tasks: Tasks): void {
  const histories = queryClient.getQueryCache().findAll({ queryKey: queryKeys.linkedTaskHistoryPrefix() })
  if (histories.length === 0) return
  const byId = new Map(tasks.map((task) => [task.id, task]))
  const rewrite = (data: unknown): unknown => {
    if (Array.isArray(data)) {
      // A task that the list lacks keeps its old row.
      const next = (data as Tasks).map((task) => byId.get(task.id) ?? task).toSorted(compareTasks)
      // Handing back the same object tells the caller that nothing changed, for a bare list as for
      // a record of lists.
      return next.every((task, index) => task === data[index]) ? data : next
    }
    if (!isRecord(data)) return data
    const lists = Object.entries(data).map(([name, list]) => [name, rewrite(list)] as const)
    return lists.every(([name, list]) => list === data[name]) ? data : Object.fromEntries(lists)
  }
  for (const { queryKey, state } of histories) {
    const next = rewrite(state.data)
    if (next === state.data) continue
    // The old time is kept, so that patched data doesn't pass for a new read. `state` was taken
    // before the write and still tells whether the query was stale.
    queryClient.setQueryData(queryKey, next, { updatedAt: state.dataUpdatedAt })
    // A write takes that mark away.
    if (state.isInvalidated) void queryClient.invalidateQueries({ queryKey, exact: true, refetchType: 'none' })
  }
}

/** The worktree entries of `tasks` that their task doesn't have in `others`. */
function entriesMissingIn(others: Tasks, tasks: Tasks) {
  // Compared task by task: a worktree that went from task 1 to task 2 is missing in task 1, though
  // another holds it. For a task that `others` lacks, all entries count.
  const held = new Map(others.map(({ id, worktreeEntries }) => [id, worktreeEntries]))
  return tasks.flatMap(({ id, worktreeEntries }) =>
    worktreeEntries.filter((entry) => !held.get(id)?.some(({ worktreeId }) => worktreeId === entry.worktreeId)),
  )
}

function dropSignals(queryClient: QueryClient, entries: TaskSummary['worktreeEntries']): void {
  for (const { repoId, worktreeId } of entries) {
    const repo = cachedRepos(queryClient).find(({ id }) => id === repoId)
    const worktrees = repo && queryClient.getQueryData<readonly WorktreeEntry[]>(queryKeys.gitWorktrees(repo.path))
    const path = worktrees?.find(({ id }) => id === worktreeId)?.path
    // Repo or worktree list may not be cached; without a path there is no key to drop.
    if (path === undefined) continue
    const queryKey = queryKeys.worktreeSignals(path)
    // Signals that are being watched stay.
    queryClient.removeQueries({ queryKey, exact: true, predicate: (query) => query.getObserversCount() === 0 })
  }
}

function listNewKeys(tasks: Tasks, previous: Tasks): CacheKey[] {
  const knownIds = new Set(previous.map(({ id }) => id))
  const families = [queryKeys.taskIssueCorrelations, queryKeys.taskPrCorrelations, queryKeys.taskPrLinkCheckouts]
  // A new task with one worktree gives four keys, three of its own and one for the worktree; a
  // known task that gains a worktree gives just the last.
  return [
    ...tasks.flatMap(({ id }) => (knownIds.has(id) ? [] : families.map((family) => family(id)))),
    ...entriesMissingIn(previous, tasks).map(({ repoId, worktreeId, taskId }) =>
      queryKeys.worktreeCorrelations(repoId, worktreeId, taskId),
    ),
  ]
}
