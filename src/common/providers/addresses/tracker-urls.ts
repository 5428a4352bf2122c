import { isJiraProvider } from '../provider-ids.ts'
import { rawSegments } from './base-urls.ts'
import { cloudTrackerOfHost, parseWebUrl } from './hosts.ts'

const issueKeyOf = (text: string | null | undefined) =>
  /^[a-z][a-z\d_]*-\d+$/i.test(text ?? '') ? text?.toUpperCase() : undefined

/** The one address of a tracker's issue, from any page that shows it. Its last segment is the issue's key. */
export function canonicalTrackerIssueUrl(providerId: string, link: string): string | null {
  const url = parseWebUrl(link)
  if (!url) return null
  const segments = rawSegments(url.pathname)
  const path = isJiraProvider(providerId)
    ? jiraIssuePath(providerId, url, segments)
    : otherIssuePath(providerId, segments)
  return path?.every(Boolean) ? [url.origin, ...path].join('/') : null
}

function otherIssuePath(providerId: string, [first, second, third]: string[]) {
  if (providerId === 'linear' && second === 'issue') return [first?.toLowerCase(), second, third?.toUpperCase()]
  return providerId === 'trello' && first === 'c' ? [first, second] : undefined
}

/** The prefix `/jira` of Atlassian's own addresses, without which the issue's page lies there, too. */
const isCloudPrefix = (providerId: string, { hostname }: URL, context: readonly string[]) =>
  providerId === 'jira' && cloudTrackerOfHost(hostname) === 'jira' && context.join('/') === 'jira'

/** A project shows an issue beside its list, a service desk beside its queue, and to customers in their portal. */
const projectPage =
  /^((?:[^/]+\/)*?)(?:servicedesk\/)?(?:projects\/[^/]+\/(?:issues|queues\/.+)|customer\/portal\/\d+)\/([^/]+)$/

function jiraIssuePath(providerId: 'jira' | 'jiraServer', url: URL, segments: string[]) {
  const selected = issueKeyOf(url.searchParams.get('selectedIssue'))
  const [marker, last] = [segments.at(-2), segments.at(-1)]

  const product = segments.length - (segments.at(-6) === 'software' && segments.at(-5) === 'c' ? 6 : 5)
  if (
    /^(core|software)$/.test(segments[product] ?? '') &&
    segments.at(-4) === 'projects' &&
    (marker === 'issues' || marker === 'boards')
  ) {
    const context = segments.slice(0, product)
    const own = isCloudPrefix(providerId, url, context) ? [] : context
    return [...own, 'browse', marker === 'issues' ? issueKeyOf(last) : selected]
  }
  const [, place, key] = projectPage.exec(segments.join('/')) ?? []
  if (place !== undefined && issueKeyOf(key)) {
    const context = place.split('/').filter(Boolean)
    return [...(isCloudPrefix(providerId, url, context) ? [] : context), 'browse', issueKeyOf(key)]
  }
  if (providerId === 'jiraServer') {
    if (marker === 'secure' && last === 'RapidBoard.jspa') return [...segments.slice(0, -2), 'browse', selected]
    return marker === 'browse' ? [...segments.slice(0, -1), last?.toUpperCase()] : undefined
  }
  // The search shows an issue beside its list.
  if (marker === 'issues' && segments.length === 2) return ['browse', issueKeyOf(last)]
  return marker === 'browse' && issueKeyOf(last) ? [...segments.slice(0, -1), issueKeyOf(last)] : ['browse', selected]
}
