/*
 * Turns a cloud pull request into the application's model, and reduces a raw answer to the fields
 * for an etag. The first path starts from a provider record, leaves the mapping to the shared
 * mapper and then adds what depends on the current account. The second starts from the wire form
 * and takes its state table and review decision from the cloud records.
 */
import type { ProviderReference } from '#common/providers/models/item-parts.ts'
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
import { mergeableState, providerStates, reviewDecisionOf } from './cloud-records.ts'
import type { BitbucketPullRequest } from './cloud-wire.ts'

/** Makes a pull request of Orvane's model. Nicknames are not unique, so only the id tells who wrote it. */
export function toCloudPullRequest(
  record: ProviderPullRequestRecord,
  provider: ProviderReference,
  { currentAccount, ...options }: PullRequestMapOptions = {},
): PullRequest {
  // `currentAccount` is kept out of the options passed on, because the two lines below apply it to
  // the finished model.
  const pullRequest = fromProviderPullRequest(record, provider, options)
  // Undefined leaves the model as the mapper made it. Null still reaches `setViewer`, but doesn't
  // touch `authoredByMe`.
  if (currentAccount) pullRequest.authoredByMe = record.author?.id === currentAccount.id
  if (currentAccount !== undefined) setViewer(pullRequest, currentAccount)
  return pullRequest
}

export function bitbucketEtagFields(
  raw: BitbucketPullRequest,
  includes: readonly string[] = [],
): PullRequestEtagFields {
  // Without these lists `reviewDecisionOf` could still return a value, and missing data would look
  // like a real decision. Empty lists pass, since an empty array is truthy.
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
