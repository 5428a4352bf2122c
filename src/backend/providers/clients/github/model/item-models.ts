/** Makes issues and pull requests of Orvane's models from GitHub's nodes. */
import type { Issue } from '#common/providers/models/issue.ts'
import {
  sharedProviderReference,
  type ItemAccount,
  type ItemLabel,
  type ItemRepository,
  type Milestone,
  type ProviderReference,
  type ReadProjection,
  type RepositoryAccessLevel,
} from '#common/providers/models/item-parts.ts'
import type {
  MergeableState,
  MergeQueueEntry,
  MergeQueueState,
  PullRequest,
  PullRequestRef,
  PullRequestState,
  StatusCheckRollupState,
} from '#common/providers/models/pull-request.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import { dateOf, toGitHubCheckRuns } from './check-runs.ts'
import {
  nodesOf,
  type ActorNode,
  type GitHubPullRequestState,
  type IssueNode,
  type MergeQueueEntryNode,
  type MilestoneNode,
  type PullRequestEtagNode,
  type PullRequestNode,
  type RepositoryNode,
} from './nodes.ts'

/**
 * This table and the next are inverses of each other, so a state added to one belongs in the other
 * as well.
 */
const modelStates = { OPEN: 'opened', CLOSED: 'closed', MERGED: 'merged' } as const
const gitHubStates = { opened: 'OPEN', closed: 'CLOSED', merged: 'MERGED' } as const

/**
 * The type parameter keeps the result as narrow as the argument: a state that can only be `OPEN`
 * or `CLOSED` gives `opened` or `closed`, never `merged`.
 */
export const mapGitHubState = <State extends GitHubPullRequestState>(state: State) => modelStates[state]
export const toGitHubPullRequestState = (state: PullRequestState): GitHubPullRequestState => gitHubStates[state]

/** A person on an issue, who is identified by their login alone. */
export const toIssueAccount = ({ login, avatarUrl, url }: ActorNode): ItemAccount => ({
  id: login,
  name: login,
  username: login,
  avatarUrl,
  url,
})

/** A person on a pull request, who has the same id as in `getCurrentAccount`. */
export const toPullRequestAccount = ({ databaseId, login, avatarUrl, url }: ActorNode): ItemAccount => ({
  id: String(databaseId ?? login),
  name: login,
  username: login,
  avatarUrl,
  url,
})

/**
 * Picks the two fields by name, so that anything else on the node stays out of the model.
 */
const toLabel = ({ color, name }: ItemLabel): ItemLabel => ({ color, name })

/**
 * A null permission becomes `none`, and `WRITE` becomes `write`. The cast isn't checked at run
 * time, so the lower-case names have to agree with `RepositoryAccessLevel`.
 */
function toRepository({ owner, name, viewerPermission }: IssueNode['repository']): ItemRepository {
  const accessLevel = (viewerPermission?.toLowerCase() ?? 'none') as RepositoryAccessLevel
  return { owner: owner.login, repo: name, accessLevel }
}

/**
 * Null means that the item has no milestone and is passed on as null. A missing due date becomes
 * undefined instead, and any state but `OPEN` counts as closed.
 */
function toMilestone(node: MilestoneNode | null): Milestone | null {
  if (!node) return null
  const { id, title, number, url, dueOn } = node
  return { id, title, number, url, state: node.state === 'OPEN' ? 'open' : 'closed', dueDate: dueOn ?? undefined }
}

export function toGitHubIssueModel(node: IssueNode, provider: ProviderReference, projection: ReadProjection): Issue {
  // `id` and `number` both hold the issue's number as text, and GitHub's own id goes into
  // `nodeId`. Labels that weren't read stay undefined, which differs from an empty list for an
  // issue without labels.
  const issue: Issue = {
    type: 'issue',
    provider: sharedProviderReference(provider),
    id: String(node.number),
    number: String(node.number),
    nodeId: node.id,
    title: node.title,
    url: node.url,
    createdDate: new Date(node.createdAt),
    updatedDate: new Date(node.updatedAt),
    closed: node.closed,
    state: mapGitHubState(node.state),
    author: node.author ? toIssueAccount(node.author) : undefined,
    assignees: nodesOf(node.assignees).map(toIssueAccount),
    repository: { ...toRepository(node.repository), url: node.repository.url },
    closedDate: dateOf(node.closedAt),
    labels: node.labels ? nodesOf(node.labels).map(toLabel) : undefined,
    commentsCount: node.comments.totalCount,
    thumbsUpCount: node.reactions.totalCount,
    body: node.body ?? undefined,
    projection,
    milestone: toMilestone(node.milestone),
  }
  return carryReadProvenance(issue, node)
}

