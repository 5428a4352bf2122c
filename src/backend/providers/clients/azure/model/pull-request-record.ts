/*
 * Maps a pull request as Azure DevOps sends it to the provider-neutral record. State, merge state,
 * last change and review decision come from the shared rules, while addresses and participants
 * come from their own helpers. The model mapper builds on this record, and the change-detection
 * fields build on that model, so a change here reaches both.
 */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { ProviderPullRequestRecord, ProviderPullRequestRepository } from '#common/providers/provider-records.ts'
import { repositoryWebUrl } from './addresses.ts'
import { toParticipantRecord } from './identities.ts'
import {
  lastChangeOf,
  mergeableStateOf,
  reviewDecisionOf,
  reviewStateOf,
  shortRefName,
  stateOfPullRequest,
} from './pull-request-rules.ts'
import type { AzureProjectRef, AzurePullRequest } from './wire.ts'

/** The clone addresses of repositories, by id. */
export type RemoteInfoByRepoId = ReadonlyMap<string, ProviderPullRequestRepository['remoteInfo']>

/**
 * Without a ref name there is no ref at all; with a name but no merge commit, the ref stays and
 * only its `oid` is null.
 */
const toRef = (name: string | undefined, commit: { commitId: string } | undefined) =>
  name === undefined ? null : { name: shortRefName(name), oid: commit?.commitId ?? null }

/**
 * `baseUrl` comes before `namespace`, the reverse of `toAzurePullRequestModel`. Both are strings,
 * so the compiler won't notice a swap.
 */
export function toAzurePullRequestRecord(
  raw: AzurePullRequest,
  baseUrl: string,
  namespace: string,
  remoteInfo?: RemoteInfoByRepoId,
): ProviderPullRequestRecord {
  // A fork's repository may come without its project, which then stays undefined. Clone addresses
  // are null unless the caller passes a map that holds this id.
  const toRepository = ({ id, name, project }: { id: string; name: string; project?: AzureProjectRef }) => ({
    id,
    name,
    project: project?.name,
    owner: { login: namespace },
    remoteInfo: remoteInfo?.get(id) ?? null,
  })
  const { repository, pullRequestId } = raw
  // Worked out before the record because `mergedDate` depends on it. A completed pull request gets
  // its closing date as both `closedDate` and `mergedDate`; an abandoned one gets only
  // `closedDate`.
  const state = stateOfPullRequest(raw)
  const closedDate = raw.closedDate ? new Date(raw.closedDate) : null
  // Null marks what is not read from the raw pull request, such as counts of comments or files, so
  // that it isn't mistaken for zero. Without a fork, head and base are the same repository.
  const record: ProviderPullRequestRecord = {
    id: String(pullRequestId),
    number: pullRequestId,
    title: raw.title,
    description: raw.description ?? null,
    state,
    isDraft: raw.isDraft ?? false,
    commentCount: null,
    upvoteCount: null,
    author: toParticipantRecord(raw.createdBy),
    createdDate: new Date(raw.creationDate),
    updatedDate: lastChangeOf(raw),
    closedDate,
    mergedDate: state === 'MERGED' ? closedDate : null,
    repository: toRepository(repository),
    headRepository: toRepository(raw.forkSource?.repository ?? repository),
    isCrossRepository: Boolean(raw.forkSource),
    baseRef: toRef(raw.targetRefName, raw.lastMergeTargetCommit),
    headRef: toRef(raw.sourceRefName, raw.lastMergeSourceCommit),
    headCommit: { buildStatuses: null },
    url: `${repositoryWebUrl(baseUrl, namespace, repository.project.name, repository.name)}/pullrequest/${pullRequestId}`,
    assignees: null,
    reviews: (raw.reviewers ?? []).map((reviewer) => ({
      reviewer: toParticipantRecord(reviewer),
      state: reviewStateOf(reviewer),
      isRequired: reviewer.isRequired ?? false,
    })),
    reviewDecision: reviewDecisionOf(raw),
    additions: null,
    deletions: null,
    fileCount: null,
    commitCount: null,
    mergeableState: mergeableStateOf(raw),
    permissions: null,
    labels: (raw.labels ?? []).map(({ id, name }) => ({ id, name, color: null, description: null })),
  }
  return carryReadProvenance(record, raw)
}
