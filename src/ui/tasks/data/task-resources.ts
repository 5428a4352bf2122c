/*
 * Describes how the resources of a task are read and cached, once as plain query options and once
 * as a hook that takes the client from its context.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

interface TaskResourcesOptions {
  /**
   * Can only switch the query off: without a task id it stays off even when this is true.
   */
  enabled?: boolean
  staleTime?: number
  refetchOnWindowFocus?: boolean
}

/** Everything that a task is bound to. */
export const taskResourcesQuery = ({ app }: Pick<BackendClient, 'app'>, taskId: string) =>
  queryOptions({
    queryKey: queryKeys.taskResources(taskId),
    // Ties the request to the query's signal, so that cancelling the query can abort it.
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTaskResources(taskId),
  })

/** Nothing is read without a task. */
export const useTaskResources = (
  taskId: string | undefined,
  { enabled = true, ...options }: TaskResourcesOptions = {},
) =>
  useQuery({
    ...taskResourcesQuery(useBackendClient(), taskId ?? ''),
    ...options,
    enabled: enabled && Boolean(taskId),
  })
