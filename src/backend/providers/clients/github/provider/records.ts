/** Makes the records that the API classes of all hosts share from GitHub's nodes. */
import { recordOf, textOf } from '#common/json/read.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderBuildState,
  ProviderIssueRecord,
  ProviderLabelRecord,
  ProviderMilestoneRecord,
  ProviderPullRequestRecord,
  ProviderPullRequestRepository,
  ProviderRepositoryRecord,
  RepositoryPermissions,
} from '#common/providers/provider-records.ts'
import type { AnswerOf } from '../host/routes.ts'
import { dateOf } from '../model/check-runs.ts'
import { isActor, reviewsByOthers } from '../model/item-models.ts'
import {
  databaseIdOf,
  nodesOf,
  type ActorNode,
  type IssueNode,
  type LabelNode,
  type MilestoneNode,
  type PullRequestNode,
  type RepositoryNode,
  type StackResource,
} from '../model/nodes.ts'
import { repositoryFields } from '../model/selections.ts'

/** The account that GitHub itself shows for a person whose account is gone. */
const ghost: ProviderAccountRecord = {
  id: 'ghost',
  name: 'Deleted user',
  username: 'ghost',
  email: null,
  avatarUrl: null,
  url: null,
}

export function toAccountRecord(node: ActorNode | null): ProviderAccountRecord {
  // A copy, so that a change to one record doesn't reach every other deleted account.
  if (!node) return { ...ghost }
  // The database id comes first, then the node id, then the login, as not every node has all of
  // them. An empty name falls back to the login, and an empty email becomes null.
  return {
    id: String(node.databaseId ?? node.id ?? node.login),
    graphQLId: node.id,
    name: node.name || node.login,
    username: node.login,
    email: node.email || null,
    avatarUrl: node.avatarUrl ?? null,
    url: node.url ?? null,
  }
}

/**
 * The node id serves as both ids. The writes read `graphQLId`, so a record from here can be passed
 * straight to `setPullRequestLabels`.
 */
export const toLabelRecord = ({ id, name, color, description }: LabelNode): ProviderLabelRecord => ({
  id,
  graphQLId: id,
  name,
  color,
  description,
})

export function toMilestoneRecord({
  id,
  number,
  title,
  description,
  state,
  url,
  dueOn,
}: MilestoneNode): ProviderMilestoneRecord {
  return {
    id,
    graphQLId: id,
    number,
    title,
    description,
    isOpen: state === 'OPEN',
    url,
    dueDate: dateOf(dueOn) ?? null,
  }
}

/**
 * Null means unknown and stays null, rather than becoming a record that denies everything. ADMIN
 * allows all three, MAINTAIN and WRITE allow only pushing, and other values such as READ allow
 * none.
 */
function toPermissions(permission: string | null): RepositoryPermissions | null {
  if (!permission) return null
  const isAdmin = permission === 'ADMIN'
  return { canPush: isAdmin || permission === 'MAINTAIN' || permission === 'WRITE', canCreateWebhook: isAdmin, isAdmin }
}

/**
 * Belongs with `RepositoryRecordNode`: the two fields added here are those that the interface adds
 * as required. A field that the mapper newly reads has to be selected here too.
 */
export const repositoryRecordFields = `${repositoryFields} isArchived defaultBranchRef { name }`

export interface RepositoryRecordNode extends RepositoryNode {
  isArchived: boolean
  defaultBranchRef: { name: string } | null
  parent?: { name: string; owner: { login: string } } | null
}

/**
 * Serves GraphQL nodes directly and REST answers through `fromRestRepository`. `parent` keeps the
 * difference between null and undefined, the latter for a source that doesn't give it.
 */
export function toRepositoryRecord(node: RepositoryRecordNode): ProviderRepositoryRecord {
  const { id, name, url, sshUrl, isFork, isArchived, parent } = node
  return {
    id: databaseIdOf(node),
    graphQLId: id,
    name,
    namespace: node.owner.login,
    webUrl: url,
    httpsUrl: `${url}.git`,
    sshUrl,
    defaultBranch: node.defaultBranchRef,
    isFork,
    parent: parent && { namespace: parent.owner.login, name: parent.name },
    isArchived,
    permissions: toPermissions(node.viewerPermission),
  }
}

export type RestRepository = AnswerOf<'GET /user/repos' | 'GET /orgs/{org}/repos'>[number]

