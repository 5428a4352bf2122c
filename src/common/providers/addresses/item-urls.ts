/** What the link of an issue or a pull request points at. */
import { isPathPrefixedProvider, isProviderId, type ProviderId } from '../provider-ids.ts'
import { installationKey, pathSegments, rawSegments } from './base-urls.ts'
import { azureOrganizationOfHost, normalizeHost, parseWebUrl } from './hosts.ts'
import { leaveOpenPanel } from './open-panel.ts'

export interface ProviderItemAddress {
  /** `url` when nothing more could be read. */
  kind: 'url' | 'issue' | 'pr'
  provider?: ProviderId
  owner?: string
  repo?: string
  project?: string
  /** The item's number. */
  identifier?: string
  host?: string
}

export interface InstallationItemAddress extends ProviderItemAddress {
  host: string
  /** The origin and the segments before the item's owner. */
  baseUrl: string
  /** Up to the item, without query and fragment. */
  canonicalUrl: string
}

type Item = Omit<ProviderItemAddress, 'provider'> | undefined

/** The page of the repository in which an item lies. Every git host puts it in front of these. */
export const repositoryPageOfItem = (itemUrl: string): string | undefined =>
  /^(.+?)\/(?:-\/)?(?:issues(?:\/incident)?|work_items|pulls?|merge_requests|pull-requests|pullrequest)\/\d+(?:[/?#]|$)/.exec(
    itemUrl,
  )?.[1]

const isNumber = (segment: string | undefined): segment is string => /^\d+$/.test(segment ?? '')
const withoutGit = (name: string) => name.replace(/\.git$/, '')

export function parseProviderItemUrl(link: URL, providerId: string): ProviderItemAddress {
  if (!isProviderId(providerId)) return { kind: 'url' }
  const url = leaveOpenPanel(link)
  const segments = pathSegments(url.pathname)
  return { kind: 'url', provider: providerId, ...(segments && readItem(url, segments, providerId)) }
}

function readItem(url: URL, segments: string[], providerId: ProviderId): Item {
  const onHost = (item: Item) => item && { ...item, host: normalizeHost(url.host) }
  switch (providerId) {
    case 'azure': {
      const organization = azureOrganizationOfHost(url.hostname)
      const below = organization && segments[0]?.toLowerCase() === 'defaultcollection' ? segments.slice(1) : segments
      return readAzurePath(organization ? [organization, ...below] : below)
    }
    case 'azureDevopsServer':
    case 'bitbucketServer':
      return parseInstallationItemUrl(url.href, providerId)
    case 'gitlab':
      return readGitLabPath(segments)
    case 'gitlabSelfHosted':
      return onHost(readGitLabPath(segments))
    case 'github':
    case 'bitbucket':
      return readRepositoryPath(segments)
    case 'githubEnterprise':
      return onHost(readRepositoryPath(segments))
    default:
      return undefined
  }
}

/** GitHub and Bitbucket: what follows the number is a tab or a title. */
function readRepositoryPath([owner, repo, section = '', identifier]: string[]): Item {
  if (!owner || !repo) return undefined
  const kind = section === 'issues' ? 'issue' : /^pull(s|-requests)?$/.test(section) ? 'pr' : undefined
  return kind && isNumber(identifier)
    ? { kind, owner, repo, identifier }
    : { kind: 'url', owner, repo: withoutGit(repo) }
}

function readGitLabPath(segments: string[]): Item {
  const dash = segments.indexOf('-')
  const [section, ...rest] = segments.slice(dash + 1)
  // An incident is an issue with a page of its own.
  const identifier = section === 'issues' && rest[0] === 'incident' ? rest[1] : rest[0]
  const kind =
    section === 'merge_requests' ? 'pr' : section === 'issues' || section === 'work_items' ? 'issue' : undefined
  if (segments[0] === 'groups' || dash < 1 || !kind || !isNumber(identifier)) return undefined
  return { kind, owner: segments.slice(0, dash - 1).join('/'), repo: segments[dash - 1], identifier }
}

function readAzurePath(segments: string[]): Item {
  const at = segments.length - 3
  const [marker, edit, number] = segments.slice(-3)
  if ((at === 1 || at === 2) && marker === '_workitems' && edit === 'edit' && isNumber(number)) {
    return { kind: 'issue', owner: segments[0], ...(at === 2 && { project: segments[1] }), identifier: number }
  }
  const git = segments.indexOf('_git')
  const [repo, section, identifier] = segments.slice(git + 1)
  if (git < 1 || section?.toLowerCase() !== 'pullrequest' || !isNumber(identifier)) return undefined
  const [owner, project] = git === 1 ? [segments[0], repo] : [segments.slice(0, git - 1).join('/'), segments[git - 1]]
  return { kind: 'pr', identifier, owner, repo, project }
}

/** An item of an installation that may lie under a context path. `ownerAt` and `end` count the path's segments. */
type Placed = (NonNullable<Item> & { ownerAt: number; end: number }) | undefined

/** Azure DevOps names a project by a GUID or by its name. An owner may stand before either. */
export const looksLikeProjectId = (text: string): boolean => /(^|\/)[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(text)

/**
 * Reads an item's address on Azure DevOps Server or Bitbucket Data Center. `baseUrl` tells a collection from a project
 * where the path doesn't.
 */
export function parseInstallationItemUrl(
  link: string,
  providerId: string,
  baseUrl?: string,
): InstallationItemAddress | undefined {
  const url = parseWebUrl(link)
  const segments = url && pathSegments(url.pathname)
  if (!url || !segments || !isPathPrefixedProvider(providerId)) return undefined
  const upTo = (count: number) => [url.origin, ...rawSegments(url.pathname).slice(0, count)].join('/')
  const isBase = (count: number) =>
    baseUrl !== undefined && installationKey(providerId, upTo(count)) === installationKey(providerId, baseUrl)
  const placed =
    providerId === 'bitbucketServer' ? readBitbucketServerPath(segments) : readAzureServerPath(segments, isBase)
  if (!placed) return undefined
  const { ownerAt, end, ...item } = placed
  return { ...item, provider: providerId, host: url.host, baseUrl: upTo(ownerAt), canonicalUrl: upTo(end) }
}

function readBitbucketServerPath(segments: string[]): Placed {
  for (const [at, section] of segments.entries()) {
    const [key, repos, repo, pullRequests, identifier] = segments.slice(at + 1)
    if (
      !/^(projects|users)$/.test(section) ||
      repos !== 'repos' ||
      pullRequests !== 'pull-requests' ||
      !isNumber(identifier)
    )
      continue
    return { kind: 'pr', owner: section === 'users' ? `~${key}` : key, repo, identifier, ownerAt: at, end: at + 6 }
  }
  const [scm, owner, repo] = segments.slice(-3)
  if (scm !== 'scm' || !repo) return undefined
  return { kind: 'url', owner, repo: withoutGit(repo), ownerAt: segments.length - 3, end: segments.length }
}

function readAzureServerPath(segments: string[], isBase: (count: number) => boolean): Placed {
  const item = segments.findIndex(
    (word, at) => at >= 2 && word === '_workitems' && segments[at + 1] === 'edit' && isNumber(segments[at + 2]),
  )
  if (item >= 0) {
    const [owner, project] = segments.slice(item - 2)
    return {
      kind: 'issue',
      owner,
      // Shown to people, who know the project by its name.
      repo: looksLikeProjectId(project ?? '') ? undefined : project,
      project,
      identifier: segments[item + 2],
      ownerAt: item - 2,
      end: item + 3,
    }
  }

  const git = segments.findIndex(
    (word, at) =>
      at >= 1 && word === '_git' && (segments.length === at + 2 || segments[at + 2]?.toLowerCase() === 'pullrequest'),
  )
  if (git < 0) return undefined
  const [name = '', , identifier] = segments.slice(git + 1)
  const repo = withoutGit(name)
  // `collection/_git/repository` is short for a project named like its repository. A base URL may end before the
  // collection or in it; without one, only the usual virtual directory tells the short form.
  const isShort = git === 1 || isBase(git) || (git === 2 && segments[0]?.toLowerCase() === 'tfs' && !isBase(0))
  const ownerAt = git - (isShort ? 1 : 2)
  const place = { owner: segments[ownerAt], project: isShort ? repo : segments[git - 1], repo, ownerAt }
  return isNumber(identifier)
    ? { ...place, kind: 'pr', identifier, end: git + 4 }
    : { ...place, kind: 'url', end: git + 2 }
}
