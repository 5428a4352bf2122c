import { queryOptions } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'

/** The agents that the back end knows. */
export const agentsQuery = ({ agent }: Pick<BackendClient, 'agent'>) =>
  queryOptions({ queryKey: queryKeys.agentAdapters(), queryFn: () => agent.listAdapters() })