/**
 * Recasts the REST answer as a GraphQL node, so that both sources share one mapping. `parent`
 * isn't passed on, which leaves it undefined in the record.
 */
export function fromRestRepository(found: RestRepository): ProviderRepositoryRecord {
  const { default_branch: branch, permissions } = found
  // The flags become one permission, with the strongest first. Someone with both `admin` and
  // `push` gets ADMIN; `push` alone gives WRITE, which `toPermissions` treats like MAINTAIN, so
  // nothing is lost by not telling these two apart.
  const record = toRepositoryRecord({
    id: found.node_id,
    databaseId: Number(found.id),
    name: found.name,
    owner: found.owner,
    url: found.html_url,
    sshUrl: found.ssh_url ?? '',
    isFork: found.fork,
    isArchived: found.archived ?? false,
    defaultBranchRef: branch ? { name: branch } : null,
    viewerPermission: permissions ? (permissions.admin ? 'ADMIN' : permissions.push ? 'WRITE' : 'READ') : null,
  })
  // Only records from REST get this date, as the shared mapping has no such member.
  return { ...record, updatedDate: dateOf(found.updated_at) ?? null }
}

export function toIssueRecord(node: IssueNode): ProviderIssueRecord {
  const { repository } = node
  // The number becomes text, and each state other than OPEN counts as closed. `description` is
  // null because this mapping doesn't read the body, so null doesn't mean that the issue has none.
  const record: ProviderIssueRecord = {
    id: databaseIdOf(node),
    graphQLId: node.id,
    number: String(node.number),
    title: node.title,
    url: node.url,
    author: toAccountRecord(node.author),
    commentCount: node.comments.totalCount,
    closedDate: dateOf(node.closedAt) ?? null,
    createdDate: new Date(node.createdAt),
    updatedDate: new Date(node.updatedAt),
    description: null,
    state: { name: node.state === 'OPEN' ? 'open' : 'closed', color: null },
    type: null,
    repository: {
      id: databaseIdOf(repository),
      graphQLId: repository.id,
      name: repository.name,
      owner: repository.owner,
    },
    assignees: nodesOf(node.assignees).map(toAccountRecord),
    upvoteCount: node.reactions.totalCount,
    milestone: node.milestone && toMilestoneRecord(node.milestone),
    labels: nodesOf(node.labels).map(toLabelRecord),
  }
  return carryReadProvenance(record, node)
}

const toPullRequestRepository = (node: RepositoryNode): ProviderPullRequestRepository => ({
  id: databaseIdOf(node),
  graphQLId: node.id,
  name: node.name,
  owner: node.owner,
  remoteInfo: { cloneUrlHTTPS: `${node.url}.git`, cloneUrlSSH: node.sshUrl },
})

/**
 * A state that isn't listed gives undefined, which `toPullRequestRecord` shows as no build status
 * at all. EXPECTED counts as pending, since its result has yet to come.
 */
const rollupStates: Partial<Record<string, ProviderBuildState>> = {
  SUCCESS: 'SUCCESS',
  PENDING: 'PENDING',
  EXPECTED: 'PENDING',
  FAILURE: 'FAILED',
  ERROR: 'ERROR',
}

/**
 * `stack` goes beyond the shared record and is present only if the node has both a stack and its
 * own entry in it.
 */
export type GitHubPullRequestRecord = ProviderPullRequestRecord & {
  stack?: { id: string; number: number; size: number; position: number; baseRef: string }
}

function toReviews(node: PullRequestNode): ProviderPullRequestRecord['reviews'] {
  // With neither list in the node, the reviews were not read, and null says so. An empty list
  // means that they were read and nobody is involved. `reviewsOf` in the writes depends on this
  // difference.
  if (!node.latestReviews && !node.reviewRequests) return null
  // Entries that `isActor` doesn't accept are left out here, before their logins are compared
  // below.
  const requested = nodesOf(node.reviewRequests)
    .map(({ requestedReviewer }) => requestedReviewer)
    .filter(isActor)
  // Whoever is asked again has a review to give, whatever they said before.
  const given = reviewsByOthers(node).filter(({ author }) => !requested.some(({ login }) => login === author?.login))
  // Say A approved, and B asked for changes and was then requested again. B's old review was
  // filtered out above, so the result is A with APPROVED and B with REVIEW_REQUESTED, each once.
  // Dismissed and pending reviews give no entry.
  return [
    ...given.flatMap(({ author, state }) =>
      state === 'DISMISSED' || state === 'PENDING' ? [] : { reviewer: toAccountRecord(author), state },
    ),
    ...requested.map((reviewer) => ({ reviewer: toAccountRecord(reviewer), state: 'REVIEW_REQUESTED' as const })),
  ]
}

