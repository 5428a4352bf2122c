/** Finds out from the address of an issue or pull request where its comments and images are. */
import { pathSegments, rawSegments } from '#common/providers/addresses/base-urls.ts'
import { azureOrganizationOfHost, normalizeHost, parseWebUrl } from '#common/providers/addresses/hosts.ts'
import { canonicalTrackerIssueUrl } from '#common/providers/addresses/tracker-urls.ts'
import { isJiraProvider, isProjectScopedProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import { parseGitHostItemPath } from '#backend/providers/integrations/credentials/item-paths.ts'

export interface GitHubTarget {
  kind: 'github'
  url: URL
  owner: string
  repo: string
  number: string
}

export interface JiraTarget {
  kind: 'jira'
  url: URL
  /** The address of the site, with its context path. */
  base: string
  key: string
}

export type CommentTarget = GitHubTarget | JiraTarget | { kind: 'gitlab'; url: URL; path: string; iid: string }

export type ImageSourceTarget =
  | GitHubTarget
  | JiraTarget
  | { kind: 'gitlab'; url: URL; projectPath: string }
  /** An item of Azure DevOps. `base` ends with the organization or collection. */
  | { kind: 'azure'; url: URL; base: string; pullRequest: boolean }

/**
 * Jira addresses are first brought to one canonical form, so this pattern only has to know
 * `/browse/KEY`. An address without that form gives undefined.
 */
function jiraTargetFor(providerId: ProviderId, address: string): JiraTarget | undefined {
  const canonical = canonicalTrackerIssueUrl(providerId, address)
  const [, base, key] = /^(.+)\/browse\/([A-Z][A-Z\d_]*-\d+)$/.exec(canonical ?? '') ?? []
  return canonical && base && key ? { kind: 'jira', url: new URL(canonical), base, key } : undefined
}

function azureTargetFor(providerId: ProviderId, url: URL): ImageSourceTarget | undefined {
  // The second group is set for pull requests only. `/org/proj/_git/repo/pullrequest/7` and
  // `/org/proj/_workitems/edit/5` both give the prefix `/org/proj`, but the latter leaves the
  // group undefined.
  const [, prefix, pullRequestPart] =
    /^(.*?)\/(?:(_git\/[^/]+\/pullrequest\/\d+)|_workitems(?:\/edit\/\d+)?)\/?$/i.exec(url.pathname) ?? []
  const isCloudHost = normalizeHost(url.host) === 'dev.azure.com'
  // On dev.azure.com the path must name the organization, so an empty prefix is refused there. On
  // other hosts it is accepted.
  if (prefix === undefined || (prefix === '' && isCloudHost)) return undefined
  const pullRequest = pullRequestPart !== undefined
  // `/org/proj` on dev.azure.com becomes `/org`, and `/DefaultCollection/proj` elsewhere becomes
  // `/DefaultCollection`. On another host without that segment nothing is left, and the base is
  // the bare origin. Only pull requests of `azure` use this value; the rest keep the whole prefix,
  // with the project.
  const collection = isCloudHost || /^\/DefaultCollection/i.test(prefix) ? `/${rawSegments(prefix)[0]}` : ''
  return {
    kind: 'azure',
    url,
    base: url.origin + (pullRequest && providerId === 'azure' ? collection : prefix),
    pullRequest,
  }
}

/**
 * Jira comes first because it works on the address as text, while the other providers share one
 * parsed URL. Undefined means that the address is no item of this provider.
 */
export function imageSourceTargetFor(providerId: ProviderId, address: string): ImageSourceTarget | undefined {
  if (isJiraProvider(providerId)) return jiraTargetFor(providerId, address)
  const url = parseWebUrl(address)
  if (url && isProjectScopedProvider(providerId)) return azureTargetFor(providerId, url)
  const item = url && parseGitHostItemPath(providerId, url.pathname)
  if (!url || !item || !pathSegments(url.pathname)) return undefined
  return item.kind === 'github'
    ? { kind: 'github', url, owner: item.owner, repo: item.repo, number: item.number }
    : { kind: 'gitlab', url, projectPath: item.projectPath }
}

/** Where the comments of an issue are; undefined for a pull request. */
export function commentTargetFor(providerId: ProviderId, address: string): CommentTarget | undefined {
  const target = imageSourceTargetFor(providerId, address)
  if (!target || target.kind === 'azure') return undefined
  if (target.kind === 'jira') return target
  // The path is parsed again because the image target drops the item's type and `iid`, which are
  // needed here to tell issues from pull requests and merge requests.
  const item = parseGitHostItemPath(providerId, target.url.pathname)
  if (item?.kind === 'gitlab' && item.type !== 'merge_requests')
    return { kind: 'gitlab', url: target.url, path: item.projectPath, iid: item.iid }
  return target.kind === 'github' && item?.type === 'issues' ? target : undefined
}

/** The name of the Jira site or Azure DevOps organization in an address, in lower case. */
export const resourceNameOf = (providerId: ProviderId, url: URL): string | undefined =>
  providerId === 'jira'
    ? url.host
    : providerId === 'azure'
      ? (azureOrganizationOfHost(url.host) ?? rawSegments(url.pathname)[0]?.toLowerCase())
      : undefined
