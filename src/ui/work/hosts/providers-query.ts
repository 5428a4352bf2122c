/*
 * Describes how the list of git hosts and trackers is read and cached, and offers a hook that
 * holds the read back until access is known to be granted; the options alone make no such check.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useEnabledWithAccess } from './provider-access.ts'
import { staleTimes } from './stale-times.ts'

/** The git hosts and trackers, with the person's connections to each. */
export const providersQuery = ({ provider }: Pick<BackendClient, 'provider'>) =>
  queryOptions({
    queryKey: queryKeys.providers(),
    // Passes on the query's signal, so that cancelling the query can abort the request.
    queryFn: ({ signal }) => withAbortSignal(provider, { signal }).listProviders(),
    staleTime: staleTimes.providers,
  })

export const useProvidersQuery = (enabled = true) =>
  useQuery({ ...providersQuery(useBackendClient()), enabled: useEnabledWithAccess(enabled) })
