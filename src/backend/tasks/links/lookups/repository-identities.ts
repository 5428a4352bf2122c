import { providerIdForHost } from '#common/providers/addresses/hosts.ts'
import {
  isGitHostProvider,
  isGitHubProvider,
  isGitLabProvider,
  isSelfHostedProvider,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type { RepositoryResolution, ResolvedRepository } from '#common/providers/read-answers.ts'
import { resolveLinkHosts, type LinkRemote, type ListedProvider } from '#common/providers/remotes/link-hosts.ts'
import {
  remoteRenameKey,
  type RenameEntry,
  type RenameMap,
  type RenameVerdict,
} from '#common/providers/remotes/link-matching.ts'
import { connectionHostForRemote, normalizeLinkRepo } from '#common/providers/remotes/link-repos.ts'
import { createLookupHolds } from './lookup-holds.ts'

export interface RepositoryRequest {
  providerId: ProviderId
  remoteUrl: string
  host?: string
}

export type ResolveRepository = (request: RepositoryRequest) => Promise<RepositoryResolution>

/** The present names of repositories. All members use the keys of `remoteRenameKey`. */
export interface CanonicalIdentities {
  canonical: RenameMap
  forks: ReadonlyMap<string, Pick<ResolvedRepository, 'isFork' | 'parent'>>
  /** Repositories that are gone or private to another account. Hosts don't tell the difference. */
  hidden: ReadonlySet<string>
}

const resolutionTtlMs = 15 * 60_000

/** Finds out to which repositories remotes lead, and remembers the hosts' answers. */
export function createRepositoryIdentityResolver(resolveRepository: ResolveRepository) {
  const holds = createLookupHolds<RepositoryResolution>()

  const resolveRepositoryIdentity: ResolveRepository = async (request) => {
    const { providerId, remoteUrl, host } = request
    if (!isGitHostProvider(providerId)) return { status: 'unsupported_provider', identity: null }
    const answer = await holds.lookup(JSON.stringify([providerId, host, remoteUrl]), {}, resolutionTtlMs, async () => {
      const resolution = await resolveRepository(request)
      // A host that did not answer is asked again, or a fork would pass for none until the time is up.
      return resolution.status === 'undetermined' ? undefined : resolution
    })
    return answer ?? { status: 'undetermined', identity: null }
  }

  return { resolveRepositoryIdentity, clear: () => holds.clear() }
}

export function renameVerdict(
  { status, identity }: RepositoryResolution,
  { owner = '' }: Pick<LinkRemote, 'owner'>,
  providerId: ProviderId,
): RenameVerdict {
  switch (status) {
    case 'resolved':
      return identity.renamed && identity.owner.toLowerCase() === owner.toLowerCase()
        ? { canonical: identity.repo }
        : 'keep-literal'
    case 'not_found':
      // GitLab does not follow a project's old path.
      return providerId === 'gitlab' ? 'use-heuristic' : 'keep-literal'
    case 'host_mismatch':
    case 'unauthorized':
    case 'invalid_remote_url':
      return 'keep-literal'
    default:
      return 'use-heuristic'
  }
}

/**
 * Finds the present names of the remotes' repositories, and the repositories of which they are forks. Only connected
 * hosts are asked.
 */
export async function resolveCanonicalIdentities(
  resolveRepositoryIdentity: ResolveRepository,
  remotes: readonly (LinkRemote & { url: string })[],
  providers: readonly ListedProvider[],
): Promise<CanonicalIdentities> {
  const canonical = new Map<string, RenameEntry>()
  const forks = new Map<string, Pick<ResolvedRepository, 'isFork' | 'parent'>>()
  const hidden = new Set<string>()
  const byKey = Map.groupBy(resolveLinkHosts(remotes, providers), remoteRenameKey)
  const resolving = [...byKey].map(async ([key, [first]]) => {
    const remote = first!
    const providerId = providerIdForHost(remote.host, providers)
    if (!providerId || !providers.some(({ id, connected }) => id === providerId && connected)) return
    const host = isSelfHostedProvider(providerId) ? connectionHostForRemote(remote, providerId) : remote.host
    if (!host) return
    const resolution = await resolveRepositoryIdentity({ providerId, remoteUrl: remote.url, host }).catch(
      (): RepositoryResolution => ({ status: 'undetermined', identity: null }),
    )
    if (resolution.status === 'not_found') hidden.add(key)
    const verdict = renameVerdict(resolution, normalizeLinkRepo(remote, providerId), providerId)
    const { owner = '', repo = '', renamed, isFork, parent } = resolution.identity ?? {}
    const canMove = isGitHubProvider(providerId) || isGitLabProvider(providerId)
    const hasMoved = renamed && verdict === 'keep-literal' && canMove
    canonical.set(key, { verdict, ...(hasMoved && { movedTo: { owner, repo } }) })
    if (isFork !== undefined) forks.set(key, { isFork, ...(parent && { parent }) })
  })
  await Promise.all(resolving)
  return { canonical, forks, hidden }
}
