import { normalizeDomain } from '#common/providers/addresses/hosts.ts'
import type { ProviderItemAddress } from '#common/providers/addresses/item-urls.ts'
import { issueIdentity, parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { canonicalTrackerIssueUrl } from '#common/providers/addresses/tracker-urls.ts'
import { isSelfHostedProvider, isTrackerProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { IssueLookup } from '#common/providers/read-requests.ts'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { issueKeyProject } from './resource-refs.ts'

/** An issue or a pull request, as far as its link names it. */
export interface LinkTarget extends ProviderItemAddress {
  /** The address of the item itself, whichever of its pages the link leads to. */
  canonicalUrl?: string
}

const issueKeyOf = (providerId: ProviderId, url: string): string | undefined =>
  issueIdentity(url, providerId)?.split('/').at(-1)

export function linkTarget(
  { url, provider }: { url: string; provider: ProviderId },
  kind: 'issue' | 'pr',
  identifier?: string | null,
): LinkTarget {
  if (!isTrackerProvider(provider)) return { provider, ...parseItemLink(url, provider), kind }
  const canonicalUrl = canonicalTrackerIssueUrl(provider, url)
  const key = issueKeyOf(provider, url) ?? identifier
  return { kind, provider, ...(key && { identifier: key }), ...(canonicalUrl && { canonicalUrl }) }
}

/** Asks for an issue by its key, which holds on one site. */
export function keyedIssueRead(providerId: ProviderId, identifier: string, address?: string): IssueLookup {
  const project = isTrackerProvider(providerId) ? issueKeyProject(identifier) : undefined
  return { providerId, identifier, ...(address && { host: address }), ...(project && { project }), state: 'all' }
}

/** Asks for the issue that a link leads to; nothing where the link doesn't say enough. */
export function linkedIssueRead(
  { canonicalUrl, identifier, kind, owner, project, provider, repo }: LinkTarget,
  address: string,
): IssueLookup | undefined {
  if (!provider || !identifier) return undefined
  const host = canonicalUrl ?? address
  if (isTrackerProvider(provider)) return keyedIssueRead(provider, identifier, host)
  if (kind !== 'issue' || (provider === 'azure' && !project)) return undefined
  return {
    ...keyedIssueRead(provider, identifier, host),
    ...(owner && { org: owner }),
    ...(repo && { repo }),
    ...(project && { project }),
  }
}

/** An issue that moved has another number or key than its link, and is still the one that is meant. */
export function itemAnswersLink(
  providerId: ProviderId,
  link: string,
  { url, redirectedFrom }: Pick<ProviderIssue, 'url' | 'redirectedFrom'>,
): boolean {
  const isOfOneSite = isSelfHostedProvider(providerId) || providerId === 'jira'
  if (isOfOneSite && normalizeDomain(link) !== normalizeDomain(url)) return false
  if (!isTrackerProvider(providerId)) return true
  const key = issueKeyOf(providerId, link)
  return key === issueKeyOf(providerId, url) || (key !== undefined && key === redirectedFrom?.toUpperCase())
}
