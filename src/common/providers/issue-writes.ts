import type { WriteRepository } from './pull-request-writes.ts'

/** An issue as the person saw it. A write to any other node is refused. */
export interface IssueWriteIdentity extends WriteRepository {
  number: number
  expectedNodeId: string
}

export type IssueWriteInput =
  | (WriteRepository & { action: 'create'; title: string; body?: string })
  | (IssueWriteIdentity & { action: 'edit'; title?: string; body?: string })
  | (IssueWriteIdentity & { action: 'set-state'; state: 'open' })
  | (IssueWriteIdentity & { action: 'set-state'; state: 'closed'; reason: 'completed' | 'not_planned' })
  | (IssueWriteIdentity & { action: 'delete' })
  /** Changes nothing: reads the issue that has this number now. */
  | (WriteRepository & { action: 'read'; number: number })
  /** Changes nothing: finds the issue as a write would, and with an `intent` checks the right to do that. */
  | (IssueWriteIdentity & { action: 'resolve'; intent?: 'delete' })

export interface IssueWriteRecord extends WriteRepository {
  number: number
  nodeId: string
  url: string
  title: string
  body: string
  state: 'open' | 'closed'
  /** Why a closed issue was closed, in lower case: `completed`, `not_planned`, `duplicate`. */
  stateReason?: string
  closedAt?: string
  updatedAt: string
}

export type IssueWriteFailure =
  | 'invalid-input'
  | 'not-found'
  | 'forbidden'
  | 'no-connection'
  | 'rate-limit'
  | 'unsupported'
  | 'unknown'

export interface IssueWriteRefusal {
  ok: false
  reason: IssueWriteFailure
  /** Says for certain that nothing was sent. */
  mutationDispatched?: false
}

/** What a write came to. For a deletion, `issue` is the issue as it stood just before. */
export type IssueWriteResult =
  | { ok: true; issue: IssueWriteRecord; deletedFromDifferentRepository?: true }
  | IssueWriteRefusal
