import { queryOptions } from '@tanstack/react-query'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { queryKeys } from './query-keys.ts'

/** All tasks, archived ones too. Pushed rows keep the list current. */
export const tasksQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.tasks(),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).listTasks(),
    staleTime: Infinity,
  })
