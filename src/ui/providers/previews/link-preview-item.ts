import { issueIdentity, linkUrlKey, parseItemLink } from '#common/providers/addresses/link-keys.ts'
import type { ProviderState } from '#common/providers/models/issue.ts'
import { isProviderId, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssue, ProviderIssueRow, ProviderPullRequest } from '#common/providers/rows.ts'
import type { CorrelatedIssue, CorrelatedPullRequest } from '#common/tasks/correlations.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { dashboardItemFromIssue, dashboardItemFromPullRequest, type DashboardItem } from '#ui/work/items/items.ts'
import { shortReference } from '#ui/work/rows/resource-label.ts'

/** What a link itself tells of the item that it leads to. */
export type ItemLink = Pick<
  LinkResource,
  | 'draft'
  | 'githubIssueNodeId'
  | 'headBranch'
  | 'identifier'
  | 'linkKind'
  | 'merged'
  | 'provider'
  | 'providerState'
  | 'status'
  | 'title'
  | 'url'
>

/** What the hosts have said of the items of a task. */
export interface TaskItems {
  task: TaskSummary
  issues: readonly Pick<CorrelatedIssue, 'entry' | 'linkUrls'>[]
  pullRequests: readonly Pick<CorrelatedPullRequest, 'entry' | 'linkUrls'>[]
}

/** The item that a link leads to: as its host tells it, or as far as the link does. Null where neither is known. */
export function linkPreviewItem({ task, issues, pullRequests }: TaskItems, link: ItemLink): DashboardItem | null {
  const providerId = isProviderId(link.provider) ? link.provider : null
  if (link.linkKind === 'issue') {
    const entry =
      findIssue(issues, link, providerId) ?? (providerId && { providerId, issue: fallbackIssueFromLink(link) })
    return entry && dashboardItemFromIssue(entry, [task])
  }
  const key = linkUrlKey(link.url, 'pr')
  // After its repository was renamed, a host tells of it under another address than the link's.
  const found =
    pullRequests.find(({ entry }) => linkUrlKey(entry.pullRequest.url, 'pr') === key) ??
    pullRequests.find(({ linkUrls }) => linkUrls.includes(link.url))
  const entry = found?.entry ?? (providerId && { providerId, pullRequest: fallbackPullRequestFromLink(link) })
  return entry && dashboardItemFromPullRequest(entry, [task])
}

/** On GitHub, a node id tells apart two issues that were at one address at different times. */
function findIssue(
  issues: TaskItems['issues'],
  { githubIssueNodeId, url }: ItemLink,
  providerId: ProviderId | null,
): ProviderIssueRow | undefined {
  const identity = issueIdentity(url, providerId ?? undefined)
  const nodeId = identity === null ? undefined : githubIssueNodeId
  return issues.find(
    ({ entry: { issue }, linkUrls }) =>
      (linkUrls.includes(url) || linkUrlKey(issue.url, 'issue') === linkUrlKey(url, 'issue')) &&
      (nodeId === undefined || issue.githubIssueNodeId === nodeId),
  )?.entry
}

const unread = { capturedAt: 0 }

/** Whether a host has told of the item; else only its link does. */
export const isToldByHost = ({ id, url }: { id: string; url: string }): boolean => id !== url

const repoOf = ({ provider, url }: ItemLink) => parseItemLink(url, provider ?? undefined)?.repo

const titleOf = ({ identifier, title, url }: ItemLink) => title ?? (identifier ? shortReference(identifier) : url)

export function fallbackIssueFromLink(link: ItemLink): ProviderIssue {
  const { identifier, providerState, status, url } = link
  const repoName = repoOf(link)
  return {
    ...unread,
    id: url,
    url,
    identifier: identifier ?? '',
    title: titleOf(link),
    description: '',
    issueType: '',
    assignees: [],
    ...(repoName && { repoName }),
    ...(status !== null && { state: status }),
    ...(typeof providerState?.name === 'string' && { providerState: providerState as unknown as ProviderState }),
  }
}

export function fallbackPullRequestFromLink(link: ItemLink): ProviderPullRequest {
  const { draft, headBranch, identifier, merged, status: state, url } = link
  const status = pullRequestStatus({ state, merged, draft })
  return {
    ...unread,
    id: url,
    url,
    number: Number(identifier) || 0,
    title: titleOf(link),
    description: '',
    timestampCreatedAt: '',
    state: status === 'draft' ? 'open' : status,
    merged: status === 'merged',
    draft: status === 'draft',
    repoName: repoOf(link) ?? '',
    ...(headBranch !== null && { headBranch }),
  }
}
