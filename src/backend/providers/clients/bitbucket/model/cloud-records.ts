/*
 * Maps the wire types of Bitbucket Cloud to provider records that hold no Bitbucket types. The
 * mappers for repositories, pull requests and issues build on the same small ones for accounts and
 * for owner and name, so an identity reads alike wherever it appears. A pull request's
 * participants are filtered once for its list of reviews and once for its overall decision, both
 * through `reviewParticipantsOf`. What the answer doesn't tell is set to null instead of a made-up
 * value.
 */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderPullRequestRecord,
  ProviderPullRequestRepository,
  ProviderPullRequestState,
  ProviderRefRecord,
  ProviderRepositoryRecord,
  ProviderReviewRecord,
  ProviderReviewState,
} from '#common/providers/provider-records.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type {
  BitbucketIssue,
  BitbucketParticipant,
  BitbucketPullRequest,
  BitbucketPullRequestEnd,
  BitbucketPullRequestState,
  BitbucketRef,
  BitbucketRepository,
  BitbucketUser,
} from './cloud-wire.ts'

export const bitbucketApiUrl = 'https://api.bitbucket.org/2.0'
export const bitbucketSiteUrl = 'https://bitbucket.org'

/**
 * Two states fall together in CLOSED, so the table can't be turned round: whoever searches for
 * closed pull requests must ask for both DECLINED and SUPERSEDED.
 */
export const providerStates: Record<BitbucketPullRequestState, ProviderPullRequestState> = {
  OPEN: 'OPEN',
  MERGED: 'MERGED',
  DECLINED: 'CLOSED',
  SUPERSEDED: 'CLOSED',
}

/**
 * The `uuid` is the only field that the wire type guarantees, so it is the id to compare people
 * by. A nickname fills in for a missing username.
 */
export function toBitbucketAccount(user: BitbucketUser): ProviderAccountRecord {
  return {
    id: user.uuid,
    name: user.display_name ?? null,
    username: user.username ?? user.nickname ?? null,
    email: null,
    avatarUrl: user.links?.avatar?.href ?? null,
    url: user.links?.html?.href ?? null,
  }
}

/**
 * Takes owner and name from a repository's address. Requests and git remotes know it by its slug, so a name like "My
 * App" can't stand for it.
 */
export function ownerAndNameOf({ full_name, name }: BitbucketRepository): { owner: string; name: string } {
  // `acme/my-app` with the name `My App` gives owner `acme` and name `my-app`. The display name is
  // kept only when `namesEqual` accepts it as the same as the slug. Without a slash in `full_name`
  // the slug defaults to the name.
  const [owner = '', slug = name] = full_name.split('/')
  return { owner, name: namesEqual(name, slug) ? name : slug }
}

/**
 * Gives undefined when the links or the wanted kind are absent. Callers choose their own fallback:
 * null for a repository, a built address for a pull request.
 */
const cloneLinkOf = ({ links }: BitbucketRepository, kind: 'https' | 'ssh') =>
  links?.clone?.find(({ name }) => name === kind)?.href

/**
 * A parent that is missing or null stays falsy through `&&`, so it yields both `isFork: false` and
 * a null parent.
 */
export function toBitbucketRepository(repository: BitbucketRepository): ProviderRepositoryRecord {
  const { owner, name } = ownerAndNameOf(repository)
  const parent = repository.parent && ownerAndNameOf(repository.parent)
  const record: ProviderRepositoryRecord = {
    id: repository.uuid,
    name,
    namespace: owner,
    webUrl: repository.links?.html?.href ?? null,
    httpsUrl: cloneLinkOf(repository, 'https') ?? null,
    sshUrl: cloneLinkOf(repository, 'ssh') ?? null,
    defaultBranch: repository.mainbranch ? { name: repository.mainbranch.name } : null,
    isFork: Boolean(parent),
    parent: parent ? { namespace: parent.owner, name: parent.name } : null,
    permissions: null,
  }
  return carryReadProvenance(record, repository)
}

/**
 * The target carries a single date, so it serves as authored and as committed date. Without it
 * both are null, not an invalid Date.
 */
