/** Writes to GitHub as pages and tools ask for them, and what they are told. */
import type { IssueWriteFailure, IssueWriteIdentity, IssueWriteInput, IssueWriteResult } from './issue-writes.ts'
import type {
  PullRequestWriteInput,
  PullRequestWriteRecord,
  PullRequestWriteRefusal,
  PullRequestWriteStatus,
  WriteRepository,
} from './pull-request-writes.ts'

/** The repository, and the connection that acts in it. */
export interface WriteTarget extends WriteRepository {
  providerId: 'github' | 'githubEnterprise'
  connectionId: string
  /** The host of GitHub Enterprise, or the address at which the person saw the item. */
  domain?: string
  /** The account that the connection must belong to. GitHub Enterprise requires it. */
  expectedLogin?: string
}

export type PullRequestWriteRequest = WriteTarget & PullRequestWriteInput

/** `pullRequest` is left out when the account or the connection changed during the write. */
export type PullRequestWriteAnswer =
  | { ok: true; status: PullRequestWriteStatus; pullRequest?: PullRequestWriteRecord }
  | PullRequestWriteRefusal

export type IssueWriteRequest = WriteTarget & Exclude<IssueWriteInput, { action: 'delete' | 'read' | 'resolve' }>

export type IssueDeleteRequest = WriteTarget & IssueWriteIdentity & { confirmed?: boolean }

export type IssueWriteAnswer =
  | Extract<IssueWriteResult, { ok: true }>
  | {
      ok: false
      reason: IssueWriteFailure | 'confirmation-required'
      /** The write may have reached the host. */
      applied?: 'maybe'
      /** Nothing was sent to the host. */
      mutationDispatched?: false
      /** The write succeeded, for an account that is no longer the signed-in one. */
      supersededWrite?: true
      deletedNodeId?: string
    }
