/*
 * Hooks that read what a person can pick from at their providers: organizations, projects and
 * repositories. Each read goes through `readCurrent`, which asks again while an answer comes back
 * stale, and carries the query's abort signal, so a cancelled query can end its request.
 * `useEnabledWithAccess` has a say in whether each query runs. All but the Linear projects then
 * pass through `useVisibleResult` with a filter, so callers get that result and not the raw one of
 * the query.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { RepoList } from '#common/providers/read-answers.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { observeProviderWarnings } from '#ui/foundation/providers/warnings.ts'
import { useEnabledWithAccess } from '#ui/work/hosts/provider-access.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { staleTimes } from '#ui/work/hosts/stale-times.ts'
import { useVisibleResult } from '../visibility/hidden-scope.ts'
import { hiddenFilters, includeHidden } from '../visibility/list-filters.ts'
import { useIsCurrentResult } from '../warnings/current-result.ts'
import { providerProjectsQuery, type ProjectsTarget } from './projects-query.ts'
import { readCurrent } from './read-current.ts'

interface CatalogueOptions {
  /**
   * Switches off only the reading: a disabled query still hands out what the cache holds under its
   * key.
   */
  enabled?: boolean
  /** List also what the person hides, for pages on which that is chosen. */
  includeHidden?: boolean
}

/** The organizations of all providers. */
export function useOrgs({ enabled = true, includeHidden: showsHidden = false }: CatalogueOptions = {}) {
  const { provider } = useBackendClient()
  const queryClient = useQueryClient()
  const queryKey = queryKeys.orgs()
  const result = useQuery({
    queryKey,
    queryFn: ({ signal }) => readCurrent(() => withAbortSignal(provider, { signal }).listOrgs()),
    enabled: useEnabledWithAccess(enabled),
    staleTime: staleTimes.orgs,
  })
  const isCurrent = useIsCurrentResult(queryClient, queryKey, result)
  const { data } = result
  useEffect(() => {
    // Only an answer that `isCurrent` confirms may report its warnings. `useProviderOrgs` reports
    // none, as it has read a single provider and this source stands for the list of all.
    if (data && isCurrent()) observeProviderWarnings(queryClient, { source: 'orgs', warnings: data.warnings })
  }, [queryClient, data, isCurrent])
  // `includeHidden` is the imported filter here. The option of the same name is renamed to
  // `showsHidden` when it is taken apart, as it would otherwise shadow the filter.
  return useVisibleResult(result, showsHidden ? includeHidden : hiddenFilters.orgs)
}

/** The organizations of one provider. */
export function useProviderOrgs(
  providerId: ProviderId,
  { enabled = true, includeHidden: showsHidden = false }: CatalogueOptions = {},
) {
  const { provider } = useBackendClient()
  const result = useQuery({
    queryKey: queryKeys.providerOrgs(providerId),
    queryFn: ({ signal }) => readCurrent(() => withAbortSignal(provider, { signal }).listOrgs({ providerId })),
    enabled: useEnabledWithAccess(enabled),
    staleTime: staleTimes.orgs,
  })
  return useVisibleResult(result, showsHidden ? includeHidden : hiddenFilters.orgs)
}

/** The projects of a provider's organization, or of all its organizations. */
export function useProviderProjects(target: ProjectsTarget, enabled = true) {
  const client = useBackendClient()
  const { data: providers } = useProvidersQuery()
  // Undefined until the providers are loaded, and also for a provider that is not among them. The
  // query below then stays disabled, because `connected === true` fails.
  const summary = providers?.find(({ id }) => id === target.providerId)
  // In `enabled` the hook stands before the `&&`, so it runs on each render. Behind the check of
  // the summary it would be skipped at times, which breaks React's order of hooks.
  const result = useQuery({
    ...providerProjectsQuery(client, useQueryClient(), target, summary),
    enabled: useEnabledWithAccess(enabled) && summary?.connected === true,
  })
  return useVisibleResult(result, hiddenFilters.projects)
}

/** The projects of the connected Linear workspace. */
export function useLinearProjects(enabled = true) {
  const { provider } = useBackendClient()
  const { data: providers } = useProvidersQuery()
  const linear = providers?.find(({ id, connected }) => id === 'linear' && connected)
  // The token named for reading wins over that of the first connection. The id goes into the key
  // as well as the request, so projects read with one connection are not shown for another.
  const connectionId = linear?.readTokenId ?? linear?.connections[0]?.tokenId ?? ''
  return useQuery({
    queryKey: queryKeys.linearProjects(connectionId),
    queryFn: ({ signal }) => readCurrent(() => withAbortSignal(provider, { signal }).listLinearProjects(connectionId)),
    enabled: useEnabledWithAccess(enabled) && connectionId !== '',
    staleTime: staleTimes.projects,
  })
}

/**
 * One object for the whole module, so that its identity stays the same from render to render.
 */
const noRepositories: RepoList = { repos: [], warnings: [] }

/** The repositories of a provider; none without one. */
export function useProviderRepos(
  providerId: ProviderId | undefined,
  { enabled = true, includeHidden: showsHidden = false }: CatalogueOptions = {},
) {
  const { provider } = useBackendClient()
  const hasAccess = useEnabledWithAccess(enabled)
  // Without a provider the initial data makes the query a success at once, with no repositories.
  // Disabled and without data, it would stay pending, and callers would wait for a read that never
  // starts.
  const result = useQuery({
    queryKey: queryKeys.providerRepos(providerId ?? ''),
    // A disabled query can still be run by an explicit refetch, so the case without a provider
    // needs an answer here too.
    queryFn: ({ signal }) =>
      providerId
        ? readCurrent(() => withAbortSignal(provider, { signal }).listProviderRepos({ providerId }))
        : noRepositories,
    enabled: hasAccess && providerId !== undefined,
    ...(providerId === undefined && { initialData: noRepositories }),
    staleTime: staleTimes.repos,
  })
  return useVisibleResult(result, showsHidden ? includeHidden : hiddenFilters.repos)
}
