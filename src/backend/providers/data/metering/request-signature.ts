/** Describes what kind of request was sent, without anything that names a person, repository or item. */
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { rawSegments } from '#common/providers/addresses/base-urls.ts'
import { cloudProviderOfHost, cloudTrackerOfHost } from '#common/providers/addresses/hosts.ts'

const knownWords = new Set(
  `_apis actions activities api approvals boards branches cards check-runs collections comment comments commits compare
  connectiondata contents dashboard diffs ex git graphql groups issue issues jira jobs jql labels lists logs me members
  merge merge-async merge_requests meta milestones myself notes orgs pipelines project projects pull-requests pullrequests
  pulls repos repositories rest reviews search stacks statuses threads uploads user users v3 v4 wiql wit workitems
  workitemsbatch workspaces`.split(/\s+/),
)

/** How many path segments after a word are names, even when they look like a known word. */
const namesAfter = new Map([
  ...['orgs', 'users', 'groups', 'projects', 'workspaces', 'branches', 'jira'].map((word) => [word, 1] as const),
  ['repos', 2],
  ['repositories', 2],
])

const apiHosts = new Set([
  'api.github.com',
  'api.bitbucket.org',
  'api.atlassian.com',
  'api.linear.app',
  'api.trello.com',
])

/**
 * Names the host of a request. The name of a Jira site or of a company's server is left out, because it would tell
 * whose it is.
 */
export function hostLabel({ host }: URL): string {
  if (apiHosts.has(host)) return host
  if (!cloudProviderOfHost(host) && !cloudTrackerOfHost(host)) return 'self-hosted'
  return host.replace(/^.*\.(atlassian\.net|visualstudio\.com)$/, '*.$1')
}

function pathShape(url: URL): string {
  const segments = rawSegments(url.pathname.toLowerCase())
  // Azure DevOps has the organization and the project before `_apis`, and single names after it.
  const azureNames = segments.indexOf('_apis')
  let namesLeft = Math.max(azureNames, 0)
  const shape = segments.map((segment, index) => {
    if (namesLeft-- > 0) return '*'
    namesLeft = Math.min(namesAfter.get(segment) ?? 0, azureNames < 0 ? 2 : 1)
    return knownWords.has(segment) || (segments[index - 1] === 'api' && /^\d+$/.test(segment)) ? segment : '*'
  })
  return shape.join('/')
}

export function graphqlOperationOf(shape: string, body: unknown): string {
  const query = shape.endsWith('graphql') && typeof body === 'string' && textOf(recordOf(parseJson(body))?.query)
  if (!query) return ''
  const name = /^\s*(?:query|mutation)\s+(\w+)/.exec(query)?.[1]
  const type = /\.\.\.\s*on\s+(\w+)/.exec(query.slice(0, 2000))?.[1]
  return name || type ? ` ${[name, type].filter(Boolean).join(':')}` : ''
}

export function requestSignature(address: string, method: string, body: unknown): string {
  const url = URL.parse(address)
  if (!url) return `unparseable ${method.toUpperCase()}`
  const shape = pathShape(url)
  const keys = [...new Set(url.searchParams.keys())].sort().join('&')
  return `${hostLabel(url)} ${method.toUpperCase()} /${shape}${keys && `?${keys}`}${graphqlOperationOf(shape, body)}`
}