/**
 * Without a repository, the commit and the branch name are still known and are kept. Callers have
 * to look at `exists` before they use the owner, the name or the clone addresses.
 */
function toRef(repository: RepositoryNode | null, sha: string, branch: string): PullRequestRef {
  if (!repository) return { exists: false, sha, branch }
  const { owner, name, url, sshUrl, isFork } = repository
  return {
    exists: true,
    sha,
    branch,
    owner: owner.login,
    repo: name,
    url,
    cloneHttps: `${url}.git`,
    cloneSsh: sshUrl,
    isFork,
  }
}

/**
 * `AWAITING_CHECKS` becomes `awaiting-checks`. With a string as its pattern, `replace` changes the
 * first underscore only, which is enough for names of two words.
 */
export const mapGitHubMergeQueueEntry = ({ state, enqueuedAt, position }: MergeQueueEntryNode): MergeQueueEntry => ({
  state: state.toLowerCase().replace('_', '-') as MergeQueueState,
  enqueuedAt: new Date(enqueuedAt),
  position,
})

/**
 * Any other state that was read, such as `UNKNOWN`, is missing here and gets its value from the
 * fallback in `toChangingFacts`.
 */
const mergeableStates: Record<string, MergeableState> = { MERGEABLE: 'MERGEABLE', CONFLICTING: 'CONFLICTS' }

/**
 * Five states shrink to three: an expected check counts as pending, and an error as failed. A
 * state that isn't listed gives undefined.
 */
const rollupStates: Partial<Record<string, StatusCheckRollupState>> = {
  SUCCESS: 'success',
  PENDING: 'pending',
  EXPECTED: 'pending',
  FAILURE: 'failed',
  ERROR: 'failed',
}

/**
 * The facts of a pull request that can change, from its full read or its cheap one. Those that the read left out are
 * absent.
 */
export function toChangingFacts(node: PullRequestEtagNode) {
  // Takes the last removal in the list. Without events, the empty object leaves both names
  // undefined, and `mergeQueueRemoval` is absent.
  const { removedAt, reason } = nodesOf(node.mergeQueueEvents).at(-1) ?? {}
  // Absent and unknown are kept apart: `mergeable` that wasn't read stays undefined, while a value
  // outside the table becomes `UNKNOWN`. The rollup comes from the first commit node, and a commit
  // without checks gives undefined.
  return {
    state: mapGitHubState(node.state),
    isDraft: node.isDraft,
    updatedDate: new Date(node.updatedAt),
    mergeableState: node.mergeable && (mergeableStates[node.mergeable] ?? 'UNKNOWN'),
    reviewDecision: node.reviewDecision ?? undefined,
    statusCheckRollupState: rollupStates[nodesOf(node.commits)[0]?.commit.statusCheckRollup?.state ?? ''],
    checkRuns: node.checkRuns && toGitHubCheckRuns(node.checkRuns),
    checkRunsTruncated: node.checkRuns?.truncated,
    mergeQueue: node.mergeQueueEntry ? mapGitHubMergeQueueEntry(node.mergeQueueEntry) : undefined,
    mergeQueueRequired: node.isMergeQueueEnabled,
    mergeQueueRemoval: removedAt ? { removedAt: new Date(removedAt), reason: reason ?? undefined } : undefined,
  } satisfies Partial<PullRequest>
}

