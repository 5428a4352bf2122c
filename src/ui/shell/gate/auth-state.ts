import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

export const authStateQuery = ({ app }: Pick<BackendClient, 'app'>) =>
  queryOptions({ queryKey: queryKeys.authState(), queryFn: () => app.getAuthState() })

/** Who is signed in to the account service, and for which organisations they work. Ask only while somebody is. */
export const whoamiQuery = ({ account }: Pick<BackendClient, 'account'>) =>
  queryOptions({ queryKey: queryKeys.whoami(), queryFn: () => account.whoami(), staleTime: userDataStaleMs })

/** The back end announces changes of the account. */
export const userDataStaleMs = 5 * 60_000

export const useAuthState = () => useQuery(authStateQuery(useBackendClient()))
