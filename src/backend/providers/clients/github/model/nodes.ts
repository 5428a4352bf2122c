/**
 * Types of GitHub's GraphQL nodes, with the fields that `selections.ts` requests. Fields that some reads leave out are
 * optional.
 */

export interface PageInfo {
  hasNextPage: boolean
  endCursor: string | null
}

/** A list in an answer. A node is null when the token may not read it. */
export interface Connection<Node> {
  nodes: (Node | null)[] | null
}

export interface PagedConnection<Node> extends Connection<Node> {
  pageInfo: PageInfo
}

export const nodesOf = <Node>(connection: Connection<Node> | null | undefined): Node[] =>
  connection?.nodes?.filter((node) => node !== null) ?? []

export interface ActorNode {
  login: string
  avatarUrl: string
  url: string
  /** The node's id. This and the fields below exist for users only. */
  id?: string
  databaseId?: number | null
  name?: string | null
  email?: string | null
}

export interface LabelNode {
  id: string
  name: string
  color: string
  description: string | null
}

export interface MilestoneNode {
  id: string
  number: number
  title: string
  state: 'OPEN' | 'CLOSED'
  dueOn: string | null
  url: string
  description?: string | null
}

export type RepositoryPermission = 'ADMIN' | 'MAINTAIN' | 'WRITE' | 'TRIAGE' | 'READ'

export interface RepositoryNode {
  id: string
  databaseId: number | null
  name: string
  owner: { login: string }
  url: string
  sshUrl: string
  isFork: boolean
  viewerPermission: RepositoryPermission | null
}

export type GitHubPullRequestState = 'OPEN' | 'CLOSED' | 'MERGED'

/** A node with a numeric id, in one or both of its forms, depending on the installation. */
interface NumberedNode {
  id: string
  databaseId?: number | null
  fullDatabaseId?: string | null
}

interface ItemNode extends NumberedNode {
  number: number
  title: string
  body?: string | null
  createdAt: string
  updatedAt: string
  closedAt: string | null
  author: ActorNode | null
  milestone: MilestoneNode | null
}

export interface IssueNode extends ItemNode {
  url: string
  state: 'OPEN' | 'CLOSED'
  closed: boolean
  repository: Omit<RepositoryNode, 'sshUrl' | 'isFork'>
  assignees: Connection<ActorNode>
  labels: Connection<LabelNode> | null
  comments: { totalCount: number }
  reactions: { totalCount: number }
}

export interface IssueEtagNode extends Pick<IssueNode, 'state' | 'updatedAt'> {
  reactions?: { totalCount: number }
}

export interface MergeQueueEntryNode {
  state: string
  enqueuedAt: string
  position?: number
}

export type CheckNode =
  | {
      __typename: 'CheckRun'
      id: string
      databaseId: number | null
      name: string
      status: string
      conclusion: string | null
      checkSuite: { app: { slug: string } | null; workflowRun?: { workflow: { name: string } } | null } | null
      detailsUrl?: string | null
      url?: string
      title?: string | null
      startedAt?: string | null
      completedAt?: string | null
      isRequired?: boolean
    }
  | {
      __typename: 'StatusContext'
      id: string
      context: string
      state: string
      targetUrl?: string | null
      createdAt?: string
      isRequired?: boolean
    }

export interface CheckContexts {
  contexts: CheckNode[]
  /** Whether some checks could not be read. */
  truncated: boolean
}

export interface HeadCommitNode {
  id: string
  statusCheckRollup: { state?: string; contexts?: PagedConnection<CheckNode> } | null
}

/** The fields that tell whether a pull request has changed. */
export interface PullRequestEtagNode {
  number: number
  state: GitHubPullRequestState
  isDraft?: boolean
  updatedAt: string
  headRefOid: string
  mergeable?: 'MERGEABLE' | 'CONFLICTING' | 'UNKNOWN'
  reviewDecision?: 'APPROVED' | 'CHANGES_REQUESTED' | 'REVIEW_REQUIRED' | null
  commits?: Connection<{ commit: HeadCommitNode }> & { totalCount?: number }
  isMergeQueueEnabled?: boolean
  mergeQueueEntry?: MergeQueueEntryNode | null
  mergeQueueEvents?: Connection<{ removedAt?: string; reason?: string | null }>
  /** The checks of the head commit from all their pages. GitHub has no such field. */
  checkRuns?: CheckContexts
}

export interface ReviewNode {
  id: string
  submittedAt: string | null
  state: 'APPROVED' | 'CHANGES_REQUESTED' | 'COMMENTED' | 'DISMISSED' | 'PENDING'
  author: ActorNode | null
  commit: { oid: string } | null
}

export interface PullRequestNode extends ItemNode, PullRequestEtagNode {
  permalink: string
  mergedAt: string | null
  headRefName: string
  baseRefName: string
  baseRefOid: string
  isCrossRepository: boolean
  repository: RepositoryNode
  headRepository: RepositoryNode | null
  viewerDidAuthor: boolean
  assignees?: Connection<ActorNode>
  labels?: Connection<LabelNode> | null
  additions?: number
  deletions?: number
  changedFiles?: number
  comments?: { totalCount: number }
  reactions?: { totalCount: number }
  viewerCanUpdate?: boolean
  latestReviews?: Connection<ReviewNode> | null
  /** The requested reviewers. A team has no login. */
  reviewRequests?: Connection<{ asCodeOwner: boolean; requestedReviewer: Partial<ActorNode> | null }> | null
  stack?: { id: string; number: number; size: number; baseRefName: string } | null
  stackEntry?: { position: number } | null
}

export interface CommentNode extends NumberedNode {
  body: string
  url: string
  publishedAt: string | null
  author: ActorNode | null
}

/** The id with which the REST API knows the item, or else the node's id. */
export const databaseIdOf = ({ id, databaseId, fullDatabaseId }: NumberedNode): string =>
  fullDatabaseId ?? String(databaseId ?? id)

/** A stack as the REST API answers it. */
export interface StackResource {
  id: number
  number: number
  node_id?: string
  open?: boolean
  created_at?: string
  base?: { ref?: string }
  pull_requests?: {
    number: number
    head?: { ref?: string; sha?: string }
    merged_at?: string | null
    draft?: boolean
  }[]
}
