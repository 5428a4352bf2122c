import { issueIdentity, pullRequestIdentityKey } from '#common/providers/addresses/link-keys.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ItemPerson, ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { IssueRelationship } from '#common/providers/search-criteria.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { shortReference } from '../rows/resource-label.ts'

/** What the person has to do with a pull request. */
export type PullRequestRole = 'author' | 'reviewer' | 'unknown'

interface ItemBase {
  /** Rows with the same id are the same item. */
  id: string
  /** The short name, such as `#12`. */
  ref: string
  title: string
  repo: string | null
  provider: ProviderId
  statusToken: string
  /** The category of an issue's state, because trackers name their states freely. */
  statusCategory: string | null
  assignee: string | null
  avatar: (ItemPerson & { role: 'author' | 'assignee' }) | null
  labels: readonly string[]
  /** ISO 8601 times; empty when unknown. */
  createdAt: string
  updatedAt: string
  linkedTasks: readonly TaskSummary[]
}

/** A pull request or an issue, as lists and previews show it. */
export type DashboardItem =
  | (ItemBase & { kind: 'pr'; pr: ProviderPullRequestRow; role: PullRequestRole })
  | (ItemBase & {
      kind: 'issue'
      issue: ProviderIssueRow
      relationship?: IssueRelationship
      /** The ids of linked copies that a tracker keeps in sync with this issue, such as the one on a git host. */
      syncedCopies?: readonly string[]
    })

/** The provider's own record of an item. */
export const itemRecord = (item: DashboardItem): ProviderPullRequestRow['pullRequest'] | ProviderIssueRow['issue'] =>
  item.kind === 'pr' ? item.pr.pullRequest : item.issue.issue

export type ItemOfKind<Kind extends DashboardItem['kind']> = Extract<DashboardItem, { kind: Kind }>

export function dashboardItemFromPullRequest(
  entry: ProviderPullRequestRow,
  linkedTasks: readonly TaskSummary[],
): ItemOfKind<'pr'> {
  const { providerId, pullRequest } = entry
  const { assignees = [], author, number, repoName, timestampCreatedAt, title, updatedAt } = pullRequest
  return {
    kind: 'pr',
    id: pullRequestIdentityKey(providerId, pullRequest),
    ref: `#${number}`,
    title,
    repo: repoName || null,
    provider: providerId,
    statusToken: pullRequestStatus(pullRequest),
    statusCategory: null,
    assignee: assignees[0]?.username ?? null,
    avatar: author ? { ...author, role: 'author' } : null,
    labels: [],
    createdAt: timestampCreatedAt,
    updatedAt: updatedAt ?? timestampCreatedAt,
    linkedTasks,
    role: roleOf(entry),
    pr: entry,
  }
}

function roleOf({ pullRequest }: ProviderPullRequestRow): PullRequestRole {
  if (pullRequest.authoredByMe) return 'author'
  return pullRequest.reviewRequestedFromMe ? 'reviewer' : 'unknown'
}

export function dashboardItemFromIssue(
  entry: ProviderIssueRow,
  linkedTasks: readonly TaskSummary[],
): ItemOfKind<'issue'> {
  const { issue, providerId } = entry
  const { assignees, createdAt, id, identifier, labels = [], providerState, relationship, repoName, title, url } = issue
  const [assignee] = assignees
  // An open pull request is `open`, and whoever filters or groups by the state means both.
  const state = providerState?.name ?? issue.state ?? 'open'
  return {
    kind: 'issue',
    id: issueIdentity(url, providerId) ?? `${providerId}:${id}`,
    ref: identifier && shortReference(identifier),
    title,
    repo: repoName || null,
    provider: providerId,
    statusToken: state === 'opened' ? 'open' : state,
    statusCategory: providerState?.category ?? null,
    assignee: assignee?.username ?? null,
    avatar: assignee ? { ...assignee, role: 'assignee' } : null,
    labels: labels.map(({ name }) => name),
    createdAt: createdAt ?? '',
    updatedAt: issue.updatedAt ?? '',
    linkedTasks,
    ...(relationship && { relationship }),
    issue: entry,
  }
}
