import { useQuery } from '@tanstack/react-query'
import { useCallback } from 'react'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

/** An agent that is gone keeps its id for a name. */
export function useAgentNames(): (adapterId: string) => string {
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  return useCallback((adapterId) => agents?.find(({ id }) => id === adapterId)?.name ?? adapterId, [agents])
}
