/** Whether a pull request or a link lies in the repository of a remote, also after that was renamed. */
import { repoNameFromRemote } from '#common/repositories/remote-name.ts'
import { isSameText } from '#common/text/compare-text.ts'
import { pathSegments } from '../addresses/base-urls.ts'
import { repositoryPageOfItem } from '../addresses/item-urls.ts'
import { isHostBearingProvider, type ProviderId } from '../provider-ids.ts'
import {
  hostnameOf,
  type LinkRemote,
  parseHttpRemote,
  remoteHostMatchesUrl,
  remoteServesProvider,
} from './link-hosts.ts'
import { normalizeLinkRepo } from './link-repos.ts'

/** The repository of an item, as its provider names it. */
export interface LinkedItem {
  url?: string
  repoName?: string
  repoOwner?: string
}

/** What the host said of a remote's name: that it holds, what it is now, or nothing. */
export type RenameVerdict = 'keep-literal' | 'use-heuristic' | { canonical: string }

export interface RenameEntry {
  verdict: RenameVerdict
  /** Where the repository is now that it belongs to another owner, while its host still serves the remote's address. */
  movedTo?: { owner: string; repo: string }
  /** Where the remote's issues were found to lie. */
  issueScope?: { org: string; project?: string; repo?: string }
}

/** What is known of renamed repositories, by `remoteRenameKey`. */
export type RenameMap = ReadonlyMap<string, RenameEntry>

export const remoteRenameKey = ({ baseUrl, host, owner, repoName }: LinkRemote): string =>
  JSON.stringify([baseUrl ?? host, owner, repoName]).toLowerCase()

function liesOnHostOf(item: LinkedItem, remote: LinkRemote, providerId: ProviderId): boolean {
  return remoteServesProvider(remote, providerId) && remoteHostMatchesUrl(remote, item.url, providerId)
}

/**
 * The owners that a remote can mean. Under a virtual directory `tfs/Team/_git/Web` reads as the project Team, while its
 * pull requests say that they are of `Team/Web`.
 */
function hasOwnerOf(item: LinkedItem, remote: LinkRemote, providerId: ProviderId): boolean {
  const { owner, repoName } = normalizeLinkRepo(remote, providerId)
  if (isSameText(owner, item.repoOwner)) return true
  // Where its installation isn't known, a remote's owner begins with the context path, as the item's address does.
  if (isHostBearingProvider(providerId) && !remote.baseUrl && owner?.endsWith(`/${item.repoOwner}`)) {
    const page = parseHttpRemote(repositoryPageOfItem(item.url ?? ''))
    return isSameText(
      pathSegments(page?.pathname ?? '')
        ?.slice(0, -1)
        .join('/'),
      owner,
    )
  }
  const projectless = `${owner?.split('/').at(-1)}/${repoName}`
  const directory = parseHttpRemote(item.url)
    ?.pathname.toLowerCase()
    .includes(`/${encodeURI(`${owner}/`).toLowerCase()}`)
  return providerId === 'azureDevopsServer' && directory === true && isSameText(projectless, item.repoOwner)
}

export function sameRepositoryApartFromName(item: LinkedItem, remote: LinkRemote, providerId: ProviderId): boolean {
  return liesOnHostOf(item, remote, providerId) && hasOwnerOf(item, remote, providerId)
}

export function linkMatchesRepo(item: LinkedItem, remotes: readonly LinkRemote[], providerId: ProviderId): boolean {
  return remotes.some(
    (remote) =>
      liesOnHostOf(item, remote, providerId) &&
      isSameText(item.repoName, normalizeLinkRepo(remote, providerId).repoName) &&
      (!item.repoOwner || !remote.owner || hasOwnerOf(item, remote, providerId)),
  )
}

/** A repository as its host lists it. */
export interface RepoListing {
  owner?: string
  repoName?: string
  cloneHttps?: string
  cloneSsh?: string
}

/** Whether a remote leads to the listed repository, on the host of one of its clone addresses. */
export function repoListingMatchesRemotes(
  { owner, repoName, cloneHttps, cloneSsh }: RepoListing,
  remotes: readonly LinkRemote[],
  providerId: ProviderId,
): boolean {
  const plain = { isAzureDevOpsHost: () => false, azureRemotePathSegments: (_: string, path: string[]) => path }
  const namesListing = (remote: LinkRemote) => {
    const named = normalizeLinkRepo(remote, providerId)
    return (
      remoteServesProvider(remote, providerId) && isSameText(owner, named.owner) && isSameText(repoName, named.repoName)
    )
  }
  const cloneHosts = [cloneHttps, cloneSsh].flatMap((url = '') => {
    const { host, owner: cloneOwner, name } = repoNameFromRemote(url, plain)
    return namesListing({ url, host, owner: cloneOwner, repoName: name }) ? [hostnameOf(host)] : []
  })
  return remotes.some((remote) => namesListing(remote) && cloneHosts.includes(hostnameOf(remote.host)))
}

/**
 * Whether a link belongs to a repository. Where the host has not said what a remote is called now, any repository of
 * the same owner may be it.
 */
export function linkMatchesRepoIdentity(
  item: LinkedItem,
  remotes: readonly LinkRemote[],
  renames: RenameMap | undefined,
  providerId: ProviderId,
  { confirmedRenamesOnly = false } = {},
): boolean {
  return remotes.some((remote) => {
    const { verdict, movedTo } = renames?.get(remoteRenameKey(remote)) ?? {}
    if (movedTo && isSameText(item.repoOwner, movedTo.owner) && isSameText(item.repoName, movedTo.repo))
      return liesOnHostOf(item, remote, providerId)
    if (verdict === 'keep-literal' || !sameRepositoryApartFromName(item, remote, providerId)) return false
    return typeof verdict === 'object' ? isSameText(item.repoName, verdict.canonical) : !confirmedRenamesOnly
  })
}

export function pullRequestRepositoryIdentities(
  entries: readonly { providerId: ProviderId; pullRequest: LinkedItem }[],
): Set<string> {
  return new Set(
    entries.map(({ providerId, pullRequest: { url, repoOwner, repoName } }) =>
      JSON.stringify([providerId, hostnameOf(parseHttpRemote(url)?.host), repoOwner, repoName]).toLowerCase(),
    ),
  )
}
