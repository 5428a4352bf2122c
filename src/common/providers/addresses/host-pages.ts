/*
 * Finds which of a repository's remotes lies on a known git host, works out its web address there,
 * and builds the addresses of single pages below it. The lookup gives a provider and a web address
 * together, and the page builders need just these two: the provider picks the form of the path,
 * and the web address is its prefix.
 */
import type { RepoRemote } from '#common/git/network.ts'
import { integrationIdOf, publicDomainOf } from '../integration-ids.ts'
import { isGitHostProvider, isGitLabProvider, type ProviderId } from '../provider-ids.ts'
import { parseAzureRepoUrl } from '../remotes/link-repos.ts'
import { connectionBaseUrl } from './base-urls.ts'
import { providerIdForHost, type ProviderWithDomains } from './hosts.ts'
import { matchRemoteUrlToConnections, repositoryWebUrlFromRemote } from './match-remote.ts'

/** A repository as its git host shows it in a browser. */
export interface HostedRepository {
  providerId: ProviderId
  /**
   * Must not end with a slash, since the page builders append `/...` straight to it.
   */
  webUrl: string
}

/** The repository of the first remote that lies on a git host we know, `origin` before all others. */
export function findHostedRepository(
  remotes: readonly RepoRemote[],
  providers: readonly ProviderWithDomains[],
): HostedRepository | undefined {
  // The sort is stable and works on a copy, so remotes other than `origin` keep their given order.
  // A remote with no provider or web address is passed over for the next.
  const ordered = remotes.toSorted((one, other) => Number(other.name === 'origin') - Number(one.name === 'origin'))
  for (const remote of ordered) {
    const providerId = providerIdForHost(remote.host, providers)
    const webUrl = providerId && isGitHostProvider(providerId) ? webUrlOf(remote, providerId, providers) : undefined
    if (providerId && webUrl) return { providerId, webUrl }
  }
  return undefined
}

function webUrlOf(
  { url, host, owner, repoName }: RepoRemote,
  providerId: ProviderId,
  providers: readonly ProviderWithDomains[],
): string | undefined {
  if (!owner || !repoName) return undefined
  if (providerId === 'azure') {
    // The owner of its remotes is the organization alone.
    const named = parseAzureRepoUrl(url)
    // The owner read from the address can hold more than the organization, so it is split and each
    // part encoded by itself; encoding it whole would turn its slashes into `%2F`.
    const path = named && [...named.owner.split('/'), '_git', named.repoName].map(encodeURIComponent).join('/')
    return path && `https://dev.azure.com/${path}`
  }
  // An SSH address can have a host and a port of its own, and never has an installation's context path.
  const connections = providers.find(({ id }) => id === providerId)?.connections ?? []
  // The first matching connection gives the base. Without one, the provider's public domain is
  // used, and failing that the remote's own host, over HTTPS.
  const [base = `https://${publicDomainOf(integrationIdOf(providerId)!) || host}`] = matchRemoteUrlToConnections(
    connections,
    url,
    providerId,
  ).map(connectionBaseUrl)
  const address = URL.parse(repositoryWebUrlFromRemote(url, providerId, base) ?? `${base}/${owner}/${repoName}`)
  if (!address) return undefined
  const path = address.pathname.replace(/(?:\.git)?\/*$/, '')
  if (providerId !== 'bitbucketServer') return address.origin + path
  // For `/bb/scm/ada/engine` the lazy first group stops at `/bb`, `/scm` is dropped, and the
  // result is `/bb/projects/ada/repos/engine`. A path of fewer than two segments gives no address.
  const project = /^(.*?)(?:\/scm)?\/([^/]+)\/([^/]+)$/.exec(path)
  return project ? `${address.origin}${project[1]}/projects/${project[2]}/repos/${project[3]}` : undefined
}

/**
 * Slashes stay as path separators and the rest is escaped: `fix/a#b` becomes `fix/a%23b`. A bare
 * `#` would start the fragment and cut the path short.
 */
const encodeRef = (ref: string): string => ref.split('/').map(encodeURIComponent).join('/')
const isAzure = (providerId: ProviderId) => providerId === 'azure' || providerId === 'azureDevopsServer'

/**
 * Only full lowercase ids of 40 or 64 digits count. A shortened one such as `abc` is taken for a
 * branch name.
 */
const isCommit = (ref: string) => /^(?:[\da-f]{40}|[\da-f]{64})$/.test(ref)

/**
 * The page that shows what `head` has and `base` lacks: commits, or branches of the repository without their remote's
 * name.
 */
export function comparePageUrl({ providerId, webUrl }: HostedRepository, base: string, head: string): string {
  if (isGitLabProvider(providerId)) return `${webUrl}/-/compare/${encodeRef(base)}...${encodeRef(head)}`
  if (isAzure(providerId)) {
    const [baseVersion, targetVersion] = [base, head].map((ref) => `${isCommit(ref) ? 'GC' : 'GB'}${ref}`) as [
      string,
      string,
    ]
    return `${webUrl}/branchCompare?${new URLSearchParams({ baseVersion, targetVersion })}`
  }
  // The head comes first here, and an encoded carriage return parts it from the base.
  if (providerId === 'bitbucket') return `${webUrl}/branches/compare/${encodeRef(head)}%0D${encodeRef(base)}`
  if (providerId === 'bitbucketServer') {
    const [sourceBranch, targetBranch] = [head, base].map((ref) => (isCommit(ref) ? ref : `refs/heads/${ref}`)) as [
      string,
      string,
    ]
    return `${webUrl}/compare/commits?${new URLSearchParams({ sourceBranch, targetBranch })}`
  }
  return `${webUrl}/compare/${encodeRef(base)}...${encodeRef(head)}`
}

export function commitPageUrl({ providerId, webUrl }: HostedRepository, sha: string): string {
  if (isGitLabProvider(providerId)) return `${webUrl}/-/commit/${sha}`
  return providerId === 'bitbucket' || providerId === 'bitbucketServer'
    ? `${webUrl}/commits/${sha}`
    : `${webUrl}/commit/${sha}`
}

export function pullRequestPageUrl({ providerId, webUrl }: HostedRepository, number: number): string {
  if (isGitLabProvider(providerId)) return `${webUrl}/-/merge_requests/${number}`
  if (isAzure(providerId)) return `${webUrl}/pullrequest/${number}`
  return providerId === 'bitbucket' || providerId === 'bitbucketServer'
    ? `${webUrl}/pull-requests/${number}`
    : `${webUrl}/pull/${number}`
}
