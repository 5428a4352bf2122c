import { isText } from '#common/json/checks.ts'
import {
  type PullRequestEtagFields,
  pullRequestEtagFieldsOf,
} from '#backend/providers/integrations/frame/etag-fields.ts'
import type { ProviderReference, ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import { fromProviderPullRequest } from '#backend/providers/integrations/git-host/pull-request-mapper.ts'
import { azureCloudUrl, repositoryWebUrl } from './addresses.ts'
import { toAzurePullRequestRecord } from './pull-request-record.ts'
import type { AzurePullRequest } from './wire.ts'

export interface RepositoryUrls {
  url: string
  cloneHttps: string | undefined
}

/** `forkHead` holds the addresses of the fork that the pull request comes from, which Azure does not send with it. */
export function toAzurePullRequestModel(
  raw: AzurePullRequest,
  provider: ProviderReference,
  organization: string,
  webBaseUrl: string,
  forkHead?: RepositoryUrls,
  projection?: ReadProjection,
): PullRequest {
  const { project, name } = raw.repository
  const pullRequest = fromProviderPullRequest(toAzurePullRequestRecord(raw, webBaseUrl, organization), provider, {
    project: { id: project.id, name: project.name, resourceId: '', resourceName: organization },
    projection,
  })
  const url = repositoryWebUrl(webBaseUrl, organization, project.name, name)
  const own: RepositoryUrls = { url, cloneHttps: url }
  if (pullRequest.refs) {
    Object.assign(pullRequest.refs.base, own)
    Object.assign(pullRequest.refs.head, raw.forkSource ? forkHead : own)
  }
  return pullRequest
}

/**
 * The fields by which a change is noticed. Azure has no cheaper form of a pull request, so they come from its model and
 * can't disagree with it.
 */
export function toAzurePullRequestEtagFields(
  raw: AzurePullRequest,
  provider: ProviderReference,
  includes: readonly string[],
): PullRequestEtagFields {
  const isWhole =
    [raw.pullRequestId, raw.createdBy, raw.repository?.project].every(Boolean) &&
    [raw.lastMergeSourceCommit, raw.lastMergeTargetCommit].every(Boolean) &&
    Array.isArray(raw.reviewers) &&
    raw.reviewers.every(Boolean) &&
    [raw.url, raw.sourceRefName, raw.targetRefName].every(isText)
  if (!isWhole) throw new Error(`Azure DevOps returned pull request ${raw.pullRequestId} without a field it maps`)

  // No address is part of the fields.
  const model = toAzurePullRequestModel(raw, provider, '-', azureCloudUrl)
  const { state, isDraft, updatedDate, headSha, revision, mergeableState, reviewDecision } =
    pullRequestEtagFieldsOf(model)
  const fields: PullRequestEtagFields = {
    state,
    isDraft,
    updatedDate,
    headSha,
    revision,
    ...(includes.includes('mergeable') && { mergeableState }),
    ...(includes.includes('reviewDecision') && { reviewDecision }),
  }
  return carryReadProvenance(fields, raw)
}