export function toBitbucketRef({ name, target }: BitbucketRef): ProviderRefRecord {
  const date = target.date ? new Date(target.date) : null
  return { name, commit: { oid: target.hash, authoredDate: date, committedDate: date } }
}

/**
 * The order matters: an approval wins before `state` is looked at. Only an explicit null in
 * `participated_on` means that the person has yet to act; a comment leaves a time there and gives
 * COMMENTED.
 */
export function reviewStateOf({ approved, state, participated_on }: BitbucketParticipant): ProviderReviewState {
  if (approved) return 'APPROVED'
  if (state === 'changes_requested') return 'CHANGES_REQUESTED'
  return participated_on === null ? 'REVIEW_REQUESTED' : 'COMMENTED'
}

/** The people whose participation is a review. Whoever comments takes part, but the author doesn't review. */
export const reviewParticipantsOf = ({ participants, author }: Pick<BitbucketPullRequest, 'participants' | 'author'>) =>
  participants?.filter((each) => each.user.uuid !== author?.uuid || reviewStateOf(each) !== 'COMMENTED')

/**
 * The decision of the reviews. Bitbucket names no required reviewers with a pull request, so the weightiest review
 * decides.
 */
export function reviewDecisionOf(
  raw: Pick<BitbucketPullRequest, 'participants' | 'reviewers' | 'author'>,
): ProviderReviewState | null {
  // The author's own comments are gone from this list. If the author is the only participant and
  // one reviewer is named, the list is empty and the next line answers REVIEW_REQUESTED.
  const participants = reviewParticipantsOf(raw)
  if (!participants?.length && raw.reviewers?.length) return 'REVIEW_REQUESTED'
  // Neither list tells anything here, so the decision is unknown.
  if (!participants) return null
  // The checks run from the heaviest verdict to the lightest: one request for changes outweighs
  // two approvals, and an approval outweighs comments.
  if (participants.some(({ state }) => state === 'changes_requested')) return 'CHANGES_REQUESTED'
  if (participants.some(({ approved }) => approved)) return 'APPROVED'
  return participants.some(({ participated_on }) => participated_on) ? 'COMMENTED' : 'REVIEW_REQUESTED'
}

/**
 * Lists one review per remaining participant. Someone other than the author who declined the pull
 * request counts as asking for changes, whatever their own state says.
 */
function reviewsOf(raw: BitbucketPullRequest): ProviderReviewRecord[] {
  const toReview = (participant: BitbucketParticipant): ProviderReviewRecord => {
    const { user, approved, participated_on: submittedAt } = participant
    // Declining is the strongest way to ask for changes.
    const hasDeclined = raw.state === 'DECLINED' && raw.closed_by?.uuid === user.uuid && user.uuid !== raw.author?.uuid
    return {
      reviewer: toBitbucketAccount(user),
      state: hasDeclined ? 'CHANGES_REQUESTED' : reviewStateOf(participant),
      // Only of an approval is it the review's own time. Of others it is that of the last comment.
      ...(approved && submittedAt && { reviewId: submittedAt, submittedAt }),
    }
  }
  // Drops people with the role PARTICIPANT who have given no verdict or comment, since nobody
  // asked them for a review. A REVIEWER who hasn't acted stays, as REVIEW_REQUESTED.
  const asked = reviewParticipantsOf(raw)?.filter(
    (each) => each.role !== 'PARTICIPANT' || reviewStateOf(each) !== 'REVIEW_REQUESTED',
  )
  // Without participants in the answer there are no reviews to list, so callers get an empty
  // array, never undefined.
  return asked?.map(toReview) ?? []
}

/**
 * The fallback addresses are built from `full_name`, not from `name`, because a display name with
 * a space or other spelling would not lead to the repository.
 */
function toRepositoryOfPullRequest(repository: BitbucketRepository): ProviderPullRequestRepository {
  const { owner, name } = ownerAndNameOf(repository)
  const { full_name: path, uuid: id } = repository
  // Bitbucket sends its clone links only when asked, and they are always these.
  const remoteInfo = {
    cloneUrlHTTPS: cloneLinkOf(repository, 'https') ?? `${bitbucketSiteUrl}/${path}.git`,
    cloneUrlSSH: cloneLinkOf(repository, 'ssh') ?? `git@bitbucket.org:${path}.git`,
  }
  return { id, name, owner: { login: owner }, remoteInfo }
}

