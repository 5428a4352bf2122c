import { useQuery } from '@tanstack/react-query'
import { useCallback } from 'react'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** Answers how to name an agent by its id. An agent that no longer exists is named by the id itself. */
export function useAgentNames(): (adapterId: string) => string {
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  return useCallback((adapterId) => agents?.find(({ id }) => id === adapterId)?.name ?? adapterId, [agents])
}
