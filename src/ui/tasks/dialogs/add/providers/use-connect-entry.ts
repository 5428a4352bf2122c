import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { isGitHostProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'

export type ProviderCategory = 'issue' | 'pr'
/** `picker`: the person wants to connect another provider. `empty`: none serves what was asked for. */
export type ConnectEntry = 'picker' | 'empty' | null

const serves = ({ id, connections }: ProviderSummary, category: ProviderCategory) =>
  connections.some(({ status }) => status !== 'pending') &&
  (category === 'issue' ? id !== 'bitbucketServer' : isGitHostProvider(id))

/** Whether a provider has to be connected before its items can be picked. That is decided once. */
export function useConnectEntry(categories: readonly ProviderCategory[], decide: boolean) {
  const { provider } = useBackendClient()
  const { data, isPending } = useQuery({
    queryKey: queryKeys.providers(),
    queryFn: () => provider.listProviders(),
    enabled: decide,
  })
  const served = categories.filter((category) => data?.some((each) => serves(each, category)))
  const [entry, setEntry] = useState<ConnectEntry>(null)
  const [isDecided, setDecided] = useState(false)
  if (decide && !isDecided && !isPending) {
    setDecided(true)
    if (data && served.length === 0) setEntry('empty')
  }
  return {
    entry,
    deciding: decide && !isDecided,
    served,
    open: () => setEntry('picker'),
    leave: () => setEntry(null),
  }
}
