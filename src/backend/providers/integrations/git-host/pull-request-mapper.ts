/*
 * Maps a provider's pull request record to the model that the rest of the program reads, and maps
 * state words back to the states to request. `fromProviderPullRequest` first gets the parts that
 * depend only on the repository, then builds both refs and the reviewers, and at last notes the
 * viewer and carries over the read's provenance. The small state functions are exported too, so
 * that other reads can get the same values. Rows of one list may share objects through the
 * `SharedParts` that the caller passes in, while viewers are shared through a module-wide weak
 * map.
 */
import { toItemAccount, toMilestone } from '#common/providers/models/issue-mappers.ts'
import {
  sharedProviderReference,
  type ItemAccount,
  type ItemProject,
  type ItemRepository,
  type ProviderReference,
  type ReadProjection,
} from '#common/providers/models/item-parts.ts'
import type {
  MergeableState,
  PullRequest,
  PullRequestRef,
  PullRequestReviewer,
  PullRequestState,
  ReviewDecision,
  StatusCheckRollupState,
} from '#common/providers/models/pull-request.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderBuildState,
  ProviderBuildStatus,
  ProviderMergeableState,
  ProviderPullRequestRecord,
  ProviderPullRequestRepository,
  ProviderPullRequestState,
  ProviderReviewState,
} from '#common/providers/provider-records.ts'
import type { PullRequestStateFilter } from '#common/providers/search-criteria.ts'

const states: Record<ProviderPullRequestState, PullRequestState> = {
  OPEN: 'opened',
  CLOSED: 'closed',
  MERGED: 'merged',
}

/**
 * Several provider states fall together here. `UNSTABLE` reads as failing checks, and
 * `UNKNOWN_AND_BLOCKED` keeps the part that is known, the block, rather than becoming `UNKNOWN`.
 */
const mergeableStates: Record<ProviderMergeableState, MergeableState> = {
  MERGEABLE: 'MERGEABLE',
  CONFLICTS: 'CONFLICTS',
  BEHIND: 'BEHIND',
  BLOCKED: 'BLOCKED_BY_POLICY',
  FAILING_CHECKS: 'FAILING_CHECKS',
  UNSTABLE: 'FAILING_CHECKS',
  UNKNOWN: 'UNKNOWN',
  UNKNOWN_AND_BLOCKED: 'BLOCKED_BY_POLICY',
}

/**
 * A review that only comments decides nothing, so it gives undefined, just as a null state does in
 * `toReviewDecision`.
 */
const reviewDecisions: Record<ProviderReviewState, ReviewDecision | undefined> = {
  APPROVED: 'APPROVED',
  CHANGES_REQUESTED: 'CHANGES_REQUESTED',
  REVIEW_REQUESTED: 'REVIEW_REQUIRED',
  COMMENTED: undefined,
}

// A change-detection read must map with these too, or its etag never equals that of the full read.
export const toPullRequestState = (state: ProviderPullRequestState): PullRequestState => states[state]
export const toMergeableState = (state: ProviderMergeableState): MergeableState => mergeableStates[state]
export const toReviewDecision = (state: ProviderReviewState | null): ReviewDecision | undefined =>
  state ? reviewDecisions[state] : undefined

/**
 * Reduces the builds of a commit to one state, the worst first: `RUNNING` with `ERROR` gives
 * 'failed', and `RUNNING` without a failure gives 'pending'. States in neither list, and builds
 * whose state is null, don't hold back 'success'.
 */
export function toStatusCheckRollupState(
  statuses: readonly Pick<ProviderBuildStatus, 'state'>[] | null | undefined,
): StatusCheckRollupState | undefined {
  // Without this an empty list would end as 'success', because `some` finds nothing in it. No
  // builds means no state.
  if (!statuses?.length) return undefined
  if (statuses.some(isFailed)) return 'failed'
  return statuses.some(isPending) ? 'pending' : 'success'
}

/**
 * Builds a test for a set of states. A null state is in no set, so it counts neither as failed nor
 * as pending.
 */
const isIn =
  (...states: ProviderBuildState[]) =>
  ({ state }: Pick<ProviderBuildStatus, 'state'>) =>
    state !== null && states.includes(state)
const isFailed = isIn('FAILED', 'ERROR', 'CANCELLED')
const isPending = isIn('PENDING', 'RUNNING', 'ACTION_REQUIRED')

type StateWord = PullRequestStateFilter | PullRequestState

