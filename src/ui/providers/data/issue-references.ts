import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { IssueLookup } from '#common/providers/read-requests.ts'
import { keyedIssueRead } from './item-links.ts'
import { recognizePastedLink } from './pasted-link.ts'

/** An issue that somebody named in a search field, by its link or by its key. */
export interface IssueReference {
  providerId: ProviderId
  kind: 'link' | 'key'
  lookup: IssueLookup
  /** The address of a reference that is a link. */
  url?: string
}

/** The trackers that number their issues within a project or team. */
const keyedProviders: readonly ProviderId[] = ['jira', 'jiraServer', 'linear']

/** A key can be one of several trackers, which are then all asked. */
export function readIssueReferences(text: string, providers: readonly ProviderSummary[]): IssueReference[] {
  const typed = text.trim()
  if (/^[a-z]\w*-\d+$/i.test(typed)) {
    return providers
      .filter(({ connected, id }) => connected && keyedProviders.includes(id))
      .map(({ id }) => ({ providerId: id, kind: 'key', lookup: keyedIssueRead(id, typed.toUpperCase()) }))
  }
  const pasted = recognizePastedLink(typed, providers)
  if (pasted?.kind !== 'issue' || !pasted.lookup) return []
  const { link, lookup } = pasted
  return [{ providerId: lookup.providerId, kind: 'link', lookup, url: link.url }]
}
