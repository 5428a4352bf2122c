import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'

/** The reads from which a page works out what waits. */
export const attentionQueries = (client: BackendClient) => ({
  tasks: { queryKey: queryKeys.tasks(), queryFn: () => client.app.listTasks() },
  sessions: agentSessionsQuery(client),
  terminals: terminalsQuery(client),
})
