import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { isGitHubProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type {
  ItemPerson,
  ProviderIssueRow,
  ProviderPullRequest,
  ProviderPullRequestRow,
} from '#common/providers/rows.ts'
import type { LinkCheckout, PullRequestCheckout } from '#common/tasks/correlations.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { shortReference } from '#ui/work/rows/resource-label.ts'

export interface PullRequestReviewSummary {
  decision: ProviderPullRequest['reviewDecision'] | null
  checks: ProviderPullRequest['checks'] | null
  mergeability: ProviderPullRequest['mergeability'] | null
  /** How many reviewers have answered, and how many there are; null without reviewers. */
  submitted: number | null
  requested: number | null
  updatedAt: string | null
  /** The pull request is the person's own. */
  updatedByMe: boolean
  author: ItemPerson | null
  headBranch: string | null
  baseBranch: string | null
}

/** A pull request or issue of a task, in the same form for all hosts. */
export interface LinkItem {
  id: string
  kind: 'pr' | 'issue'
  url: string
  /** The short name, such as `#12`. */
  ref: string
  identifier: string
  /** The addresses under which the task links the item. */
  linkUrls: string[]
  /** The task's own link to the item, if it has one. */
  link: LinkResource | null
  title: string
  status: string
  statusCategory: string | null
  repo: string | null
  providerId: ProviderId
  review: PullRequestReviewSummary | null
  updatedAt: string | null
  labels: string[] | null
  author: { username: string | null; avatarUrl: string | null } | null
  headBranch: string | null
  baseBranch: string | null
  /** The worktree that has the pull request's branch checked out. */
  checkout: PullRequestCheckout | null
  resolving: false
  pr: ProviderPullRequestRow | null
  issue: ProviderIssueRow | null
  /** The name of an earlier branch of the task by which the item was found. */
  earlierBranch?: string
  githubIssueNodeId?: string
  foundByBranch?: true
}

export interface LinkItemContext {
  task: Pick<TaskSummary, 'issueLinks'>
  /** The links among the task's resources. */
  links: readonly LinkResource[]
  checkouts: readonly LinkCheckout[]
  /** The pull requests that were found by a branch, as `linkUrlKey`s. */
  foundByBranch: ReadonlySet<string>
}

export function prReviewSummary(pullRequest: ProviderPullRequest): PullRequestReviewSummary {
  const { author, authoredByMe, baseBranch, checks, headBranch, mergeability, reviewDecision, updatedAt } = pullRequest
  const { reviewers = [] } = pullRequest
  const hasReviewers = reviewers.length > 0
  return {
    decision: reviewDecision ?? null,
    checks: checks ?? null,
    mergeability: mergeability ?? null,
    submitted: hasReviewers ? reviewers.filter(({ state }) => !isOpenRequest(state)).length : null,
    requested: hasReviewers ? reviewers.length : null,
    updatedAt: updatedAt ?? null,
    updatedByMe: authoredByMe === true,
    author: author ?? null,
    headBranch: headBranch ?? null,
    baseBranch: baseBranch ?? null,
  }
}

/** Whether the reviewer was asked and hasn't answered. */
const isOpenRequest = (state: string | undefined) => !state || state === 'requested' || state === 'pending'

const personOf = (author: ItemPerson | undefined | null) =>
  author ? { username: author.username || null, avatarUrl: author.avatarUrl ?? null } : null

/** The links of the task that lead to the same item. */
const linksTo = ({ links }: LinkItemContext, key: string, kind: 'pr' | 'issue') =>
  links.filter(({ linkKind, url }) => linkKind === kind && linkUrlKey(url, kind) === key)

/** @uncalled */
export function pullRequestLinkItem(
  entry: ProviderPullRequestRow,
  context: LinkItemContext,
  earlierBranch?: string,
): LinkItem {
  const { providerId, pullRequest } = entry
  const { draft, id, merged, number, repoName, state, title, url } = pullRequest
  const review = prReviewSummary(pullRequest)
  const key = linkUrlKey(url, 'pr')
  const links = linksTo(context, key, 'pr')
  const isFound = earlierBranch !== undefined || context.foundByBranch.has(key)
  return {
    id: `pr:${url || id}`,
    kind: 'pr',
    url,
    ref: `#${number}`,
    identifier: String(number),
    linkUrls: links.map((link) => link.url),
    link: links[0] ?? null,
    title,
    status: pullRequestStatus({ state, draft, merged }),
    statusCategory: null,
    repo: repoName || null,
    providerId,
    review,
    updatedAt: review.updatedAt,
    labels: null,
    author: personOf(review.author),
    headBranch: review.headBranch,
    baseBranch: review.baseBranch,
    checkout: context.checkouts.find((known) => linkUrlKey(known.url, 'pr') === key)?.checkout ?? null,
    resolving: false,
    pr: entry,
    issue: null,
    ...(earlierBranch !== undefined && { earlierBranch }),
    ...(isFound && { foundByBranch: true }),
  }
}

/** @uncalled */
export function issueLinkItem(entry: ProviderIssueRow, context: LinkItemContext): LinkItem {
  const { issue, providerId } = entry
  const { author, githubIssueNodeId, id, identifier, labels = [], project, providerState, repoName, title, url } = issue
  const key = issueKeyOf(entry, context)
  const links = linksTo(context, key, 'issue')
  return {
    id: `issue:${key}`,
    kind: 'issue',
    url,
    ref: identifier ? shortReference(identifier) : url,
    identifier,
    linkUrls: links.map((link) => link.url),
    link: links[0] ?? null,
    title,
    status: providerState?.name ?? issue.state ?? 'opened',
    statusCategory: providerState?.category ?? null,
    repo: project?.name || repoName || null,
    providerId,
    review: null,
    updatedAt: issue.updatedAt ?? null,
    labels: labels.length > 0 ? labels.map(({ name }) => name) : null,
    author: personOf(author),
    headBranch: null,
    baseBranch: null,
    checkout: null,
    resolving: false,
    pr: null,
    issue: entry,
    ...(githubIssueNodeId && isGitHubProvider(providerId) && { githubIssueNodeId }),
    ...(context.foundByBranch.has(url ? linkUrlKey(url, 'issue') : id) && { foundByBranch: true }),
  }
}

/** One key for an issue that has moved or that is linked under two addresses, so that it stays one item. */
function issueKeyOf({ issue }: ProviderIssueRow, { task }: LinkItemContext): string {
  const { githubIssueNodeId, id, url } = issue
  const linked = task.issueLinks.find(
    (link) =>
      (githubIssueNodeId !== undefined && link.githubIssueNodeId === githubIssueNodeId) || link.movedTo?.url === url,
  )
  return linked || url ? linkUrlKey(linked?.url ?? url, 'issue') : id
}
