import type { LaunchObstacle } from '#common/agents/launch-wait.ts'
import type { AgentRetry } from '#common/agents/retry-notice.ts'
import type { AgentAuthMethod } from '#common/records/agent-auth-method.ts'
import type { AcpSessionUpdate, SessionConfigOption } from './acp.ts'
import type { ExposedAttention } from './attention.ts'
import type { LaunchOverrides, SessionPreset } from './start-request.ts'
import type { SessionState, SessionStrategy } from './state.ts'
import type { TerminalPromptDelivery } from './terminal-prompt.ts'
import type { ShownObservation } from './observed-settings.ts'
import type { PromptCacheReading } from './prompt-cache.ts'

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
  'not_ready',
  'spawn_failed',
] as const
export type LaunchErrorCode = (typeof launchErrorCodes)[number]

export interface SessionError {
  code: LaunchErrorCode | (string & {})
  message: string
  hostCode?: string
  hostMessage?: string
  provider?: string
  /** The gateway or cloud that answered with the host code `model_unavailable`. */
  modelRoute?: AgentAuthMethod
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
  /** `panel`: a chat of the docked assistant. */
  scope?: 'panel'
  repoId: string
  worktreeId: string
  worktreePath: string
  homeKind?: 'folder' | 'task-folder' | (string & {})
  label: string
  /**
   * The present state. A session without a live object is `terminated`, `errored`, `spawning` while its agent is found
   * again, else `disconnected`.
   */
  state: SessionState
  /** What a session without a live object was doing last. */
  lastState?: SessionState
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
  /** The agent itself tries a failed request again. */
  retrying?: AgentRetry
  turnRetry?: PendingTurnRetry
  turnRetryEnded?: EndedTurnRetry
  /** What has to come before the agent can start. */
  launchObstacles?: readonly LaunchObstacle[]
  /** A stop or a sleep is in flight. */
  stopping?: true
  archiving?: true
  /** The agent is taken up again after its link broke. */
  recoveryPhase?: 'reconnecting'

  /** What waits for the user, oldest first. */
  pendingRequests?: ExposedAttention[]
  /** How many more there are that are not listed. */
  morePendingRequests?: number
  /** What an agent in a terminal is blocked on. */
  blockedOn?: {
    kind: 'program' | ExposedAttention['kind']
    reason?: string
    requestId?: string
    app?: string
    message?: string
  }
  /** The tool call that holds the current plan. */
  planSourceId?: string
  /** Work that goes on beside the turn. */
  backgroundTasks?: BackgroundTask[]
  /** The session's last rest was no news. */
  quietLanding?: true
  /** Nobody can tell whether the agent in the terminal is at work. */
  activityUnconfirmed?: true
  /** Why the agent in the terminal is followed by its output alone, although it has hooks. */
  hookRefusal?: string
  /** Where the agent in the terminal works now, seen from its worktree. */
  folderPlacement?: 'root' | 'inside' | 'outside'
  terminalId?: string
  /** The staged prompt of an agent in a terminal. */
  terminalPromptDelivery?: TerminalPromptDelivery

  /** The options as the agent offers and has them; only of live sessions. */
  configOptions?: SessionConfigOption[]
  availableModes?: AgentMode[]
  currentModeId?: string

  /** Null when the session has no process; absent when that is unknown. */
  process?: { pid: number } | null
  external?: true
  externalSessionId?: string
  observed?: ShownObservation
  conversationId?: string
  sourceSessionId?: string
  startedBySessionId?: string
  startedAs?: string
  archived: boolean
  unseen?: true
  /** The person settles it once; nothing in Orvane makes one so far. */
  uiOffer?: { offerId: string }
  authRecovered?: true
  promptCache?: PromptCacheReading
  /** The last `usage_update`, of a session without a live one. */
  lastUsage?: AcpSessionUpdate
  usage?: AcpSessionUpdate
  /**
   * The overrides of the launch. A live session has only the MCP switches here: everything else stands in its options.
   */
  overrides?: LaunchOverrides
  touchedWorktreeIds?: string[]
  inboxNews?: number
  inboxWakePausedAt?: string
  readsInbox?: boolean
  awaitingApproval?: string
  resumeSource?: ResumeSource
  preset?: SessionPreset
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
}

export interface BackgroundTask {
  taskId: string
  description: string
}

/** A mode of an agent, as the Agent Client Protocol gives it. */
export interface AgentMode {
  id: string
  name: string
  description?: string | null
}

/** A failed turn is tried again after a while. */
export interface PendingTurnRetry {
  phase: 'pending'
  /** The number of the try, from 1. */
  attempt: number
  maxAttempts: number
  /** ISO time. */
  nextRetryAt: string
  /** The family of the failure. */
  kind?: string
  /** The request has failed often enough to tell the user. */
  stillFailing?: boolean
}

export interface EndedTurnRetry {
  reason: 'exhausted' | 'stopped' | 'restart' | 'limit' | 'message'
  tries: number
  /** ISO time. */
  at: string
  /** The family of the failure. */
  failure?: string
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
