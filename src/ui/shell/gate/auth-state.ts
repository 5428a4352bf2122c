import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

export const authStateQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({ queryKey: queryKeys.authState(), queryFn: () => app.getAuthState() })

export const useAuthState = () => useQuery(authStateQuery(useBackendClient()))
