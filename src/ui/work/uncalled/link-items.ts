import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { parseProviderItemUrl } from '#common/providers/addresses/item-urls.ts'
import { isGitHubProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ItemPerson, ProviderIssueRow, ProviderPullRequestRow } from '#common/providers/rows.ts'
import type { LinkCheckout, PullRequestCheckout } from '#common/tasks/correlations.ts'
import { pullRequestStatus } from '#common/tasks/link-status.ts'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { prReviewSummary, type PullRequestReviewSummary } from '../menus/links/review-summary.ts'
import { shortReference } from '../rows/resource-label.ts'

/** For lists of a task's pull requests and issues. */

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

const personOf = (author: ItemPerson | undefined | null) =>
  author ? { username: author.username || null, avatarUrl: author.avatarUrl ?? null } : null

/** The links of the task that lead to the same item. */
const linksTo = ({ links }: LinkItemContext, key: string, kind: 'pr' | 'issue') =>
  links.filter(({ linkKind, url }) => linkKind === kind && linkUrlKey(url, kind) === key)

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

/** The known facts of a linked pull request or issue, shown while the rest is read. */
export interface LinkPreview {
  id: string
  kind: 'issue' | 'pr'
  url: string
  /** `#12`, or the address of an item without a number. */
  ref: string
  identifier: string | null
  title: string | null
  status: string | null
  /** Only for issues. */
  statusCategory?: string
  repo: { owner?: string; name?: string } | null
  providerId: string
  headBranch: string | null
  review: null
  updatedAt: null
  labels: null
  author: null
  baseBranch: null
  resolving: false
}

export function linkResourceToPreview(resource: LinkResource & { linkKind: 'issue' | 'pr' }): LinkPreview {
  const { linkKind: kind, url, identifier, title, provider, headBranch, merged, draft, providerState = {} } = resource
  const { owner, repo } = provider && URL.canParse(url) ? parseProviderItemUrl(new URL(url), provider) : {}
  const { category: statusCategory } = providerState
  return {
    id: `${kind}:${url}`,
    kind,
    url,
    ref: identifier ? identifier.replace(/^(?=\d+$)/, '#') : url,
    identifier,
    title,
    status: kind === 'pr' ? pullRequestStatus({ state: resource.status, merged, draft }) : resource.status,
    ...(kind === 'issue' && typeof statusCategory === 'string' && { statusCategory }),
    repo: owner || repo ? { ...(owner && { owner }), ...(repo && { name: repo }) } : null,
    providerId: provider ?? '',
    headBranch,
    review: null,
    updatedAt: null,
    labels: null,
    author: null,
    baseBranch: null,
    resolving: false,
  }
}
