import { useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** The id of the task that a session belongs to. It is read when no list of this page has the session. */
export function useSessionTask(sessionId: string | undefined): { taskId: string | undefined; pending: boolean } {
  const { app } = useBackendClient()
  const { data, isPending } = useQuery({
    queryKey: queryKeys.sessionTask(sessionId ?? ''),
    queryFn: ({ signal }) => withAbortSignal(app, { signal }).resolveSessionTask(sessionId ?? ''),
    enabled: Boolean(sessionId),
  })
  if (!sessionId) return { taskId: undefined, pending: false }
  return { taskId: data?.status === 'known' ? data.taskId : undefined, pending: isPending }
}
