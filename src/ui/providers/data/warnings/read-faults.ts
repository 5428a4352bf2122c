/*
 * Turns provider warnings into a record of hosts that could not be read, keeps it in the query
 * cache and lets components subscribe to it. `readFaultsDisplay` narrows warnings to two kinds of
 * fault and passes them to `recordProviderReadFaults`, which writes the cache entry.
 * `useProviderReadFaults` mounts the warnings query and then reads that entry through
 * `useCachedKeyView`, so the data it returns comes from the record and not from the query's own
 * result.
 */
import {
  hashKey,
  replaceEqualDeep,
  useQuery,
  useQueryClient,
  type QueryClient,
  type QueryKey,
} from '@tanstack/react-query'
import { useSyncExternalStore } from 'react'
import { classifyProviderWarning, type ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { ProviderWarningsDisplay } from '#ui/foundation/events/providers/follow-warnings.ts'
import { providerWarningsQuery } from '#ui/foundation/providers/warnings.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'

/** A host that was not reached, or that answered like something else. */
export interface ReadFault {
  providerId: ProviderId
  tokenId?: string
  fault: 'unreachable' | 'unexpectedResponse'
}

export interface ProviderReadFaults {
  unreachable: ProviderId[]
  unexpectedResponse: ProviderId[]
  /** When any of them names its connection. */
  connections?: ReadFault[]
}

/**
 * One shared object, because `useSyncExternalStore` compares snapshots by identity and would see a
 * change on each read if the fallback were built anew.
 */
const noFaults: ProviderReadFaults = { unreachable: [], unexpectedResponse: [] }

export function recordProviderReadFaults(queryClient: QueryClient, lists: readonly (readonly ReadFault[])[]): void {
  // One fault stays for each pair of provider and connection, and the last one wins. Faults
  // without a connection share the key ending in `undefined`, so a provider's `unreachable`
  // followed by its `unexpectedResponse` leaves just the latter.
  const faults = [...new Map(lists.flat().map((each) => [`${each.providerId} ${each.tokenId}`, each])).values()]
  const idsOf = (fault: ReadFault['fault']) => [
    ...new Set(faults.filter((each) => each.fault === fault).map(({ providerId }) => providerId)),
  ]
  const found: ProviderReadFaults = {
    unreachable: idsOf('unreachable'),
    unexpectedResponse: idsOf('unexpectedResponse'),
    ...(faults.some(({ tokenId }) => tokenId !== undefined) && { connections: faults }),
  }
  const key = queryKeys.providerReadFaults()
  const known = queryClient.getQueryData<ProviderReadFaults>(key)
  // `replaceEqualDeep` returns `known` itself when both are deeply equal, so an unchanged record
  // is not written and wakes no subscriber.
  if (replaceEqualDeep(known, found) !== known) queryClient.setQueryData(key, found)
}

const faultsOf = (warnings: readonly ProviderWarning[]): ReadFault[] =>
  warnings.flatMap((warning) => {
    const fault = classifyProviderWarning(warning)
    if (fault !== 'unreachable' && fault !== 'unexpectedResponse') return []
    const { providerId, tokenId } = warning
    return [{ providerId, fault, ...(tokenId !== undefined && { tokenId }) }]
  })

/** Keeps what the providers' tiles and settings show of hosts that can't be read. */
export const readFaultsDisplay = (queryClient: QueryClient): ProviderWarningsDisplay => ({
  // Each call replaces the whole record, so an empty list of warnings clears the faults shown
  // before.
  show: ({ warnings }) => recordProviderReadFaults(queryClient, [faultsOf(warnings as ProviderWarning[])]),
})

/** Cached data that somebody else keeps true, without reading them. */
export function useCachedKeyView<Data, Selected>(
  queryKey: QueryKey,
  empty: Data,
  select: (data: Data) => Selected,
): Selected {
  // `empty` must keep its identity between renders, as it serves as the snapshot while nothing is
  // cached. `select` runs on each render, outside the comparison of snapshots.
  const queryClient = useQueryClient()
  const hash = hashKey(queryKey)
  const data = useSyncExternalStore(
    (listener) =>
      queryClient.getQueryCache().subscribe(({ query }) => {
        if (query.queryHash === hash) listener()
      }),
    () => queryClient.getQueryData<Data>(queryKey) ?? empty,
  )
  return select(data)
}

/** The hosts that could not be read last. */
export function useProviderReadFaults(): ProviderReadFaults {
  const { provider } = useBackendClient()
  useQuery({ ...providerWarningsQuery(provider, useQueryClient()), enabled: useEnabledWithAccess() })
  return useCachedKeyView(queryKeys.providerReadFaults(), noFaults, (faults) => faults)
}