/** Makes a pull request with everything that was read of it. */
export function toGitHubPullRequestModel(
  node: PullRequestNode,
  provider: ProviderReference,
  projection: ReadProjection,
): PullRequest {
  // Both are needed, since the position comes from the entry and the rest from the stack. If
  // either is missing, the model has no stack.
  const { stack, stackEntry } = node
  // These facts are copied one by one below, so a new one in `toChangingFacts` reaches the model
  // only when it is also listed there.
  const facts = toChangingFacts(node)
  // `assignees` stands for all three lists of people. When it wasn't read, reviews and review
  // requests stay undefined too, even if the node has them.
  const people = node.assignees && toPeople(node)
  // No spreads: they make a model several times slower to build, and a sweep has thousands.
  const pullRequest: PullRequest = {
    type: 'pullrequest',
    provider: sharedProviderReference(provider),
    id: String(node.number),
    number: node.number,
    nodeId: node.id,
    title: node.title,
    url: node.permalink,
    body: node.body ?? undefined,
    author: node.author ? toPullRequestAccount(node.author) : undefined,
    authoredByMe: node.viewerDidAuthor,
    viewerCanUpdate: node.viewerCanUpdate,
    repository: toRepository(node.repository),
    createdDate: new Date(node.createdAt),
    closedDate: dateOf(node.closedAt),
    mergedDate: dateOf(node.mergedAt),
    refs: {
      head: toRef(node.headRepository, node.headRefOid, node.headRefName),
      base: toRef(node.repository, node.baseRefOid, node.baseRefName),
      isCrossRepository: node.isCrossRepository,
    },
    projection,
    milestone: toMilestone(node.milestone),
    state: facts.state,
    isDraft: facts.isDraft,
    updatedDate: facts.updatedDate,
    mergeableState: facts.mergeableState,
    reviewDecision: facts.reviewDecision,
    statusCheckRollupState: facts.statusCheckRollupState,
    checkRuns: facts.checkRuns,
    checkRunsTruncated: facts.checkRunsTruncated,
    mergeQueue: facts.mergeQueue,
    mergeQueueRequired: facts.mergeQueueRequired,
    mergeQueueRemoval: facts.mergeQueueRemoval,
    assignees: people?.assignees,
    latestReviews: people?.latestReviews,
    reviewRequests: people?.reviewRequests,
    labels: node.labels ? nodesOf(node.labels).map(toLabel) : undefined,
    additions: node.additions,
    deletions: node.deletions,
    filesChanged: node.changedFiles,
    commitCount: node.commits?.totalCount,
    commentsCount: node.comments?.totalCount,
    thumbsUpCount: node.reactions?.totalCount,
    stack:
      stack && stackEntry
        ? {
            id: stack.id,
            number: stack.number,
            size: stack.size,
            position: stackEntry.position,
            baseRef: stack.baseRefName,
          }
        : undefined,
  }
  return carryReadProvenance(pullRequest, node)
}

/**
 * Tells an account from other kinds of node by its `login`. Null and a node without that field
 * both fail the test.
 */
export const isActor = (node: Partial<ActorNode> | null): node is ActorNode => node?.login !== undefined

/** Reviews without the author's own. GitHub counts an author's answer to a reviewer as a review. */
export const reviewsByOthers = ({ author, latestReviews }: PullRequestNode) =>
  nodesOf(latestReviews).filter((review) => !author || review.author?.login !== author.login)

/**
 * Gathers the people of a pull request, with ids from `toPullRequestAccount` in all three lists,
 * so that the same person can be matched across them. A requested reviewer that isn't an account,
 * such as a team, is dropped, because the empty array adds nothing to the result.
 */
function toPeople(node: PullRequestNode): Pick<PullRequest, 'assignees' | 'latestReviews' | 'reviewRequests'> {
  return {
    assignees: nodesOf(node.assignees).map(toPullRequestAccount),
    latestReviews: reviewsByOthers(node).flatMap(({ author, state, commit, id, submittedAt }) => {
      // A review can lack its commit or its time, and both then become undefined. One without an
      // author passes `reviewsByOthers` but is dropped in the next line, as there is no reviewer
      // to name.
      const submitted = { commitOid: commit?.oid, reviewId: id, submittedAt: submittedAt ?? undefined }
      return author ? { reviewer: toPullRequestAccount(author), state, ...submitted } : []
    }),
    reviewRequests: nodesOf(node.reviewRequests).flatMap(({ requestedReviewer, asCodeOwner }) =>
      isActor(requestedReviewer)
        ? { reviewer: toPullRequestAccount(requestedReviewer), state: 'REVIEW_REQUESTED', isCodeOwner: asCodeOwner }
        : [],
    ),
  }
}