/**
 * The node may have been read with only some field groups. Members of a group that is missing
 * mostly become null, so that a caller can tell "not read" from zero or an empty list; `isDraft`
 * becomes false, and `labels` stays undefined.
 */
export function toPullRequestRecord(node: PullRequestNode): GitHubPullRequestRecord {
  const { stack, stackEntry, reviewDecision = null } = node
  // The one status stands for all checks of the head commit.
  const state = rollupStates[nodesOf(node.commits)[0]?.commit.statusCheckRollup?.state ?? '']
  const status = { name: null, description: null, stage: null, url: null, startedAt: null, completedAt: null }
  // `buildStatuses` has three outcomes: null if the commits were not read, an empty list if the
  // head commit has no known state, and otherwise one status. FAILURE, for example, gives a single
  // entry with FAILED and null in its other members.
  const record: GitHubPullRequestRecord = {
    id: databaseIdOf(node),
    graphQLId: node.id,
    number: node.number,
    title: node.title,
    description: node.body ?? null,
    state: node.state,
    isDraft: node.isDraft ?? false,
    commentCount: node.comments?.totalCount ?? null,
    upvoteCount: node.reactions?.totalCount ?? null,
    author: toAccountRecord(node.author),
    createdDate: new Date(node.createdAt),
    updatedDate: new Date(node.updatedAt),
    closedDate: dateOf(node.closedAt) ?? null,
    mergedDate: dateOf(node.mergedAt) ?? null,
    repository: toPullRequestRepository(node.repository),
    headRepository: node.headRepository && toPullRequestRepository(node.headRepository),
    isCrossRepository: node.isCrossRepository,
    baseRef: { name: node.baseRefName, oid: node.baseRefOid },
    headRef: { name: node.headRefName, oid: node.headRefOid },
    headCommit: { buildStatuses: node.commits ? (state ? [{ ...status, state }] : []) : null },
    url: node.permalink,
    assignees: node.assignees ? nodesOf(node.assignees).map(toAccountRecord) : null,
    reviews: toReviews(node),
    reviewDecision: reviewDecision === 'REVIEW_REQUIRED' ? 'REVIEW_REQUESTED' : reviewDecision,
    additions: node.additions ?? null,
    deletions: node.deletions ?? null,
    fileCount: node.changedFiles ?? null,
    commitCount: node.commits?.totalCount ?? null,
    mergeableState: node.mergeable === 'CONFLICTING' ? 'CONFLICTS' : (node.mergeable ?? 'UNKNOWN'),
    permissions: toPermissions(node.repository.viewerPermission),
    labels: node.labels ? nodesOf(node.labels).map(toLabelRecord) : undefined,
    milestone: node.milestone && toMilestoneRecord(node.milestone),
  }
  // The position comes from the entry and the rest from the stack, so one without the other isn't
  // enough.
  if (stack && stackEntry) {
    const { id, number, size, baseRefName } = stack
    record.stack = { id, number, size, position: stackEntry.position, baseRef: baseRefName }
  }
  return carryReadProvenance(record, node)
}

/**
 * The description as HTML. It comes only with a media type that requests it, and the published schema leaves it out.
 */
export const htmlOf = (pullRequest: object): string | null => textOf(recordOf(pullRequest)?.body_html) ?? null

/**
 * Maps the REST form of a stack, whose members may be missing. A stack without `open` counts as
 * open, and a pull request is a draft only if `draft` is exactly true. A head without a ref gives
 * null, while one with a ref but no sha keeps its name and has a null oid.
 */
export function toStackRecord(stack: StackResource) {
  return {
    id: String(stack.id),
    graphQLId: stack.node_id,
    number: stack.number,
    baseRef: stack.base?.ref ?? null,
    isOpen: stack.open ?? true,
    createdDate: dateOf(stack.created_at) ?? null,
    pullRequests: (stack.pull_requests ?? []).map(({ number, head, draft, merged_at }) => ({
      number,
      headRef: head?.ref ? { name: head.ref, oid: head.sha ?? null } : null,
      isDraft: draft === true,
      mergedDate: dateOf(merged_at) ?? null,
    })),
  }
}
