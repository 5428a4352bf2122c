import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { cachedTasks } from '#ui/foundation/helpers/place-context.ts'
import type { EventSlot } from '../event-bridge.ts'
import { recoveryOf } from '../lost-events.ts'
import { compareTasks, followTaskCorrelations } from './task-correlations.ts'

/** Both events bring whole rows, so the list is not read again. */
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
