import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** Every session that the back end knows. Pushed events keep it current, so one read serves the whole page. */
export const agentSessionsQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({
    queryKey: queryKeys.agentSessions(),
    queryFn: ({ signal }) => withAbortSignal(agent, { signal }).listSessions(),
  })