/**
 * The commit may be absent or null, which gives a null `oid`; the branch name is required.
 */
const toRef = ({ branch, commit }: BitbucketPullRequestEnd) => ({ name: branch.name, oid: commit?.hash ?? null })

/** Whether a pull request can be merged, which is always unknown because Bitbucket says nothing about conflicts. */
export const mergeableState = 'UNKNOWN'

export function toBitbucketPullRequest(raw: BitbucketPullRequest): ProviderPullRequestRecord {
  const { source, destination } = raw
  // Stands in for the closing and merging times too. A merged pull request gets this date in
  // `closedDate` and `mergedDate`, a declined one only in `closedDate`, an open one in neither.
  // With its fork deleted, `headRepository` is null and `isCrossRepository` is true, because
  // undefined differs from the destination's id.
  const updatedDate = new Date(raw.updated_on)
  const record: ProviderPullRequestRecord = {
    id: String(raw.id),
    number: raw.id,
    title: raw.title,
    description: raw.description ?? null,
    state: providerStates[raw.state],
    isDraft: raw.draft ?? false,
    commentCount: raw.comment_count ?? null,
    upvoteCount: null,
    author: raw.author ? toBitbucketAccount(raw.author) : null,
    createdDate: new Date(raw.created_on),
    updatedDate,
    // Bitbucket tells no other time of it.
    closedDate: raw.state === 'OPEN' ? null : updatedDate,
    mergedDate: raw.state === 'MERGED' ? updatedDate : null,
    repository: toRepositoryOfPullRequest(destination.repository),
    headRepository: source.repository ? toRepositoryOfPullRequest(source.repository) : null,
    isCrossRepository: source.repository?.uuid !== destination.repository.uuid,
    baseRef: toRef(destination),
    headRef: toRef(source),
    headCommit: { buildStatuses: null },
    url: raw.links.html.href,
    assignees: null,
    reviews: reviewsOf(raw),
    reviewDecision: reviewDecisionOf(raw),
    additions: null,
    deletions: null,
    fileCount: null,
    commitCount: null,
    mergeableState,
    permissions: null,
  }
  return carryReadProvenance(record, raw)
}

/**
 * Compared exactly, including case and the space in `on hold`. An issue in a state outside this
 * list is mapped to DONE.
 */
export const openIssueStates = ['submitted', 'new', 'open', 'on hold']

/**
 * The number is a string here, unlike that of a pull request. An issue has at most one assignee,
 * so the list holds one or none. An issue never updated takes its creation date as `updatedDate`.
 * The wire type gives a project no key, so `key` is null and the name doubles as the namespace.
 */
export function toBitbucketIssue(raw: BitbucketIssue): ProviderIssueRecord {
  const { owner, name } = ownerAndNameOf(raw.repository)
  const { project } = raw.repository
  const record: ProviderIssueRecord = {
    id: String(raw.id),
    number: String(raw.id),
    title: raw.title,
    url: raw.links.html.href,
    description: raw.content?.html ?? null,
    createdDate: new Date(raw.created_on),
    updatedDate: new Date(raw.updated_on ?? raw.created_on),
    closedDate: null,
    author: raw.reporter ? toBitbucketAccount(raw.reporter) : null,
    assignees: raw.assignee ? [toBitbucketAccount(raw.assignee)] : [],
    labels: [],
    state: { name: raw.state, color: null, category: openIssueStates.includes(raw.state) ? 'TO_DO' : 'DONE' },
    type: null,
    project: project && {
      id: project.uuid,
      key: null,
      name: project.name,
      namespace: project.name,
      resourceId: project.uuid,
    },
    repository: { id: raw.repository.uuid, name, owner: { login: owner } },
    commentCount: null,
    upvoteCount: raw.votes ?? null,
  }
  return carryReadProvenance(record, raw)
}
