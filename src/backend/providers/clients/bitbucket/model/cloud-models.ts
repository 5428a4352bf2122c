/** The pull requests and issues of Bitbucket Cloud as Orvane's own models, from the records that every read makes. */
import { toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { ProviderReference, ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { ProviderPullRequestRecord } from '#common/providers/provider-records.ts'
import type { PullRequestEtagFields } from '#backend/providers/integrations/frame/etag-fields.ts'
import {
  fromProviderPullRequest,
  type PullRequestMapOptions,
  setViewer,
  toMergeableState,
  toPullRequestState,
  toReviewDecision,
} from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import {
  mergeableState,
  providerStates,
  reviewDecisionOf,
  toBitbucketIssue,
  toBitbucketPullRequest,
} from './cloud-records.ts'
import type { BitbucketIssue, BitbucketPullRequest } from './cloud-wire.ts'

/** Nicknames are not unique, so only the id tells who wrote a pull request. */
export function toCloudPullRequest(
  record: ProviderPullRequestRecord,
  provider: ProviderReference,
  { currentAccount, ...options }: PullRequestMapOptions = {},
): PullRequest {
  const pullRequest = fromProviderPullRequest(record, provider, options)
  if (currentAccount) pullRequest.authoredByMe = record.author?.id === currentAccount.id
  if (currentAccount !== undefined) setViewer(pullRequest, currentAccount)
  return pullRequest
}

export const pullRequestFromBitbucket = (
  raw: BitbucketPullRequest,
  provider: ProviderReference,
  options?: PullRequestMapOptions,
): PullRequest => toCloudPullRequest(toBitbucketPullRequest(raw), provider, options)

export const issueFromBitbucket = (
  raw: BitbucketIssue,
  provider: ProviderReference,
  projection?: ReadProjection,
): Issue | undefined => toIssueShape(toBitbucketIssue(raw), provider, { projection })

export function bitbucketEtagFields(
  raw: BitbucketPullRequest,
  includes: readonly string[] = [],
): PullRequestEtagFields {
  if (includes.includes('reviewDecision') && !(raw.participants && raw.reviewers)) {
    throw new Error(`Bitbucket returned pull request ${raw.id} without its participants or reviewers`)
  }
  const fields: PullRequestEtagFields = {
    state: toPullRequestState(providerStates[raw.state]),
    isDraft: raw.draft ?? false,
    updatedDate: new Date(raw.updated_on),
    headSha: raw.source?.commit?.hash ?? '',
    mergeableState: toMergeableState(mergeableState),
    reviewDecision: toReviewDecision(reviewDecisionOf(raw)),
  }
  return carryReadProvenance(fields, raw)
}
