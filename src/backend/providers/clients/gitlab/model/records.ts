/** Makes the records that the API classes of all hosts share from GitLab's GraphQL nodes. */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderBuildState,
  ProviderBuildStatus,
  ProviderIssueRecord,
  ProviderLabelRecord,
  ProviderMergeableState,
  ProviderMilestoneRecord,
  ProviderPullRequestRecord,
  ProviderPullRequestRepository,
  ProviderPullRequestState,
  ProviderRepositoryRecord,
  ProviderReviewRecord,
  ProviderReviewState,
} from '#common/providers/provider-records.ts'
import {
  nodesOf,
  type IssueNode,
  type JobNode,
  type LabelNode,
  type MergeRequestAnswer,
  type MergeRequestEtagNode,
  type MergeRequestNode,
  type MilestoneNode,
  type ProjectNode,
  type RepositoryNode,
  type ReviewNode,
  type UserNode,
} from './selections.ts'

export const gitLabUrl = 'https://gitlab.com'

const globalIdPrefix = 'gid://gitlab/'

export const globalId = (
  type: 'Issue' | 'MergeRequest' | 'Milestone' | 'Project' | 'User',
  id: string | number,
): string => `${globalIdPrefix}${type}/${id}`

/** The number at the end of a global id. Any other value stays as it is. */
export const localIdOf = (id: string): string =>
  id.startsWith(globalIdPrefix) ? id.slice(id.indexOf('/', globalIdPrefix.length) + 1) : id

/** Splits a project's path. The owner is everything before the last segment, because groups can contain groups. */
export function splitFullPath(fullPath: string): { namespace: string; name: string } {
  const slash = fullPath.lastIndexOf('/')
  return { namespace: fullPath.slice(0, Math.max(0, slash)), name: fullPath.slice(slash + 1) }
}

/**
 * Reads a time and cuts it to whole seconds. GraphQL gives seconds and REST milliseconds, so an unchanged item has the
 * same time from both.
 */
export const toDate = (time: string): Date => new Date(Math.floor(Date.parse(time) / 1000) * 1000)
export const toDateOrNull = (time: string | null | undefined): Date | null => (time ? toDate(time) : null)

/**
 * Completes an address. An installation names pictures that it stores itself by their path only. Every row has a
 * picture, so the usual form is recognised fast.
 */
