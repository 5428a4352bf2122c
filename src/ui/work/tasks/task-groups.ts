/*
 * Reads the list of task groups into the query cache and offers mutation hooks for changing groups
 * and their members. The mutations are built with `taskAction` and share one failure title. None
 * passes `succeeded`, so they leave the cached list as it is; with `staleTime: Infinity`, it
 * counts as fresh until something else invalidates or replaces it.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import type { OrderAnchor, TaskGroup } from '#common/tasks/organising.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { taskAction } from './task-action.ts'

export const taskGroupsQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.taskGroups(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTaskGroups(),
    staleTime: Infinity,
  })

export const useTaskGroups = ({ enabled = true }: { enabled?: boolean } = {}) =>
  useQuery({ ...taskGroupsQuery(useBackendClient()), enabled })

/**
 * Derived from the backend call, so a change of its input shows up as a type error in the callers.
 */
type NewTaskGroup = Parameters<BackendClient['app']['createTaskGroup']>[0]

export const useCreateTaskGroup = taskAction('taskAction.failed.group', ({ app }, group: NewTaskGroup) =>
  app.createTaskGroup(group),
)

/**
 * Splits the id from the changes: `{ groupId: 'a', name: 'Release' }` becomes
 * `updateTaskGroup('a', { name: 'Release' })`.
 */
export const useUpdateTaskGroup = taskAction(
  'taskAction.failed.group',
  ({ app }, { groupId, ...patch }: { groupId: string } & Partial<Omit<TaskGroup, 'id'>>) =>
    app.updateTaskGroup(groupId, patch),
)

export const useDeleteTaskGroup = taskAction('taskAction.failed.group', ({ app }, { groupId }: { groupId: string }) =>
  app.deleteTaskGroup(groupId),
)

/** Moves tasks into a group; null takes them out of theirs. */
export const useSetTaskGroup = taskAction(
  'taskAction.failed.group',
  ({ app }, { taskIds, groupId }: { taskIds: string[]; groupId: string | null }) => app.setTaskGroup(taskIds, groupId),
)

export const useReorderTaskGroup = taskAction(
  'taskAction.failed.group',
  ({ app }, { groupId, anchor }: { groupId: string; anchor: OrderAnchor }) => app.reorderTaskGroup(groupId, anchor),
)
