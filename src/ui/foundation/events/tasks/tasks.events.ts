import type { Query } from '@tanstack/react-query'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import type { EventSlot } from '../event-bridge.ts'
import { recoveryOf } from '../lost-events.ts'
import { compareTasks, followTaskCorrelations } from './task-correlations.ts'

const readsOfOneTask = [queryKeys.taskResources, queryKeys.taskIssueCorrelations, queryKeys.taskPrCorrelations]

/** Tells the reads that the resources of a task go into; a worktree that others ask about may show them as well. */
function readsFrom(taskId: string, tasks: readonly TaskSummary[] = []) {
  const entries = tasks.find(({ id }) => id === taskId)?.worktreeEntries ?? []
  const worktreeIds = new Set<unknown>(entries.map(({ worktreeId }) => worktreeId))
  return ({ queryKey }: Query): boolean => {
    const worktree = queryKeyMatchers.worktreeCorrelationsRoot.parse(queryKey)
    if (worktree) return worktree.askedBy === taskId || worktreeIds.has(worktree.worktreeId)
    return queryKey[1] === taskId || !readsOfOneTask.some((read) => read.match(queryKey))
  }
}

/** The events of tasks bring whole rows, so the list is not read again. */
export default ((parts) => {
  const { queryClient, invalidateOrDefer, readAgain } = parts
  const updateCorrelations = followTaskCorrelations(parts)
  const listKey = queryKeys.tasks()

  function writeList(tasks: readonly TaskSummary[]) {
    const previous = cachedTasks(queryClient)
    for (const { queryKey } of queryClient.getQueryCache().findAll({ queryKey: listKey })) {
      const [, taskId] = queryKey
      queryClient.setQueryData(queryKey, taskId === undefined ? tasks : (tasks.find(({ id }) => id === taskId) ?? null))
      void cancelRead(queryClient, queryKey)
    }
    if (!cachedTasks(queryClient)) queryClient.setQueryData(listKey, tasks)
    updateCorrelations(cachedTasks(queryClient)!, previous)
    invalidateOrDefer(queryKeys.worktreeInventory())
    invalidateOrDefer(queryKeys.taskShares())
  }

  return {
    // Agents change these often, and thousands of tasks can be shown.
    'task-resources-changed'({ taskId }) {
      invalidateOrDefer(queryKeys.taskPrLinkCheckouts(taskId))
      readAgain(recoveryOf('task-resources-changed'), readsFrom(taskId, cachedTasks(queryClient)))
    },
    'tasks-changed': writeList,
    'task-rows-changed'(rows) {
      const { data, fetchStatus, isInvalidated } = queryClient.getQueryState<readonly TaskSummary[]>(listKey) ?? {}
      if (!data) {
        // A first read that is under way would be joined, not repeated, and may be older than these rows.
        return void cancelRead(queryClient, listKey).then(() => readAgain(recoveryOf('task-rows-changed')))
      }
      const merged = [...new Map([...data, ...rows].map((task) => [task.id, task])).values()]
      writeList(merged.length > data.length ? merged.toSorted(compareTasks) : merged)
      // The other rows are as old as they were.
      if (isInvalidated || fetchStatus !== 'idle') void queryClient.invalidateQueries({ queryKey: listKey })
    },
  }
}) satisfies EventSlot
