/*
 * Keeps key and read of the provider list together as plain options, so that code outside
 * components can use the same cache entry as the hook. No stale time is set, so the client's
 * default holds.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'

/** The git hosts and trackers, with the person's connections to each. */
export const providersQuery = ({ provider }: Pick<BackendClient, 'provider'>) =>
  queryOptions({
    queryKey: queryKeys.providers(),
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).listProviders(),
  })

export const useProvidersQuery = () => useQuery(providersQuery(useBackendClient()))
