/*
 * Tells for each repository of this machine on which connected git hosts it lies. Three reads come
 * together: the repositories, the providers and, once both show that there is something to match,
 * the remotes. The remotes are joined to the repositories by id and each is tested against the
 * providers with `serves`.
 */
import { queryOptions, useQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import type { RepoRemote } from '#common/git/network.ts'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import { cloudProviderOfHost } from '#common/providers/addresses/hosts.ts'
import { isGitHostProvider, isSelfHostedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { CatalogRemotes, RepoRecord } from '#common/repositories/catalog.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'

export interface RepositoryHostMatch {
  repo: RepoRecord
  remotes: readonly RepoRemote[]
  /** The connected hosts on which it lies. */
  providerIds: readonly ProviderId[]
}

/**
 * Fixed empty lists stand in for data that is not there yet.
 */
const noRepos: readonly RepoRecord[] = []
const noProviders: readonly ProviderSummary[] = []
const noRemotes: readonly CatalogRemotes[] = []

/**
 * A self-hosted provider can run at any address, so only the person's connections tell whether a
 * remote is one of its own. A cloud provider is known by its host, and a remote without a host
 * matches none by that route.
 */
const serves = ({ id, connected, connections }: ProviderSummary, { host = '', url }: RepoRemote): boolean =>
  connected &&
  isGitHostProvider(id) &&
  (isSelfHostedProvider(id)
    ? matchRemoteUrlToConnections(connections, url, id).length > 0
    : cloudProviderOfHost(host) === id)

/** Where each repository of the catalogue is fetched from. */
export const catalogRemotesQuery = ({ git }: Pick<BackendClient, 'git'>) =>
  queryOptions({
    queryKey: queryKeys.catalogRemotes(),
    queryFn: ({ signal }) => withAbortSignal(git, { signal }).listCatalogRemotes(),
  })

/** The repositories of this machine, with the connected git hosts that they belong to. */
export function useRepositoryHostMatches() {
  const client = useBackendClient()
  const repos = useRepositoryList()
  const providers = useProvidersQuery()
  const hasCodeHostingProvider = (providers.data ?? noProviders).some(
    ({ id, connected }) => connected && isGitHostProvider(id),
  )
  // Without a host, no remote can lead to one.
  const readsRemotes = hasCodeHostingProvider && (repos.data ?? noRepos).length > 0
  const remotes = useQuery({ ...catalogRemotesQuery(client), enabled: readsRemotes })
  const data = useMemo((): RepositoryHostMatch[] => {
    const byRepo = new Map((remotes.data ?? noRemotes).map((entry) => [entry.repoId, entry.remotes]))
    return (repos.data ?? noRepos).map((repo) => {
      // A repository without an entry stays in the result with no remotes and no hosts. This is
      // also how all rows look while the remotes are still being read.
      const own = byRepo.get(repo.id) ?? []
      // One matching remote is enough, so a repository with remotes on two connected hosts is
      // listed with both, in the order of the providers.
      const isHost = (host: ProviderSummary) => own.some((remote) => serves(host, remote))
      return { repo, remotes: own, providerIds: (providers.data ?? noProviders).filter(isHost).map(({ id }) => id) }
    })
  }, [repos.data, remotes.data, providers.data])
  // Loading covers repositories and providers, not the remotes. Providers count only while they
  // are really fetched: a query that is pending but paused, as without a network, does not keep
  // the caller waiting.
  return {
    data,
    isLoading: repos.isLoading || (providers.isPending && providers.isFetching),
    hasCodeHostingProvider,
    readsRemotes,
  }
}
