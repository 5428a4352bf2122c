/*
 * Turns pasted text into a link to an issue or pull request, with what is needed to look it up. An
 * address is classified against the connected providers, reduced to the item it names and, where
 * possible, given the repository it lies in. Text that is not recognized that way gets a second
 * chance as an issue key, which is turned into an address of a connected Jira. What fits neither
 * gives undefined, so the caller can treat it as plain text.
 */
import { connectionBaseUrl } from '#common/providers/addresses/base-urls.ts'
import { classifyLink } from '#common/providers/addresses/classify-link.ts'
import { azureOrganizationOfHost, parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { parseItemAt } from '#common/providers/addresses/link-keys.ts'
import { leaveOpenPanel } from '#common/providers/addresses/open-panel.ts'
import { matchRemoteUrlToConnections } from '#common/providers/addresses/match-remote.ts'
import { isJiraProvider, isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { joinOwnerAndProject } from '#common/providers/remotes/link-repos.ts'
import type { Paste, PastedRepo } from '#ui/work/composer/paste-record.ts'
import { keyedIssueRead, linkedIssueRead, linkTarget } from './item-links.ts'

export type PastedLink = Paste & {
  /** With what the person copied beside the item, such as a comment's mark. */
  anchoredUrl: string
}

/** What was pasted, where it is the address of an issue or pull request, or a tracker's key, and nothing else. */
export function recognizePastedLink(text: string, providers: readonly ProviderSummary[]): PastedLink | undefined {
  const typed = text.trim()
  // Blanks at the ends are trimmed before, so one that is left means several words, and a link
  // within a sentence is not taken for the whole paste.
  if (typed === '' || /\s/.test(typed)) return undefined
  const address = parseWebUrl(typed)
  const pasted = address ? leaveOpenPanel(address).href : typed
  const connected = providers.filter((provider) => provider.connected)
  const { kind, provider, identifier } = classifyLink({ url: pasted }, connected)
  // An address that is no item of a connected provider ends up here too. It gives undefined in the
  // end, since its slashes do not fit the pattern of a key.
  if (kind === 'url' || !identifier || !connected.some(({ id }) => id === provider)) {
    return recognizeIssueKey(pasted, connected)
  }
  // Set for certain: the check above has found a connected provider with this id.
  const providerId = provider!
  const url = parseWebUrl(pasted)!
  const target = linkTarget({ url: url.href, provider: providerId }, kind, identifier)
  const connections = connected.flatMap((each) => (each.id === providerId ? each.connections : []))
  // The first match decides. Without one, the base address is undefined and the item is parsed
  // from the address alone.
  const [connection] = matchRemoteUrlToConnections(connections, url.href, providerId)
  const item = parseItemAt(url.href, providerId, connection && connectionBaseUrl(connection))
  // In a project-scoped provider an issue belongs to a project and not to a repository. A pull
  // request there still gets one.
  const repo = kind === 'issue' && isProjectScopedProvider(providerId) ? undefined : repoOf(url, providerId, item)
  // The fallback drops query and hash and cuts the path after the number: `/o/r/pull/12/files`
  // becomes `/o/r/pull/12`. A path without such a part stays whole.
  const link = { url: target.canonicalUrl ?? withoutAnchor(url), kind, providerId, identifier }
  const shared = { link, anchoredUrl: url.href, ...(repo && { repo }) }
  if (kind === 'issue') {
    const lookup = linkedIssueRead(target, link.url)
    // An issue can come without a lookup, while a pull request is given one in each case.
    return { kind, ...shared, ...(lookup && { lookup }) }
  }
  const { owner, project, repo: name } = target
  const place = { ...(owner && { org: owner }), ...(name && { repo: name }), ...(project && { project }) }
  return { kind, ...shared, lookup: { providerId, url: link.url, visibility: 'repository', ...place } }
}

/** Without the tab, the comment or the title that a page of the item adds to its number. */
export const withoutAnchor = ({ origin, pathname }: URL): string =>
  origin +
  (/^.*?\/(?:issues(?:\/incident)?|pulls?|pull-?requests?|merge_requests|work_items|edit)\/\d+(?=\/|$)/i.exec(
    pathname,
  )?.[0] ?? pathname)

/** Only trackers whose address is known: elsewhere a key leads nowhere. */
function recognizeIssueKey(text: string, connected: readonly ProviderSummary[]): PastedLink | undefined {
  // The whole text must be a key: `abc-12` passes and becomes `ABC-12`, while `abc-12x` and `12-3`
  // do not.
  if (!/^[a-z]\w*-\d+$/i.test(text)) return undefined
  const identifier = text.toUpperCase()
  for (const { connections, id: providerId } of connected) {
    // The first connection with a base address serves, and the first Jira provider that has one
    // ends the search. Whether the issue exists there is not asked here.
    const address = isJiraProvider(providerId) && connections.map(connectionBaseUrl).find(Boolean)
    if (!address) continue
    const url = `${address}/browse/${identifier}`
    const link = { url, kind: 'issue' as const, providerId, identifier }
    return { kind: 'issue', link, lookup: keyedIssueRead(providerId, identifier, url), anchoredUrl: url }
  }
  return undefined
}

/** Finds the repository of a pasted address, which also clones it. */
function repoOf(url: URL, providerId: ProviderId, item: ReturnType<typeof parseItemAt>): PastedRepo | undefined {
  // The origin stands in where the item names no base address. Without an item, owner and
  // repository are missing too, and the next line ends it.
  const { baseUrl = url.origin, owner, project, repo } = item ?? {}
  if (!owner || !repo) return undefined
  // For owner `acme`, project `web` and repository `api`, a project-scoped provider gives
  // `acme/web/_git/api`, or `web/_git/api` where the host already names the organization. Without
  // a project, the repository's name takes its place. Elsewhere the owner is split at its slashes,
  // because each segment is encoded by itself and a slash within one would be escaped.
  const path = isProjectScopedProvider(providerId)
    ? [...(azureOrganizationOfHost(url.host) ? [] : owner.split('/')), project ?? repo, '_git', repo]
    : [...(providerId === 'bitbucketServer' ? ['scm'] : []), ...owner.split('/'), repo]
  return {
    providerId,
    url: [baseUrl, ...path.map(encodeURIComponent)].join('/'),
    repoName: repo,
    repoOwner: joinOwnerAndProject(owner, project),
    repoHost: url.host,
  }
}
