import { agentSessionsQuery } from '#ui/foundation/cache/roster-query.ts'
import { tasksQuery } from '#ui/foundation/cache/tasks-query.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'

/** The reads from which a page works out what waits. */
export const attentionQueries = (client: BackendClient) => ({
  tasks: tasksQuery(client),
  sessions: agentSessionsQuery(client),
  terminals: terminalsQuery(client),
})
