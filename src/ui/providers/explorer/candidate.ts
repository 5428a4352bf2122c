import type { IssueStateCategory } from '#common/providers/provider-records.ts'
import type { ProviderIssueRow, ProviderPullRequestRow, PullRequestHeadRepository } from '#common/providers/rows.ts'
import type { LinkAttachment } from '#common/tasks/resource-changes.ts'

/** The item that a row stands for, as the preview shows it. */
export type CandidatePreview = { type: 'pr'; item: ProviderPullRequestRow } | { type: 'issue'; item: ProviderIssueRow }

/** An issue or a pull request that can be picked. */
export interface ExplorerCandidate {
  /** The provider's id, a colon and the item's address. */
  key: string
  kind: 'pr' | 'issue'
  url: string
  /** `#12` of a pull request, and what its host calls an issue. */
  identifier: string
  title: string
  /** The provider's name. */
  meta: string
  /** A tracker's states have free names, so their category says what they mean. */
  status: { token: string; category?: IssueStateCategory }
  /** What ties the item to a task. */
  input: LinkAttachment
  preview: CandidatePreview
  repoName?: string
  repoOwner?: string
  repoHost?: string
  headBranch?: string
  headRepo?: PullRequestHeadRepository
  baseBranch?: string
  updatedAt?: string
}
