/** The keys under which two links count as one item. */
import { LruMap } from '#common/collections/lru-map.ts'
import { isHostBearingProvider, isPathPrefixedProvider, isTrackerProvider, type ProviderId } from '../provider-ids.ts'
import { trimTrailingSlashes } from './base-urls.ts'
import {
  azureOrganizationOfHost,
  cloudProviderOfHost,
  cloudTrackerOfHost,
  normalizeHost,
  parseWebUrl,
} from './hosts.ts'
import { parseInstallationItemUrl, parseProviderItemUrl, type ProviderItemAddress } from './item-urls.ts'
import { canonicalTrackerIssueUrl } from './tracker-urls.ts'

/** The provider of a public host. A self-hosted installation can't be told from its address. */
export function providerIdForUrl(link: string): ProviderId | undefined {
  const host = parseWebUrl(link)?.hostname
  return host === undefined ? undefined : (cloudProviderOfHost(host) ?? cloudTrackerOfHost(host))
}

export function parseItemLink(
  link: string,
  providerId: string | undefined = providerIdForUrl(link),
): ProviderItemAddress | undefined {
  const url = parseWebUrl(link)
  return url && parseProviderItemUrl(url, providerId ?? '')
}

/**
 * Reads the address of an item of the installation at `baseUrl`. One under a context path repeats that in its addresses,
 * where it would pass for the owner.
 */
export function parseItemAt(
  link: string,
  providerId: ProviderId,
  baseUrl: string | undefined,
): (ProviderItemAddress & { baseUrl?: string }) | undefined {
  if (isHostBearingProvider(providerId) && baseUrl && link.startsWith(`${baseUrl}/`)) {
    return { kind: 'url', ...parseItemLink(new URL(baseUrl).origin + link.slice(baseUrl.length), providerId), baseUrl }
  }
  return parseInstallationItemUrl(link, providerId, baseUrl) ?? parseItemLink(link, providerId)
}

/**
 * The providers that people host themselves. Their paths differ enough that at most one of them reads a link, except
 * that Jira Server reads what Jira would.
 */
const selfHostedKinds = [
  'gitlabSelfHosted',
  'azureDevopsServer',
  'bitbucketServer',
  'githubEnterprise',
  'jiraServer',
] as const

/** Where an item lies, and its own number or key there. Git hosts ignore case in owners and repositories. */
function locate(link: string, kind: 'issue' | 'pr', providerId: string): { scope: string; key: string } | undefined {
  const url = parseWebUrl(link)
  if (!url) return undefined
  if (isTrackerProvider(providerId)) {
    const canonical = kind === 'issue' && canonicalTrackerIssueUrl(providerId, link)
    const [, path = '', key] = (canonical && /^(.*)\/[^/]+\/([^/]+)$/.exec(new URL(canonical).pathname)) || []
    return key ? { scope: `${normalizeHost(url.host)}${path}`.toLowerCase(), key } : undefined
  }

  const installed = parseInstallationItemUrl(link, providerId)
  const { kind: found, owner, project, repo, identifier } = installed ?? parseProviderItemUrl(url, providerId)
  if (found !== kind || !identifier) return undefined
  const isLegacyAzure = providerId === 'azure' && azureOrganizationOfHost(url.hostname) !== undefined
  const base =
    (isLegacyAzure ? 'dev.azure.com' : normalizeHost(url.host)) +
    trimTrailingSlashes(new URL(installed?.baseUrl ?? url.origin).pathname)
  // A work item's number holds in its whole organization, whatever project a link names.
  const place =
    project === undefined && providerId !== 'azure'
      ? [owner, repo]
      : kind === 'issue'
        ? [owner]
        : [owner, project, repo]
  return { scope: [base, ...place].filter(Boolean).join('/').toLowerCase(), key: identifier.replace(/^0+(?=\d)/, '') }
}

function locateAnywhere(link: string, kind: 'issue' | 'pr', providerId: string | undefined) {
  const known = providerIdForUrl(link) ?? providerId
  return (known ? [known] : selfHostedKinds).map((id) => locate(link, kind, id)).find(Boolean)
}

/** Lists compare the same thousands of links again and again. */
const identities = new LruMap<string, string | null>(20_000)

function itemIdentity(link: string, kind: 'issue' | 'pr', providerId = ''): string | null {
  const asked = `${kind} ${providerId} ${link}`
  const known = identities.get(asked)
  if (known !== undefined) return known
  const found = locateAnywhere(link, kind, providerId || undefined)
  const identity = found ? `${found.scope}/${found.key}` : null
  identities.set(asked, identity)
  return identity
}

