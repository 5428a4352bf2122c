/*
 * Turns a text that names an issue into a lookup request for the given provider. Trackers are
 * handled first and return early; for git hosts the short form is tried before an address.
 */
import { isTrackerProvider, type ProviderId } from '../provider-ids.ts'
import type { IssueLookup } from '../read-requests.ts'
import { parseItemLink } from './link-keys.ts'
import { canonicalTrackerIssueUrl } from './tracker-urls.ts'

/** An issue's address, its key on a tracker, or `owner/repo#12`. */
export function issueLookupOf(providerId: ProviderId, ref: string): IssueLookup | undefined {
  const state = 'all'
  if (isTrackerProvider(providerId)) {
    const host = canonicalTrackerIssueUrl(providerId, ref) ?? undefined
    const identifier = host?.split('/').at(-1) ?? (/^[\w-]+$/.test(ref) ? ref : undefined)
    return identifier ? { providerId, identifier, host, state } : undefined
  }
  const [, org, repo, identifier] = /^([^\s:]+)\/([^\s/]+)#(\d+)$/.exec(ref) ?? []
  if (identifier) return { providerId, identifier, org, repo, project: repo, state }
  const item = parseItemLink(ref, providerId)
  if (item?.kind !== 'issue' || !item.identifier) return undefined
  return {
    providerId,
    identifier: item.identifier,
    org: item.owner,
    repo: item.repo,
    project: item.project,
    host: ref,
    state,
  }
}
