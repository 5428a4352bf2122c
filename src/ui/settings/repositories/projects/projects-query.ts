/*
 * Gives the project list and the project page one cache entry that does not go stale with age, so
 * changes need a refetch or another cache update.
 */
import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

export const projectsQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.projects(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listProjects(),
    staleTime: Infinity,
  })