/** The states to request from a provider: only open ones when none is named. */
export function toProviderPullRequestStates(state?: StateWord | readonly StateWord[]): ProviderPullRequestState[] {
  // Brings a single word, a list and undefined into one form: 'closed' becomes ['closed'], and
  // undefined becomes an empty list.
  const words = [state ?? []].flat()
  // One 'all' outweighs whatever else is named with it.
  if (words.includes('all')) return ['OPEN', 'CLOSED', 'MERGED']
  // Both 'open' and 'opened' end as `OPEN`, since the filter and the model spell it differently.
  // The set below then removes the duplicate, so ['open', 'opened', 'merged'] gives ['OPEN',
  // 'MERGED'].
  const named = words.map((word) => (word === 'closed' ? 'CLOSED' : word === 'merged' ? 'MERGED' : 'OPEN'))
  return named.length > 0 ? [...new Set(named)] : ['OPEN']
}

export interface PullRequestMapOptions {
  /**
   * Takes precedence over the project that the record's repository names.
   */
  project?: ItemProject
  projection?: ReadProjection
  /** The current user; null when the read tried to find that out, and could not. */
  currentAccount?: ItemAccount | null
  /** Parts that the rows of one list share, which saves much garbage collection. */
  shared?: SharedParts
}

export interface SharedParts {
  /**
   * Accounts by username, not by id.
   */
  people: Map<string, ItemAccount>
  /** Shared parts by repository id. */
  repositories: Map<string, RepositoryParts>
}

/**
 * The fields of a ref that depend on its repository alone, so they can be worked out once and
 * copied into the refs of many rows.
 */
type RefRepository = Pick<PullRequestRef, 'owner' | 'repo' | 'url' | 'cloneHttps' | 'cloneSsh'>

/** Parts that the rows of one repository share. */
interface RepositoryParts {
  /**
   * Rows hold this very object, so a change made through one row shows in the others.
   */
  repository: ItemRepository
  ref: RefRepository
}

/**
 * The keys are bare usernames and repository ids, and the parts keep an access level. One instance
 * therefore must not serve different hosts or different accounts.
 */
export const createSharedParts = (): SharedParts => ({ people: new Map(), repositories: new Map() })

/** Viewers by account, so that the rows of one read share theirs. */
const viewers = new WeakMap<ItemAccount, ItemAccount>()

const toViewer = ({ id, name, username, email, avatarUrl }: ItemAccount) => ({ id, name, username, email, avatarUrl })

/** Makes a pull request's model from the record of any host. */
export function fromProviderPullRequest(
  record: ProviderPullRequestRecord,
  provider: ProviderReference,
  { project, projection, currentAccount, shared }: PullRequestMapOptions = {},
): PullRequest {
  const { repository, headRepository, isCrossRepository, permissions } = record
  const base = partsOf(repository, permissions, shared)
  // Compares object identity, not content. An equal but separate head repository still gets
  // correct values, only computed anew. When the head repository is null, `isCrossRepository`
  // decides: a pull request within one repository uses the base's parts, and one from a fork gets
  // null, so its head is marked as not existing.
  const isHeadInBase = headRepository ? headRepository === repository : !isCrossRepository
  const headRef = isHeadInBase ? base.ref : headRepository && toRefRepository(headRepository)
  // Stays undefined when the record has no reviews, so that both lists derived from it below are
  // undefined too and not empty.
  const reviewers = record.reviews?.map((review): PullRequestReviewer => ({
    ...review,
    reviewer: toItemAccount(review.reviewer),
  }))
  const pullRequest: PullRequest = {
    type: 'pullrequest',
    provider: sharedProviderReference(provider),
    id: String(record.number),
    nodeId: record.graphQLId ?? record.id,
    number: record.number,
    title: record.title,
    url: record.url ?? '',
    author: record.author ? toAuthor(record.author, shared) : undefined,
    repository: base.repository,
    project: project ?? projectOf(repository),
    state: states[record.state],
    isDraft: record.isDraft,
    body: record.description ?? undefined,
    createdDate: record.createdDate,
    updatedDate: record.updatedDate,
    closedDate: record.closedDate ?? undefined,
    mergedDate: record.mergedDate ?? undefined,
    refs: {
      base: toRef(record.baseRef, base.ref, false),
      head: toRef(record.headRef, headRef, isCrossRepository),
      isCrossRepository,
    },
    assignees: record.assignees?.map(toItemAccount),
    labels: record.labels?.map(({ name, color }) => ({ name, color: color ?? undefined })),
    milestone: record.milestone && toMilestone(record.milestone),
    additions: record.additions ?? undefined,
    deletions: record.deletions ?? undefined,
    filesChanged: record.fileCount ?? undefined,
    commitCount: record.commitCount ?? undefined,
    commentsCount: record.commentCount ?? undefined,
    thumbsUpCount: record.upvoteCount ?? undefined,
    mergeableState: mergeableStates[record.mergeableState],
    reviewDecision: toReviewDecision(record.reviewDecision),
    reviewers,
    reviewRequests: reviewers?.filter(isReviewRequest),
    latestReviews: reviewers?.filter((reviewer) => !isReviewRequest(reviewer)),
    statusCheckRollupState: toStatusCheckRollupState(record.headCommit?.buildStatuses),
    version: record.version,
    projection,
  }
  // Undefined means that no account was looked for, and leaves the viewer fields alone. Null must
  // get through, because `setViewer` records it as unresolved.
  if (currentAccount !== undefined) setViewer(pullRequest, currentAccount)
  return carryReadProvenance(pullRequest, record)
}

