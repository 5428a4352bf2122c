import type { RepoRemote } from '#common/git/network.ts'
import { remoteHostMatchesUrl } from '#common/providers/remotes/link-hosts.ts'
import { isRepositoryName, type ItemRepository } from './event-item.ts'

export interface RepoMatch {
  repoId: string | null
  /** How well they match. 1: by owner and name; 2: by the name alone; 3: several repositories match; 0: none does. */
  tier: 0 | 1 | 2 | 3
  ambiguous?: true
}

const same = (a: string | undefined, b: string | undefined) => a?.toLowerCase() === b?.toLowerCase()

/**
 * Whether a remote has the item's repository name and host. The host is compared separately, because for a public
 * service `remoteHostMatchesUrl` only looks at that of the item.
 */
const hasName = (remote: RepoRemote, { repoName, repoHost, url, providerId }: ItemRepository) =>
  same(remote.repoName, repoName) &&
  remoteHostMatchesUrl(remote, url, providerId) &&
  (!repoHost || same(remote.host?.replace(/^(?:www|ssh)\.|:\d+$/g, ''), repoHost))

export const isRemoteOf = (item: ItemRepository, remote: RepoRemote): boolean =>
  item.repoName !== undefined && hasName(remote, item) && same(remote.owner, item.repoOwner)

export function matchTriggerRepo(
  item: ItemRepository,
  repos: readonly { repoId: string; remotes: readonly RepoRemote[] }[],
): RepoMatch {
  const having = (test: (remote: RepoRemote) => boolean) => repos.filter(({ remotes }) => remotes.some(test))
  const candidates = isRepositoryName(item.repoName ?? '') ? having((remote) => hasName(remote, item)) : []
  if (!candidates[0]) return { repoId: null, tier: 0 }
  const tier = candidates.length === 1 ? 2 : 3
  if (!item.repoOwner) return { repoId: candidates[0].repoId, tier }

  const owned = having((remote) => isRemoteOf(item, remote))
  if (owned.length === 0) return { repoId: null, tier }
  const [only, other] = owned.length > 1 ? having((each) => each.name === 'origin' && isRemoteOf(item, each)) : owned
  return only && !other ? { repoId: only.repoId, tier: 1 } : { repoId: null, tier: 3, ambiguous: true }
}
