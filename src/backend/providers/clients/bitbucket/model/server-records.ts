/*
 * Maps what Bitbucket Server sends to provider records, and derives the web and REST addresses of
 * a server from its configured base. A pull request pulls the other mappers together: accounts,
 * repositories and reviews are made first, and the decision is then taken from the finished
 * reviews. Repositories are identified by project key and slug, as the routes need them. Values
 * that the answer lacks become null or UNKNOWN.
 */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderMergeableState,
  ProviderPullRequestRecord,
  ProviderPullRequestState,
  ProviderRepositoryRecord,
  ProviderReviewRecord,
  ProviderReviewState,
} from '#common/providers/provider-records.ts'
import type {
  ServerParticipant,
  ServerPullRequest,
  ServerPullRequestState,
  ServerRepository,
  ServerUser,
} from './server-wire.ts'

/**
 * Anchored at the end, so `serverWebBase` must trim trailing slashes first:
 * `/git/rest/api/latest/` loses its slash, then the REST path, and `/git` remains.
 */
const restPath = /\/rest\/api\/(?:1\.0|latest)$/

/** The address of the server's web pages. `baseUrl` may include the REST path. */
export const serverWebBase = (baseUrl: string): string => baseUrl.replace(/\/+$/, '').replace(restPath, '')
/**
 * Passes through the web base so that a base which already has the REST path doesn't get it twice.
 * One that ends in `latest` comes out with `1.0`.
 */
export const serverRestBase = (baseUrl: string): string => `${serverWebBase(baseUrl)}/rest/api/1.0`

/**
 * Goes from the common state to the server's. The way back is in `toServerPullRequest`, where
 * DECLINED becomes CLOSED; keep the two in step.
 */
export const serverStates: Record<ProviderPullRequestState, ServerPullRequestState> = {
  OPEN: 'OPEN',
  CLOSED: 'DECLINED',
  MERGED: 'MERGED',
}

/**
 * No status leads to COMMENTED, so a mere comment never shows as a review here.
 */
const reviewStates = { APPROVED: 'APPROVED', NEEDS_WORK: 'CHANGES_REQUESTED', UNAPPROVED: 'REVIEW_REQUESTED' } as const

/**
 * The order is the rule, because the first state that any review has wins: APPROVED beside
 * CHANGES_REQUESTED gives CHANGES_REQUESTED. Without reviews the decision is null.
 */
const reviewsByWeight = ['CHANGES_REQUESTED', 'APPROVED', 'COMMENTED', 'REVIEW_REQUESTED'] as const

/**
 * The decision of the reviews. The server names no required reviewers with a pull request, so the weightiest review
 * decides.
 */
const reviewDecisionOf = (reviews: readonly ProviderReviewRecord[]): ProviderReviewState | null =>
  reviewsByWeight.find((state) => reviews.some((review) => review.state === state)) ?? null

/**
 * An outcome that isn't listed, or none at all, ends as UNKNOWN where it is looked up.
 */
const mergeableStates: Record<string, ProviderMergeableState> = { CLEAN: 'MERGEABLE', CONFLICTED: 'CONFLICTS' }

/**
 * An avatar address is resolved against the user's own page: an absolute one keeps its host, a
 * relative one takes the server's. A relative one without that page can't be parsed and gives
 * null.
 */
export function toServerAccount(user: ServerUser): ProviderAccountRecord {
  return {
    id: String(user.id),
    name: user.displayName ?? null,
    username: user.name,
    email: user.emailAddress ?? null,
    // The server's own avatars have a relative address.
    avatarUrl: user.avatarUrl ? (URL.parse(user.avatarUrl, user.links?.self?.[0]?.href)?.href ?? null) : null,
    url: user.links?.self?.[0]?.href ?? null,
  }
}

/**
 * `kinds` is a set, not an order of preference. The first link in the server's own order that
 * matches any of them is taken.
 */
export const cloneLinkOf = ({ links }: ServerRepository, ...kinds: string[]): string | undefined =>
  links?.clone?.find(({ name }) => kinds.includes(name))?.href

/**
 * A server may offer clones over plain HTTP, so the HTTPS field accepts a link of either name.
 */
