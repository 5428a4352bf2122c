/** A remote's owner and repository in the words of its provider. */
import { repoNameFromRemote } from '#common/repositories/remote-name.ts'
import { decodeSegment, pathSegments, rawSegments, trimTrailingSlashes } from '../addresses/base-urls.ts'
import { azureOrganizationOfHost, isAzureCloudHost, isAzureSshHost } from '../addresses/hosts.ts'
import { isSelfHostedProvider, type ProviderId } from '../provider-ids.ts'
import { type LinkRemote, parseHttpRemote } from './link-hosts.ts'

/** Joins the organization and the project, which together own a repository on Azure DevOps. */
export const joinOwnerAndProject = (owner: string, project: string | undefined): string =>
  project ? `${owner}/${project}` : owner

/** The project is the last segment; a virtual directory stays with the organization. */
export function splitOwnerAndProject(owner: string): { org: string; project?: string } {
  const slash = owner.lastIndexOf('/')
  return slash < 0 ? { org: owner } : { org: owner.slice(0, slash), project: owner.slice(slash + 1) }
}

/** The host and the decoded path of a remote's address in any form, without a closing `.git`. */
function readRemotePath(url: string | undefined): { host: string; segments: string[] } | undefined {
  const plain = { isAzureDevOpsHost: () => false, azureRemotePathSegments: (_: string, segments: string[]) => segments }
  const { host, owner = '', name } = repoNameFromRemote(url ?? '', plain)
  const segments = pathSegments(`${owner}/${name}`)
  return host && segments ? { host, segments } : undefined
}

export function parseAzureRepoUrl(url: string): { owner: string; repoName: string } | undefined {
  const { host = '', segments = [] } = readRemotePath(url) ?? {}
  if (!isAzureCloudHost(host)) return undefined
  if (isAzureSshHost(host) && segments[0] === 'v3') {
    const [, org, project, repoName, ...rest] = segments
    return repoName && rest.length === 0 ? { owner: `${org}/${project}`, repoName } : undefined
  }
  const organization = azureOrganizationOfHost(host)
  const below = organization && segments[0]?.toLowerCase() === 'defaultcollection' ? segments.slice(1) : segments
  const path = organization ? [organization, ...below] : below
  const repoName = path.at(-1)
  if (!repoName || path.at(-2) !== '_git' || path.length < 3 || path.length > 4) return undefined
  // Azure leaves the project out where the repository has its name.
  return { owner: `${path[0]}/${path.length === 4 ? path[1] : repoName}`, repoName }
}

export interface SelfHostedRepository {
  owner: string
  project?: string
  repo: string
  /** The path before the owner. */
  directory: string[]
}

/**
 * Reads a remote on a self-hosted provider. On an Azure DevOps Server the two segments before `_git` are taken for
 * collection and project. Under a virtual directory that can be wrong, and only the server can tell.
 */
export function parseSelfHostedRemote(remote: LinkRemote, providerId: ProviderId): SelfHostedRepository | undefined {
  const segments = readRemotePath(remote.url)?.segments ?? []
  const repo = segments.pop()
  if (!repo || segments.length === 0) return undefined

  if (providerId === 'azureDevopsServer') {
    if (segments.pop() !== '_git') return undefined
    const [owner, project = repo] = segments.splice(-2)
    return owner ? { owner, project, repo, directory: segments } : undefined
  }
  if (providerId === 'bitbucketServer') {
    const [kind, key, word] = segments.slice(-3)
    const isPage = word === 'repos' && (kind === 'projects' || kind === 'users')
    if (isPage) return { owner: `${kind === 'users' ? '~' : ''}${key}`, repo, directory: segments.slice(0, -3) }
    return { owner: segments.at(-1) ?? '', repo, directory: segments.slice(0, -2) }
  }
  const context = parseHttpRemote(remote.url) && pathSegments(parseHttpRemote(remote.baseUrl)?.pathname ?? '')
  const directory = context?.every((name, index) => name === segments[index]) ? context : []
  const owner = segments.slice(directory.length).join('/')
  return owner ? { owner, repo, directory } : undefined
}

export function normalizeLinkRepo<Link extends LinkRemote>(link: Link, providerId: ProviderId): Link {
  if (providerId === 'azure' && link.url) return { ...link, ...parseAzureRepoUrl(link.url) }
  if (!isSelfHostedProvider(providerId)) return link
  const parsed = parseSelfHostedRemote(link, providerId)
  if (parsed) {
    const host = parseHttpRemote(link.url)?.host ?? link.host
    return { ...link, host, owner: joinOwnerAndProject(parsed.owner, parsed.project), repoName: parsed.repo }
  }
  const segments = link.owner?.split('/').map(decodeSegment)
  if (!segments || segments.includes(undefined)) return link
  if (providerId === 'bitbucketServer' && segments.length === 2 && segments[0] === 'scm') segments.shift()
  if (providerId === 'azureDevopsServer' && segments.at(-1) === '_git') segments.pop()
  return { ...link, owner: segments.join('/') }
}

/**
 * The `host` by which lookups find the connection of a remote whose host was resolved: the installation's address. For an
 * Azure DevOps Server it is the repository's page, since the path is what places the collection.
 */
export function connectionHostForRemote(remote: LinkRemote, providerId: ProviderId): string | undefined {
  const base = parseHttpRemote(remote.baseUrl)
  if (!base || !isSelfHostedProvider(providerId)) return undefined
  if (providerId !== 'azureDevopsServer') return base.origin + trimTrailingSlashes(base.pathname)
  const segments = readRemotePath(remote.url)?.segments.map(encodeURIComponent)
  if (!segments) return undefined
  // An SSH address may start at the collection, below the virtual directory.
  const context = rawSegments(base.pathname)
  const overlap = context.findIndex((name) => name.toLowerCase() === segments[0]?.toLowerCase())
  return [base.origin, ...(overlap < 0 ? context : context.slice(0, overlap)), ...segments].join('/')
}
