import type { Query } from '@tanstack/react-query'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { cancelRead } from '#ui/foundation/cache/query-client.ts'
import { queryKeyMatchers, queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { readArchiveQuery } from '#ui/foundation/cache/tasks-query.ts'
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
    queryClient.setQueryData(listKey, tasks)
    void cancelRead(queryClient, listKey)
    for (const { queryKey } of queryClient.getQueryCache().findAll({ queryKey: listKey })) {
      const [, taskId] = queryKey
      const task = taskId !== undefined && tasks.find(({ id }) => id === taskId)
      if (!task) continue
      queryClient.setQueryData(queryKey, task)
      void cancelRead(queryClient, queryKey)
    }
    followArchive(tasks, previous)
    updateCorrelations(cachedTasks(queryClient)!, previous)
    invalidateOrDefer(queryKeys.worktreeInventory())
    invalidateOrDefer(queryKeys.taskShares())
    invalidateOrDefer(queryKeys.taskCountsRoot())
  }

  /** What lies further back in the archive is read again by who looks there. */
  function followArchive(tasks: readonly TaskSummary[], previous: readonly TaskSummary[] | undefined) {
    const before = new Map(previous?.map(({ id, status }) => [id, status === 'archived']))
    // One that the list didn't have is new, or comes from far back.
    const isMoved = tasks.some(({ id, status }) => before.get(id) !== (status === 'archived'))
    if (isMoved) readCountsAgain()
    const comesBack = tasks.some(({ id, status }) => status !== 'archived' && !before.has(id))
    if (comesBack) invalidateOrDefer(queryKeys.taskStages())
    const changed = new Map(tasks.map((task) => [task.id, task]))
    queryClient.setQueryData(
      readArchiveQuery.queryKey,
      (archive) =>
        archive && {
          ...archive,
          tasks: archive.tasks
            .map((task) => changed.get(task.id) ?? task)
            .filter(({ status }) => status === 'archived'),
        },
    )
  }

  function readCountsAgain() {
    invalidateOrDefer(queryKeys.archivedTaskCount())
    invalidateOrDefer(queryKeys.archiveSearchRoot())
  }

  function forgetDeleted(tasks: readonly TaskSummary[]) {
    writeList(tasks)
    const listed = new Set<unknown>(tasks.map(({ id }) => id))
    const isUnlisted = ({ queryKey: [family, taskId] }: Query) =>
      family === listKey[0] && taskId !== undefined && !listed.has(taskId)
    void queryClient.invalidateQueries({ predicate: isUnlisted })
    readCountsAgain()
  }

  return {
    // Agents change these often, and thousands of tasks can be shown.
    'task-resources-changed'({ taskId }) {
      invalidateOrDefer(queryKeys.taskPrLinkCheckouts(taskId))
      readAgain(recoveryOf('task-resources-changed'), readsFrom(taskId, cachedTasks(queryClient)))
    },
    'tasks-changed': forgetDeleted,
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