/**
 * Splits the reviewers in two: each one is either in `reviewRequests` or in `latestReviews`, never
 * in both.
 */
const isReviewRequest = ({ state }: PullRequestReviewer) => state === 'REVIEW_REQUESTED'

/** Whether a pull request waits for a person's review. Hosts also list it for a reviewer after the review. */
export const awaitsReviewOf = (
  { reviews }: ProviderPullRequestRecord,
  isMe: (person: { id: string; username: string | null }) => boolean,
): boolean => reviews?.some(({ reviewer, state }) => isMe(reviewer) && state === 'REVIEW_REQUESTED') ?? false

function toAuthor(author: ProviderAccountRecord, shared: SharedParts | undefined): ItemAccount {
  // An author without a username has no key. Storing such authors under one key would give them
  // all the first one's account.
  if (!shared || !author.username) return toItemAccount(author)
  return shared.people.getOrInsertComputed(author.username, () => toItemAccount(author))
}

function partsOf(
  repository: ProviderPullRequestRepository,
  permissions: ProviderPullRequestRecord['permissions'],
  shared: SharedParts | undefined,
): RepositoryParts {
  const { id, name, owner } = repository
  const known = shared?.repositories.get(id)
  // The first row of a repository settles its access level. Permissions on later rows are not
  // looked at.
  if (known) return known
  // Admin outranks push, and permissions that grant neither give 'read'. Missing permissions leave
  // the level undefined, which is not the same as 'read'.
  const accessLevel = permissions && (permissions.isAdmin ? 'admin' : permissions.canPush ? 'write' : 'read')
  const parts: RepositoryParts = {
    repository: { owner: owner.login, repo: name, id: id || undefined, accessLevel: accessLevel ?? undefined },
    ref: toRefRepository(repository),
  }
  // Parts without an id are not stored, or unrelated repositories would share them.
  if (id) shared?.repositories.set(id, parts)
  return parts
}

/** Notes for whom a pull request was read. Null says that this isn't known, and that no other person may be assumed. */
export function setViewer(pullRequest: PullRequest, account: ItemAccount | null): void {
  if (account === null) {
    pullRequest.viewerUnresolved = true
    return
  }
  const { id, username } = account
  const { author } = pullRequest
  // Keyed by the account object itself, so rows share a viewer only if the caller passes the same
  // object for each. The entry can go once the account is no longer in use.
  pullRequest.viewer = viewers.getOrInsertComputed(account, toViewer)
  // An answer that is already set stays. The check for undefined matters: without it, an account
  // and an author that both lack a username would count as the same person.
  pullRequest.authoredByMe ??= author?.id === id || (username !== undefined && author?.username === username)
}

function toRefRepository({ name, owner, remoteInfo }: ProviderPullRequestRepository): RefRepository {
  // Bitbucket and Azure DevOps put a user into it, for whom git would want a password, whoever is connected.
  const cloneHttps = remoteInfo?.cloneUrlHTTPS?.replace(/\/\/[^/@]*@/, '//') || undefined
  // The web address is the HTTPS clone address without its `.git` ending, so it is undefined when
  // there is no such address.
  return {
    owner: owner.login,
    repo: name,
    url: cloneHttps?.replace(/\.git$/, ''),
    cloneHttps,
    cloneSsh: remoteInfo?.cloneUrlSSH || undefined,
  }
}

/**
 * Joins a branch with its repository. The ref exists only if both are known; a missing branch
 * leaves an empty `sha` and `branch`, so callers must check these before using them.
 */
function toRef(
  ref: ProviderPullRequestRecord['headRef'],
  repository: RefRepository | null,
  isFork: boolean,
): PullRequestRef {
  return {
    exists: ref !== null && repository !== null,
    sha: ref?.oid ?? '',
    branch: ref?.name ?? '',
    owner: repository?.owner,
    repo: repository?.repo,
    url: repository?.url,
    cloneHttps: repository?.cloneHttps,
    cloneSsh: repository?.cloneSsh,
    isFork,
  }
}

/**
 * The record has only one value for the project, which serves as both id and name. The owner
 * stands for the resource.
 */
const projectOf = ({ project, owner }: ProviderPullRequestRepository): ItemProject | undefined =>
  project ? { id: project, name: project, resourceId: owner.login, resourceName: owner.login } : undefined
