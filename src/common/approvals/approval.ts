import type { ApprovalFacts } from './facts.ts'

/** What an agent can ask for through the workspace tools that a person has to approve. */
export const approvalKinds = [
  'task-update',
  'task-archive',
  'task-family',
  'session-start-mode',
  'session-send-prompt',
  'session-send-inbox',
  'session-rename',
  'session-archive',
  'setting-change',
  'task-file-detach',
  'task-note-restore',
  'task-resource-archive',
  'terminal-command',
  'terminal-stop',
  'worktree-delete',
  'sync-operation',
  'sync-apply',
  'sync-rollback',
  'sync-abort',
  'compose',
  'compose-apply',
  'compose-split',
  'compose-undo',
  'github-issue-delete',
  'browser-evaluate',
] as const
export type ApprovalKind = (typeof approvalKinds)[number]

export const approvalStatuses = ['pending', 'running', 'approved', 'denied', 'changed', 'expired', 'cancelled'] as const
export type ApprovalStatus = (typeof approvalStatuses)[number]
/** `changed`: approved, and yet not carried out as it was asked. */
export type SettledApprovalStatus = Exclude<ApprovalStatus, 'pending' | 'running'>

/** How much a request could do, from harmless to what cannot be taken back. */
export const approvalSeverities = ['normal', 'destructive'] as const
export type ApprovalSeverity = (typeof approvalSeverities)[number]

/** Approves requests of the same kind in advance: of the same session, or of all. */
export const approvalGrantScopes = ['session', 'always'] as const
export type ApprovalGrantScope = (typeof approvalGrantScopes)[number]

/** `allow-command`: agents may start this command from now on without asking. */
export type ApprovalChoice = 'allow-command'

/** An approval that waits for the person, or is being carried out, as pages list it. */
export interface PendingApproval {
  id: string
  status: 'pending' | 'running'
  kind: ApprovalKind
  facts: ApprovalFacts
  /** One English sentence, for where the facts can't be told. */
  summary: string
  requesterSessionId: string
  requesterSessionName: string
  requesterTaskId: string | null
  requesterTaskName: string | null
  /** ISO time. */
  createdAt: string
}

/** What became of a request, as pages are told. */
export interface ApprovalChange {
  approvalId: string
  requesterSessionId: string
  status: ApprovalStatus
  reason?: string
  /** The request was approved in advance, by this grant. */
  grant?: ApprovalGrantScope
}

/** Approves every request of a kind in advance, until the person takes it back. */
export interface AlwaysGrant {
  id: string
  scope: 'always'
  kind: ApprovalKind
  severity: ApprovalSeverity
  /** ISO times. */
  createdAt: string
  lastUsedAt?: string
  useCount: number
  /** The session in which the person gave the grant, as long as it is known. */
  createdFrom?: { sessionLabel: string; taskName?: string }
}

/** What became of a decision. `already-decided`: somebody else was faster. */
export type ApprovalAnswer =
  | { status: 'running' | 'approved' | 'denied' | 'already-decided' }
  | { status: 'expired' | 'changed'; reason?: string }
