/*
 * Reads from the back end how the reads behind the to-do lists fare; the hook lets
 * `useEnabledWithAccess` decide from `enabled` whether the query runs.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'

/** How the reads behind the person's issues and pull requests fare. Events keep it true. */
export const todoReadHealthQuery = ({ provider }: Pick<BackendClient, 'provider'>) =>
  queryOptions({
    queryKey: queryKeys.todoReadHealth(),
    // This signal is the query's own, which TanStack Query aborts when the query is cancelled.
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).getTodoReadHealth(),
  })

export const useTodoReadHealth = (enabled = true) =>
  useQuery({ ...todoReadHealthQuery(useBackendClient()), enabled: useEnabledWithAccess(enabled) })
