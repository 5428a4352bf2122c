/*
 * Turns a shown link into the request that reads its item from the host. Issues are left to the
 * shared helpers for linked items, while for pull requests the lookup is put together here from
 * the parsed address. Undefined means that there is nothing to ask: the provider is unknown, the
 * link is of another kind, or its address doesn't tell enough.
 */
import { parseInstallationItemUrl } from '#common/providers/addresses/item-urls.ts'
import { parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { parseItemLink } from '#common/providers/addresses/link-keys.ts'
import { isPathPrefixedProvider, isProviderId } from '#common/providers/provider-ids.ts'
import type { IssueLookup, PullRequestLookup } from '#common/providers/read-requests.ts'
import { linkedIssueRead, linkTarget } from '../data/item-links.ts'
import { withoutAnchor } from '../data/pasted-link.ts'
import type { ShownLink } from './link-binding.ts'

export type PreviewLookup = { kind: 'pr'; lookup: PullRequestLookup } | { kind: 'issue'; lookup: IssueLookup }

/** What to ask the host for, where a link leads to an issue or a pull request. */
export function previewLookupOf({ url, kind, providerId, identifier, status }: ShownLink): PreviewLookup | undefined {
  if (!isProviderId(providerId)) return undefined
  if (kind === 'issue') {
    const lookup = linkedIssueRead(linkTarget({ url, provider: providerId }, kind, identifier), url)
    return lookup && { kind, lookup }
  }
  if (kind !== 'pr') return undefined
  const item = parseItemLink(url, providerId)
  // An address can parse as something other than a pull request although the link claims to be
  // one; then its parts are not used.
  const isRecognized = item?.kind === 'pr'
  // Their paths name the installation too, and without it nobody knows whom to ask.
  if (!isRecognized && isPathPrefixedProvider(providerId)) return undefined
  const address = parseWebUrl(url)
  // The installation's own form of the address comes first, then the address without its anchor.
  // Where neither can be had, the lookup below keeps the link's address as it is.
  const canonicalUrl = parseInstallationItemUrl(url, providerId)?.canonicalUrl ?? (address && withoutAnchor(address))
  // Empty parts of the address are left out instead of being sent as empty strings. A status of
  // 'merged' asks for state 'closed', as 'closed' does; with 'open', 'draft' or no status, no
  // state is named.
  return {
    kind,
    lookup: {
      providerId,
      url: (isRecognized && canonicalUrl) || url,
      ...(isRecognized && {
        ...(item.owner && { org: item.owner }),
        ...(item.repo && { repo: item.repo }),
        ...(item.project && { project: item.project }),
        visibility: 'repository',
      }),
      ...((status === 'merged' || status === 'closed') && { state: 'closed' }),
    },
  }
}
