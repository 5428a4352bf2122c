/*
 * Sorts the remotes of the local repositories into one group per connection, so that a reader
 * knows which repositories to request through which connection. On a cache miss the providers are
 * fetched first, then the remotes and the visibility matcher side by side, and `groupRemotes`
 * builds the groups from them. The cache holds the promise itself, so callers that arrive during a
 * listing share it.
 */
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { providerIdForHost } from '#common/providers/addresses/hosts.ts'
import { repositoryWebUrlFromRemote } from '#common/providers/addresses/match-remote.ts'
import { isGitHostProvider, isProjectScopedProvider } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { resolveLinkHosts, type LinkRemote } from '#common/providers/remotes/link-hosts.ts'
import { joinOwnerAndProject, normalizeLinkRepo, splitOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type { VisibilityMatcher } from '#common/providers/visibility/visibility-matcher.ts'
import { listTargets, targetKey, targetsServing, type ConnectionTarget } from './read-targets.ts'

export interface TrackedRepository {
  owner: string
  name: string
  project?: string
}

/** A connection and the person's own repositories that it reads. */
export interface ConnectionGroup extends ConnectionTarget {
  repos: (TrackedRepository & { host: string; url: string })[]
}

export const repositoryName = ({ owner, project, name }: TrackedRepository): string =>
  `${joinOwnerAndProject(owner, project)}/${name}`
/**
 * Compares repositories without regard to letter case: `Acme/App` and `acme/app` both give
 * `acme/app`.
 */
export const repositoryKey = (repository: TrackedRepository): string => repositoryName(repository).toLowerCase()
export const toRepositoryInput = ({ owner, name, project }: TrackedRepository) => ({
  namespace: owner,
  name,
  ...(project && { project }),
})

const listingLifetimeMs = 60_000
const remoteListConcurrency = 4

export function groupRemotes(
  providers: readonly ProviderSummary[],
  remotes: readonly LinkRemote[],
  matcher: VisibilityMatcher,
): ConnectionGroup[] {
  // An empty domain falls back to the base URL too, hence `||`. The filled-in connections are used
  // for the targets as well as for resolving hosts, so both see the same domain.
  const connected = providers
    .filter((provider) => provider.connected)
    .map((provider) => ({
      ...provider,
      connections: provider.connections.map((own) => ({ ...own, domain: own.domain || own.baseUrl })),
    }))
  const targets = listTargets(connected, isGitHostProvider)
  const groups = new Map<string, ConnectionGroup>()
  for (const remote of resolveLinkHosts(remotes, connected)) {
    const providerId = providerIdForHost(remote.host, connected)
    if (!providerId) continue
    const { owner, repoName: name, host, url = '' } = normalizeLinkRepo(remote, providerId)
    // A self-hosted provider may have a target for each installation, and the URL picks among
    // them. With an empty URL nothing is filtered out, and the first target of the provider is
    // taken.
    const [target] = targetsServing(
      targets.filter((own) => own.providerId === providerId),
      url,
    )
    if (!owner || !name || !host || !target) continue
    const { baseUrl } = target
    const webUrl = repositoryWebUrlFromRemote(url, providerId, baseUrl ?? `https://${host}`) ?? url
    if (!matcher.empty && matcher.hidesRepo(providerId, owner, name, { baseUrl, url: webUrl })) continue
    const { org, project } = isProjectScopedProvider(providerId)
      ? splitOwnerAndProject(owner)
      : { org: owner, project: undefined }
    const repository = { owner: org, name, ...(project && { project }), host, url: webUrl }
    // The group is created only after all checks have passed, so a connection without a visible
    // repository gets none.
    const { repos } = groups.getOrInsertComputed(targetKey(target), () => ({ ...target, repos: [] }))
    // Two local clones of one repository give one entry, and the remote that came first supplies
    // its host and URL.
    if (!repos.some((known) => repositoryKey(known) === repositoryKey(repository))) repos.push(repository)
  }
  return [...groups.values()]
}

/**
 * Caches which connection reads which repositories. It is dropped when the person chooses another connection, since
 * that resets all reads.
 */
export function createRepoConnectionsCache(sources: {
  getRepoPaths: () => string[]
  listRemotes: (repoPath: string) => Promise<LinkRemote[]>
  visibilityMatcher: () => Promise<VisibilityMatcher>
  getProviders: () => Promise<ProviderSummary[]>
}) {
  // `settledAt` is missing as long as the listing runs.
  let cached: { groups: Promise<ConnectionGroup[]>; settledAt?: number } | undefined

  async function compute(): Promise<ConnectionGroup[]> {
    const providers = await sources.getProviders()
    if (!providers.some(({ id, connected }) => connected && isGitHostProvider(id))) return []
    // A path whose remotes can't be listed is left out, whereas a failing matcher fails the whole
    // listing.
    const [listed, matcher] = await Promise.all([
      mapSettledWithConcurrency(sources.getRepoPaths(), remoteListConcurrency, (path) => sources.listRemotes(path)),
      sources.visibilityMatcher(),
    ])
    return groupRemotes(
      providers,
      listed.flatMap((result) => (result.status === 'fulfilled' ? result.value : [])),
      matcher,
    )
  }

  return {
    list: (): Promise<ConnectionGroup[]> => {
      // A running listing counts as settled at `Infinity`, which makes its age negative, so it is
      // shared however long it takes. One that settled at 10,000 ms is reused until just before
      // 70,000 ms.
      if (cached && Date.now() - (cached.settledAt ?? Infinity) < listingLifetimeMs) return cached.groups
      const listing: NonNullable<typeof cached> = (cached = { groups: compute() })
      // A failed listing is forgotten, so that the next call tries again. The comparison keeps an
      // old failure from removing a newer listing that was started after `invalidate`.
      listing.groups.then(
        () => (listing.settledAt = Date.now()),
        () => cached === listing && (cached = undefined),
      )
      return listing.groups
    },
    // A running listing isn't stopped, and those who wait for it still get its groups.
    invalidate: (): void => (cached = undefined),
  }
}

export type RepoConnectionsCache = ReturnType<typeof createRepoConnectionsCache>
