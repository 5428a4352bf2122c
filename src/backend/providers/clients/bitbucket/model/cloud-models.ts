import { toItemAccount } from '#common/providers/models/issue-mappers.ts'
import type { PullRequestEtagFields } from '#backend/providers/integrations/frame/etag-fields.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import {
  type ItemAccount,
  type ProviderReference,
  type ReadProjection,
  toProviderReference,
} from '#common/providers/models/item-parts.ts'
import type { PullRequest, PullRequestRef, ReviewDecision } from '#common/providers/models/pull-request.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import { setViewer, toPullRequestState } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import {
  bitbucketSiteUrl,
  openIssueStates,
  ownerAndNameOf,
  providerStates,
  reviewParticipantsOf,
  reviewStateOf,
  toBitbucketAccount,
} from './cloud-records.ts'
import type {
  BitbucketIssue,
  BitbucketParticipant,
  BitbucketPullRequest,
  BitbucketPullRequestEnd,
  BitbucketRepository,
  BitbucketUser,
} from './cloud-wire.ts'

const accountOf = (user: BitbucketUser) => toItemAccount(toBitbucketAccount(user))

function repositoryOf(repository: BitbucketRepository) {
  const { owner, name } = ownerAndNameOf(repository)
  return { owner, repo: name, id: repository.uuid, url: repository.links?.html?.href }
}

export function bitbucketReviewDecision(
  raw: Pick<BitbucketPullRequest, 'participants' | 'reviewers' | 'author'>,
): ReviewDecision | undefined {
  const participants = reviewParticipantsOf(raw)
  if (!participants?.length && raw.reviewers?.length) return 'REVIEW_REQUIRED'
  if (!participants) return undefined
  if (participants.some(({ state }) => state === 'changes_requested')) return 'CHANGES_REQUESTED'
  if (participants.some(({ approved }) => approved)) return 'APPROVED'
  return participants.some(({ participated_on }) => participated_on) ? undefined : 'REVIEW_REQUIRED'
}

function refOf({ branch, commit, repository }: BitbucketPullRequestEnd): PullRequestRef {
  const ref = { exists: Boolean(repository), branch: branch.name, sha: commit?.hash ?? '' }
  if (!repository) return ref
  const { owner, repo, url } = repositoryOf(repository)
  const { full_name: name } = repository
  // Bitbucket sends its clone links only when asked, and they are always these.
  const cloneLinks = { cloneHttps: `${bitbucketSiteUrl}/${name}.git`, cloneSsh: `git@bitbucket.org:${name}.git` }
  return { ...ref, owner, repo, url, ...cloneLinks }
}

export function pullRequestFromBitbucket(
  raw: BitbucketPullRequest,
  provider: ProviderReference,
  { currentAccount, projection }: { currentAccount?: ItemAccount; projection?: ReadProjection } = {},
): PullRequest {
  const { source, destination } = raw
  const participants = reviewParticipantsOf(raw) ?? []
  const updatedDate = new Date(raw.updated_on)
  const toReviewer = (participant: BitbucketParticipant) => {
    const state = reviewStateOf({ participated_on: null, ...participant })
    // Declining is the strongest way to ask for changes.
    const hasDeclined = raw.state === 'DECLINED' && raw.closed_by?.uuid === participant.user.uuid
    const isByAuthor = participant.user.uuid === raw.author?.uuid
    // Only of an approval is it the review's own time. Of others it is that of the last comment.
    const { approved, participated_on: submittedAt } = participant
    return {
      reviewer: accountOf(participant.user),
      state: hasDeclined && !isByAuthor ? ('CHANGES_REQUESTED' as const) : state,
      ...(approved && submittedAt && { reviewId: submittedAt, submittedAt }),
    }
  }
  const pullRequest: PullRequest = {
    type: 'pullrequest',
    provider: toProviderReference(provider),
    id: String(raw.id),
    nodeId: String(raw.id),
    number: raw.id,
    title: raw.title,
    url: raw.links.html.href,
    author: raw.author ? accountOf(raw.author) : undefined,
    repository: repositoryOf(destination.repository),
    state: toPullRequestState(providerStates[raw.state]),
    isDraft: raw.draft ?? false,
    body: raw.description,
    createdDate: new Date(raw.created_on),
    updatedDate,
    closedDate: raw.closed_by ? updatedDate : undefined,
    mergedDate: raw.state === 'MERGED' ? updatedDate : undefined,
    refs: {
      base: refOf(destination),
      head: refOf(source),
      isCrossRepository: source.repository?.uuid !== destination.repository.uuid,
    },
    reviewDecision: bitbucketReviewDecision(raw),
    reviewRequests: participants
      .filter(({ role }) => role === 'REVIEWER')
      .map(toReviewer)
      .filter(({ state }) => state === 'REVIEW_REQUESTED'),
    latestReviews: participants.filter(({ participated_on }) => participated_on).map(toReviewer),
    projection,
  }
  if (currentAccount) {
    // Nicknames are not unique, so only the id tells.
    pullRequest.authoredByMe = raw.author?.uuid === currentAccount.id
    setViewer(pullRequest, currentAccount)
  }
  return carryReadProvenance(pullRequest, raw)
}

export function issueFromBitbucket(
  raw: BitbucketIssue,
  provider: ProviderReference,
  projection?: ReadProjection,
): Issue {
  const closed = !openIssueStates.includes(raw.state)
  const { project } = raw.repository
  const issue: Issue = {
    type: 'issue',
    provider: toProviderReference(provider),
    id: String(raw.id),
    nodeId: String(raw.id),
    title: raw.title,
    url: raw.links.html.href,
    createdDate: new Date(raw.created_on),
    updatedDate: new Date(raw.updated_on ?? raw.created_on),
    closed,
    state: closed ? 'closed' : 'opened',
    author: raw.reporter ? accountOf(raw.reporter) : undefined,
    assignees: raw.assignee ? [accountOf(raw.assignee)] : [],
    repository: repositoryOf(raw.repository),
    thumbsUpCount: raw.votes,
    body: raw.content?.html,
    project: project && { id: project.uuid, name: project.name, resourceId: project.uuid, resourceName: project.name },
    projection,
  }
  return carryReadProvenance(issue, raw)
}

export function bitbucketEtagFields(
  raw: BitbucketPullRequest,
  includes: readonly string[] = [],
): PullRequestEtagFields {
  const fields: PullRequestEtagFields = {
    state: toPullRequestState(providerStates[raw.state]),
    isDraft: raw.draft ?? false,
    updatedDate: new Date(raw.updated_on),
    headSha: raw.source?.commit?.hash ?? '',
  }
  if (includes.includes('reviewDecision')) {
    if (!raw.participants || !raw.reviewers) {
      throw new Error(`Bitbucket returned pull request ${raw.id} without its participants or reviewers`)
    }
    fields.reviewDecision = bitbucketReviewDecision(raw)
  }
  return carryReadProvenance(fields, raw)
}