const remoteInfoOf = (repository: ServerRepository) => ({
  cloneUrlHTTPS: cloneLinkOf(repository, 'https', 'http') ?? null,
  cloneUrlSSH: cloneLinkOf(repository, 'ssh') ?? null,
})

/**
 * Takes slug and project key instead of the display names, because `serverRepositoryRoute` builds
 * its path from this pair.
 */
export function toServerRepository(repository: ServerRepository): ProviderRepositoryRecord {
  const { origin } = repository
  const { cloneUrlHTTPS, cloneUrlSSH } = remoteInfoOf(repository)
  const record: ProviderRepositoryRecord = {
    id: String(repository.id),
    name: repository.slug,
    namespace: repository.project.key,
    webUrl: repository.links?.self?.[0]?.href ?? null,
    httpsUrl: cloneUrlHTTPS,
    sshUrl: cloneUrlSSH,
    isFork: Boolean(origin),
    parent: origin ? { namespace: origin.project.key, name: origin.slug } : null,
    isArchived: repository.archived ?? false,
    permissions: null,
  }
  return carryReadProvenance(record, repository)
}

/**
 * Makes a review. Its id is the commit that the person saw, because nothing else tells one verdict of theirs from the
 * next.
 */
const toReview = ({ user, status = 'UNAPPROVED', lastReviewedCommit }: ServerParticipant): ProviderReviewRecord => ({
  reviewer: toServerAccount(user),
  state: reviewStates[status],
  ...(status !== 'UNAPPROVED' && lastReviewedCommit && { reviewId: lastReviewedCommit }),
})

const toRepositoryOfPullRequest = (repository: ServerRepository) => ({
  id: String(repository.id),
  name: repository.slug,
  owner: { login: repository.project.key },
  remoteInfo: remoteInfoOf(repository),
})

export function toServerPullRequest(raw: ServerPullRequest): ProviderPullRequestRecord {
  const { fromRef, toRef, properties } = raw
  // Nobody asked a mere participant, so only a verdict of theirs is a review.
  const verdicts = (raw.participants ?? []).map(toReview).filter(({ state }) => state !== 'REVIEW_REQUESTED')
  // Reviewers stay even without a verdict, participants only with one. A reviewer still
  // UNAPPROVED, a participant who approved and one who did nothing give two reviews,
  // REVIEW_REQUESTED and APPROVED, and so the decision APPROVED.
  const reviews = [...(raw.reviewers ?? []).map(toReview), ...verdicts]
  // The server has one closing time, which also serves as `mergedDate` when the state is MERGED.
  // An open pull request has none and gets null for both.
  const closedDate = raw.closedDate ? new Date(raw.closedDate) : null
  const record: ProviderPullRequestRecord = {
    id: String(raw.id),
    number: raw.id,
    title: raw.title,
    description: raw.description ?? null,
    state: raw.state === 'DECLINED' ? 'CLOSED' : raw.state,
    isDraft: raw.draft ?? false,
    commentCount: properties?.commentCount ?? null,
    upvoteCount: null,
    author: toServerAccount(raw.author.user),
    createdDate: new Date(raw.createdDate),
    updatedDate: new Date(raw.updatedDate),
    closedDate,
    mergedDate: raw.state === 'MERGED' ? closedDate : null,
    repository: toRepositoryOfPullRequest(toRef.repository),
    headRepository: fromRef.repository ? toRepositoryOfPullRequest(fromRef.repository) : null,
    isCrossRepository: fromRef.repository?.id !== toRef.repository.id,
    baseRef: { name: toRef.displayId, oid: toRef.latestCommit },
    headRef: { name: fromRef.displayId, oid: fromRef.latestCommit },
    headCommit: { buildStatuses: null },
    url: raw.links.self?.[0]?.href ?? null,
    assignees: null,
    reviews,
    reviewDecision: reviewDecisionOf(reviews),
    additions: null,
    deletions: null,
    fileCount: null,
    commitCount: null,
    mergeableState: mergeableStates[properties?.mergeResult?.outcome ?? ''] ?? 'UNKNOWN',
    permissions: null,
    version: raw.version,
  }
  return carryReadProvenance(record, raw)
}
