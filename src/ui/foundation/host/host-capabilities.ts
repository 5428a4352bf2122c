import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '../cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '../client/backend-client.ts'

export const hostCapabilitiesQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({
    queryKey: queryKeys.hostCapabilities(),
    queryFn: () => app.getHostCapabilities(),
    staleTime: Infinity,
    refetchOnWindowFocus: false,
  })

/** Whether tasks can be shared by link here. Nothing until that is known. */
export const useCanShareTasks = (): boolean | undefined =>
  useQuery(hostCapabilitiesQuery(useBackendClient())).data?.taskSharing