export function absoluteAddress(address: string | null | undefined, base: string): string | null {
  if (!address) return null
  if (address.startsWith('https://')) return address
  const origin = /^\/[^/]/.test(address) && /^https?:\/\/[^/?#]+/.exec(base)?.[0]
  return origin ? origin + address : (URL.parse(address, base)?.href ?? null)
}

export function toAccountRecord({
  id,
  name,
  username,
  publicEmail,
  avatarUrl,
  webUrl,
}: UserNode): ProviderAccountRecord {
  const email = publicEmail || null
  return {
    id: localIdOf(id),
    graphQLId: id,
    name,
    username,
    email,
    avatarUrl: absoluteAddress(avatarUrl, webUrl),
    url: webUrl,
  }
}

export const toLabelRecord = ({ id, title, color, description }: LabelNode): ProviderLabelRecord => ({
  id: localIdOf(id),
  graphQLId: id,
  name: title,
  color,
  description,
})

export function toMilestoneRecord(node: MilestoneNode, projectUrl: string): ProviderMilestoneRecord {
  return {
    id: localIdOf(node.id),
    graphQLId: node.id,
    number: Number(node.iid),
    title: node.title,
    description: node.description,
    isOpen: node.state === 'active',
    url: absoluteAddress(node.webPath, projectUrl),
    startDate: toDateOrNull(node.startDate),
    dueDate: toDateOrNull(node.dueDate),
  }
}

export function toRepositoryRecord(node: RepositoryNode): ProviderRepositoryRecord {
  const { userPermissions: may, repository, forkedFrom } = node
  return {
    id: localIdOf(node.id),
    graphQLId: node.id,
    ...splitFullPath(node.fullPath),
    webUrl: node.webUrl,
    httpsUrl: node.httpUrlToRepo,
    sshUrl: node.sshUrlToRepo,
    defaultBranch: repository?.rootRef ? { name: repository.rootRef } : null,
    isFork: node.isForked,
    parent: forkedFrom && splitFullPath(forkedFrom.fullPath),
    isArchived: node.archived ?? false,
    updatedDate: toDateOrNull(node.lastActivityAt),
    permissions: may && { canPush: may.pushCode, canCreateWebhook: may.adminProject, isAdmin: may.adminProject },
  }
}

function toItemRepository({ id, fullPath, httpUrlToRepo, sshUrlToRepo }: ProjectNode): ProviderPullRequestRepository {
  const { namespace, name } = splitFullPath(fullPath)
  const remoteInfo = { cloneUrlHTTPS: httpUrlToRepo, cloneUrlSSH: sshUrlToRepo }
  return { id: localIdOf(id), graphQLId: id, name, owner: { login: namespace }, remoteInfo }
}

/** When an item was closed. An issue that was reopened can keep its old time, which doesn't count. */
export const closingOf = (state: string, closedAt: string | null | undefined, updatedAt: string): Date | null =>
  state === 'closed' ? toDate(closedAt ?? updatedAt) : null

export function toIssueRecord(node: IssueNode, project: ProjectNode): ProviderIssueRecord {
  const record = {
    id: localIdOf(node.id),
    graphQLId: node.id,
    title: node.title,
    url: node.webUrl,
    description: node.description,
    createdDate: toDate(node.createdAt),
    updatedDate: toDate(node.updatedAt),
    author: node.author && toAccountRecord(node.author),
    assignees: nodesOf(node.assignees).map(toAccountRecord),
    labels: nodesOf(node.labels).map(toLabelRecord),
    milestone: node.milestone && toMilestoneRecord(node.milestone, project.webUrl),
    commentCount: node.userNotesCount,
    upvoteCount: node.upvotes,
    repository: toItemRepository(project),
    number: node.iid,
    closedDate: closingOf(node.state, node.closedAt, node.updatedAt),
    state: { name: node.state, color: null },
    type: node.type,
  }
  return carryReadProvenance(record, node)
}

/** The state of a merge request. A locked one is just being merged. */
export const mapGitLabState = (state: string): ProviderPullRequestState =>
  state === 'merged' ? 'MERGED' : state === 'closed' ? 'CLOSED' : 'OPEN'

export const toGitLabState = (state: ProviderPullRequestState): string =>
  state === 'OPEN' ? 'opened' : state.toLowerCase()

/** The detailed statuses with which GitLab may merge. Any other one is a reason to refuse. */
const unrefusedStates: Partial<Record<string, ProviderMergeableState>> = {
  MERGEABLE: 'MERGEABLE',
  DRAFT_STATUS: 'MERGEABLE',
  NOT_OPEN: 'MERGEABLE',
  APPROVALS_SYNCING: 'UNKNOWN',
  CHECKING: 'UNKNOWN',
  CI_STILL_RUNNING: 'UNKNOWN',
  PREPARING: 'UNKNOWN',
  UNCHECKED: 'UNKNOWN',
}

/**
 * Whether a merge request can be merged, from the words of GraphQL or REST. Older installations have no detailed
 * status.
 */
export function toMergeableState(
  status: string | null | undefined,
  detailedStatus: string | null | undefined,
): ProviderMergeableState {
  const word = status?.toUpperCase()
  if (word === 'CANNOT_BE_MERGED') return 'CONFLICTS'
  if (word !== 'CAN_BE_MERGED') return 'UNKNOWN'
  return unrefusedStates[detailedStatus?.toUpperCase() ?? 'MERGEABLE'] ?? 'BLOCKED'
}

const reviewStates: Partial<Record<string, ProviderReviewState>> = {
  APPROVED: 'APPROVED',
  REQUESTED_CHANGES: 'CHANGES_REQUESTED',
  REVIEWED: 'COMMENTED',
}

const reviewStateOf = ({ mergeRequestInteraction }: ReviewNode) =>
  reviewStates[mergeRequestInteraction?.reviewState ?? ''] ?? 'REVIEW_REQUESTED'

const decidingStates = ['CHANGES_REQUESTED', 'APPROVED', 'REVIEW_REQUESTED'] as const

export function reviewDecisionOf({ reviewers, approvedBy }: MergeRequestEtagNode): ProviderReviewState | null {
  const states = nodesOf(reviewers).map(reviewStateOf)
  if (nodesOf(approvedBy).length > 0) states.push('APPROVED')
  return decidingStates.find((state) => states.includes(state)) ?? null
}

const notesOfReviews: Partial<Record<ProviderReviewState, RegExp>> = {
  APPROVED: /^approved\b/i,
  CHANGES_REQUESTED: /^requested changes\b/i,
  COMMENTED: /^left review comments\b/i,
}

/**
 * When somebody reviewed, from GitLab's note about it. The review itself has neither an id nor a time, so one after a
 * push would look like the one before.
 */
function whenReviewed({ notes }: MergeRequestNode, reviewerId: string, state: ProviderReviewState) {
  const ofReview = nodesOf(notes).filter(
    ({ system, author, body }) => system && author?.id === reviewerId && notesOfReviews[state]?.test(body),
  )
  const latest = ofReview.toSorted((a, b) => Date.parse(a.createdAt) - Date.parse(b.createdAt)).at(-1)
  return latest && { reviewId: latest.id, submittedAt: latest.createdAt }
}

function reviewsOf(node: MergeRequestNode): ProviderReviewRecord[] {
  const { reviewers, approvedBy } = node
  const toReview = (user: UserNode, state: ProviderReviewState) => ({
    reviewer: toAccountRecord(user),
    state,
    ...whenReviewed(node, user.id, state),
  })
  const [asked, approvers] = [nodesOf(reviewers), nodesOf(approvedBy)]
  const isAmong = (people: readonly UserNode[], { id }: UserNode) => people.some((person) => person.id === id)
  const unasked = approvers.filter((approver) => !isAmong(asked, approver))
  return [
    ...asked.map((reviewer) => {
      const state = reviewStateOf(reviewer)
      // Older installations don't count an approval as a review.
      const hasApproved = state === 'REVIEW_REQUESTED' && isAmong(approvers, reviewer)
      return toReview(reviewer, hasApproved ? 'APPROVED' : state)
    }),
    ...unasked.map((approver) => toReview(approver, 'APPROVED')),
  ]
}

/** States of jobs. The second one of a pair is for a job that is allowed to fail. */
const buildStates: Partial<Record<string, [ProviderBuildState, ProviderBuildState?]>> = {
  SUCCESS: ['SUCCESS'],
  FAILED: ['FAILED', 'WARNING'],
  CANCELED: ['CANCELLED', 'WARNING'],
  SKIPPED: ['SKIPPED'],
  MANUAL: ['ACTION_REQUIRED', 'OPTIONAL_ACTION_REQUIRED'],
  RUNNING: ['RUNNING'],
}

function toBuildStatus({ name = null, status, allowFailure }: JobNode): ProviderBuildStatus {
  const [state, whenOptional = state] = buildStates[status ?? ''] ?? ['PENDING']
  const told = allowFailure ? whenOptional : state
  return { name, state: told, description: null, stage: null, url: null, startedAt: null, completedAt: null }
}

/** The checks of a merge request: one for each job, or one for the whole pipeline where the jobs weren't read. */
export function buildStatusesOf({ headPipeline }: MergeRequestEtagNode): ProviderBuildStatus[] {
  if (headPipeline?.status) return [toBuildStatus({ status: headPipeline.status })]
  return nodesOf(headPipeline?.stages).flatMap(({ jobs }) => nodesOf(jobs).map(toBuildStatus))
}

/** Records that the rows of one list share. The rows name few authors and projects, each of them many times. */
export interface SharedRecords {
  authors: Map<string, ProviderAccountRecord>
  projects: Map<string, ProviderPullRequestRepository>
}

export const createSharedRecords = (): SharedRecords => ({ authors: new Map(), projects: new Map() })

export function toPullRequestRecord(
  node: MergeRequestNode,
  project: ProjectNode,
  { authors, projects } = createSharedRecords(),
): ProviderPullRequestRecord {
  const { author, sourceProject, diffRefs, diffStatsSummary: size } = node
  const state = mapGitLabState(node.state)
  const repository = projects.getOrInsertComputed(project.id, () => toItemRepository(project))
  const isCrossRepository = sourceProject?.id !== project.id
  // Written out: a record that starts with a spread is several times slower to build and to read, and a sweep has thousands.
  const record: ProviderPullRequestRecord = {
    id: localIdOf(node.id),
    graphQLId: node.id,
    title: node.title,
    url: node.webUrl,
    description: node.description,
    createdDate: toDate(node.createdAt),
    updatedDate: toDate(node.updatedAt),
    author: author && authors.getOrInsertComputed(author.id, () => toAccountRecord(author)),
    assignees: nodesOf(node.assignees).map(toAccountRecord),
    labels: nodesOf(node.labels).map(toLabelRecord),
    milestone: node.milestone && toMilestoneRecord(node.milestone, project.webUrl),
    commentCount: node.userNotesCount,
    upvoteCount: node.upvotes,
    repository,
    number: Number(node.iid),
    state,
    isDraft: node.draft,
    closedDate: state === 'OPEN' ? null : toDate(node.mergedAt ?? node.updatedAt),
    mergedDate: toDateOrNull(node.mergedAt),
    headRepository: isCrossRepository ? sourceProject && toItemRepository(sourceProject) : repository,
    isCrossRepository,
    baseRef: { name: node.targetBranch, oid: diffRefs?.baseSha ?? null },
    headRef: { name: node.sourceBranch, oid: diffRefs?.headSha ?? null },
    headCommit: { buildStatuses: buildStatusesOf(node) },
    reviews: reviewsOf(node),
    reviewDecision: reviewDecisionOf(node),
    additions: size?.additions ?? null,
    deletions: size?.deletions ?? null,
    fileCount: size?.fileCount ?? null,
    commitCount: node.commitCount ?? null,
    mergeableState: toMergeableState(node.mergeStatusEnum, node.detailedMergeStatus),
    permissions: null,
  }
  return carryReadProvenance(record, node)
}

export const mergeRequestOf = ({ project }: MergeRequestAnswer): ProviderPullRequestRecord | undefined =>
  project?.mergeRequest ? toPullRequestRecord(project.mergeRequest, project) : undefined
