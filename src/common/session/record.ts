import type { SessionState, SessionStrategy } from './state.ts'

/** The snake-case codes by which a failed launch or stop travels. */
export const launchErrorCodes = [
  'account_unknown',
  'conversation_store_unrecorded',
  'terminal_stop_unconfirmed',
  'previous_process_running',
  'orbiter_identity_unknown',
  'session_link_lost',
  'worktree_missing',
  'resume_not_found',
  'resume_unavailable',
  'binary_missing',
  'incompatible_runtime',
  'orbiter_start_failed',
  'auth_failed',
  'spawn_failed',
] as const
export type LaunchErrorCode = (typeof launchErrorCodes)[number]

export interface SessionError {
  code: LaunchErrorCode | (string & {})
  message: string
  hostCode?: string
  hostMessage?: string
  provider?: string
  /** Details of a host process that did not start. */
  orbiter?: unknown
  hostBridged?: boolean
}

/**
 * A session as pages and tools see it. One shape for live, stored and observed sessions; what has no value is absent,
 * unless its type says null.
 */
export interface SessionRecord {
  id: string
  adapterId: string
  adapterName: string
  strategy: SessionStrategy
  accountId: string | null
  taskId?: string
  repoId: string
  worktreeId: string
  worktreePath: string
  homeKind?: 'folder' | 'task-folder' | (string & {})
  label: string
  state: SessionState
  /** Milliseconds. */
  lastStateChangeAt?: number
  createdAt: string
  lastActiveAt: string
  /** ISO times of the last prompt sent to the agent and of its last answer. */
  lastSentAt?: string
  lastReceivedAt?: string
  lastError?: SessionError
  lastStopReason?: string
  lastStoppedBy?: string
  sleptAt?: string
  stoppedAt?: string
  orbiterStatus?: { status: 'attached' | 'paused' }
  retrying?: unknown
  turnRetry?: PendingTurnRetry
  turnRetryEnded?: EndedTurnRetry
  /** Null when the session has no process; absent when that is unknown. */
  process?: { pid: number } | null
  external?: true
  externalSessionId?: string
  observed?: unknown
  conversationId?: string
  sourceSessionId?: string
  startedBySessionId?: string
  startedAs?: string
  archived: boolean
  unseen?: true
  uiOffer?: unknown
  authRecovered?: true
  promptCache?: unknown
  lastUsage?: unknown
  usage?: unknown
  overrides?: { mcpServers?: Record<string, boolean> }
  touchedWorktreeIds?: string[]
  inboxNews?: number
  inboxWakePausedAt?: string
  readsInbox?: boolean
  awaitingApproval?: string
  resumeSource?: ResumeSource
  preset?: unknown
  resumeSourceSelectionAvailable: boolean
  otherResumeCopyAvailable: boolean
  limitHeld?: true
  limitWaiting?: { releaseAt: number | null }
  lastAccountMove?: AccountMove
  limitOutcome?: LimitOutcome
  /** An imported session that has shown no history yet. */
  unconfirmedImport?: true
  resumableOnceWorktreeBack?: true
  /** The agent program's version, once it was asked. */
  cliVersion?: string
  /** A stop or a sleep is in flight. */
  windDown?: 'stopping' | 'sleeping'
}

export interface PendingTurnRetry {
  attempt: number
  nextAt?: number
  stillFailing?: boolean
  [member: string]: unknown
}

export interface EndedTurnRetry {
  reason: string
  tries: number
  at: string
  failure?: unknown
}

/** Where the stored copy of a conversation lies from which the session resumes. */
export type ResumeSource =
  | { version: 1; store: string; family: string }
  | { version: 2; store: string; family: string; filePath: string }

export interface AccountMove {
  fromAccountId: string | null
  toAccountId: string | null
  trigger: string
  limitAt?: number
  /** Milliseconds. */
  at: number
}

export interface LimitOutcome {
  kind: 'deciding' | 'waiting' | 'no-room' | 'ask' | 'moved' | 'deferred' | 'failed'
  limitAt: number
  at: number
  fromAccountId: string | null
  /** Milliseconds. */
  releaseAt?: number | null
  toAccountId?: string | null
  noOtherAccount?: boolean
  decidedBy?: string
  blockedBy?: string
}
