/** Types for what Azure DevOps sends, as far as Orvane reads it. Enumerations travel as words, and dates as text. */

export interface AzureList<T> {
  count?: number
  value: T[]
}

export interface AzureIdentityRef {
  id: string
  displayName?: string
  uniqueName?: string
  url?: string
  imageUrl?: string
  _links?: { avatar?: { href?: string } }
}

export interface AzureReviewer extends AzureIdentityRef {
  /**
   * The reviewer's verdict: 10 approved, 5 approved with suggestions, 0 no vote, -5 waiting for the author, -10
   * rejected.
   */
  vote?: number
  isRequired?: boolean
  /** Whether the reviewer is a team or a group. */
  isContainer?: boolean
}

export interface AzureProjectRef {
  id: string
  name: string
}

export interface AzureRepository {
  id: string
  name: string
  project: AzureProjectRef
  defaultBranch?: string
  isFork?: boolean
  isDisabled?: boolean
  remoteUrl?: string
  sshUrl?: string
  webUrl?: string
  parentRepository?: { id: string; name?: string; project?: AzureProjectRef }
}

export type AzurePullRequestStatus = 'active' | 'notSet' | 'completed' | 'abandoned'

export type AzureMergeStatus = 'notSet' | 'queued' | 'conflicts' | 'succeeded' | 'rejectedByPolicy' | 'failure'

export interface AzurePullRequest {
  pullRequestId: number
  title: string
  description?: string
  status: AzurePullRequestStatus
  isDraft?: boolean
  creationDate: string
  closedDate?: string
  mergeStatus?: AzureMergeStatus
  createdBy: AzureIdentityRef
  reviewers?: AzureReviewer[]
  repository: AzureRepository
  forkSource?: { repository: { id: string; name: string; project?: AzureProjectRef } }
  sourceRefName?: string
  targetRefName?: string
  lastMergeSourceCommit?: { commitId: string }
  lastMergeTargetCommit?: { commitId: string }
  labels?: { id: string; name: string }[]
  /** The address in the REST API, not the web page. */
  url: string
}

/**
 * Fields by their reference names, such as `System.Title`. Every process can add fields, so their values are unknown.
 */
export type AzureWorkItemFields = Record<string, unknown>

export interface AzureWorkItem {
  id: number
  fields: AzureWorkItemFields
  _links?: { html?: { href?: string } }
}

export interface AzureCommit {
  commitId: string
  author?: { name?: string; email?: string; imageUrl?: string }
}

export interface AzureConnectionUser {
  id: string
  providerDisplayName?: string
  emailAddress?: string
  properties?: { Account?: { $value?: string } }
}

export interface AzureConnectionData {
  authenticatedUser?: AzureConnectionUser
  authorizedUser?: AzureConnectionUser
  instanceId?: string
  webApplicationRelativeDirectory?: string
}

export interface AzureWiqlAnswer {
  asOf?: string
  workItems?: { id: number }[]
}

export interface AzureThread {
  id: number
  isDeleted?: boolean
  /** Present for comments on a file or a line. */
  threadContext?: unknown
  comments?: {
    id: number
    author?: AzureIdentityRef
    content?: string
    commentType?: string
    isDeleted?: boolean
    publishedDate?: string
  }[]
}