/** Equal for two addresses of one issue, with or without a provider. Its last segment is the issue's own key. */
export const issueIdentity = (link: string, providerId?: string): string | null =>
  itemIdentity(link, 'issue', providerId)

/** What an issue's key holds within: a repository, an organization, or a tracker's site. */
export const issueAddressScope = (providerId: string, link: string): string | null =>
  locateAnywhere(link, 'issue', providerId)?.scope ?? null

/** Equal for two addresses of one item. Of any other address only the spelling is evened out. */
export function linkUrlKey(link: string, kind: string): string {
  const isItem = kind === 'issue' || kind === 'pr'
  const identity = isItem && itemIdentity(link, kind)
  if (identity) return `${kind}:${identity}`
  const url = parseWebUrl(link)
  return url ? `${url.origin}${trimTrailingSlashes(url.pathname)}${url.search}${isItem ? '' : url.hash}` : link.trim()
}

const installedItemKey = (providerId: string, link: string, kind: 'issue' | 'pr') =>
  `${providerId}:${itemIdentity(link, kind, providerId) ?? link}`

export function pullRequestLinkKeys(
  providerId: string,
  link: string | undefined,
  number?: number | string,
  repository?: { owner?: string; repo?: string },
): string[] {
  if (isPathPrefixedProvider(providerId)) return link ? [installedItemKey(providerId, link, 'pr')] : []
  const keys = link ? [linkUrlKey(link, 'pr')] : []
  if (providerId === 'azure' || isHostBearingProvider(providerId)) {
    const identity = link && itemIdentity(link, 'pr', providerId)
    return identity ? [...keys, `${providerId}#${identity}`] : keys
  }
  const parsed = link ? parseItemLink(link, providerId) : undefined
  const [owner, repo, identifier] = [
    repository?.owner || parsed?.owner,
    repository?.repo || parsed?.repo,
    number ?? parsed?.identifier,
  ]
  return owner && repo && identifier !== undefined
    ? [...keys, `${providerId}#${`${owner}/${repo}`.toLowerCase()}#${identifier}`]
    : keys
}

/** `scope` is what a bare number of the issue holds within; null where the keys say all. */
export function issueLinkKeys(providerId: string, link: string | undefined): { keys: string[]; scope: string | null } {
  const unscoped = (...keys: string[]) => ({ keys: link ? keys : [], scope: null })
  const text = link ?? ''
  const identity = issueIdentity(text, providerId)
  if (providerId === 'jiraServer') return unscoped(`${providerId}#${identity ?? text}`)
  if (isPathPrefixedProvider(providerId)) return unscoped(installedItemKey(providerId, text, 'issue'))

  const { kind, owner, repo, identifier, host } = parseItemLink(text, providerId) ?? {}
  const urlKey = linkUrlKey(text, 'issue')
  if (providerId === 'azure') {
    return unscoped(
      kind === 'issue' && owner && identifier ? `azure#dev.azure.com#${owner.toLowerCase()}#${identifier}` : urlKey,
    )
  }
  const scope = owner && repo ? `${owner}/${repo}#`.toLowerCase() : ''
  if (isHostBearingProvider(providerId)) {
    return unscoped(urlKey, ...(host && scope && identifier ? [`${providerId}#${host}#${scope}${identifier}`] : []))
  }
  const trackerKeys =
    identity && (providerId === 'jira' || providerId === 'linear') ? [`${providerId}#${identity}`] : []
  return { keys: link ? [urlKey, ...trackerKeys] : [], scope }
}

export interface IdentifiedPullRequest {
  id: string
  url?: string
  repositoryId?: string
  repoHost?: string
  repoOwner?: string
  repoName?: string
}

/** Stored snapshots hold these keys, so their spelling must stay. */
export function pullRequestIdentityKey(providerId: string, pullRequest: IdentifiedPullRequest): string {
  const text = (name: keyof IdentifiedPullRequest) => pullRequest[name]?.trim() ?? ''
  const [url, host, repositoryId, owner, name] = [
    text('url'),
    text('repoHost'),
    text('repositoryId'),
    text('repoOwner'),
    text('repoName'),
  ]
  if (url && isPathPrefixedProvider(providerId)) return installedItemKey(providerId, url, 'pr')
  const item = `pull-request:${text('id')}`
  if (repositoryId) return `${providerId}:repository:${host && `${host}/`}${repositoryId}:${item}`
  if (owner && name) return `${providerId}:repository:${host}/${owner}/${name}:${item}`
  return `${providerId}:${url || item}`
}
