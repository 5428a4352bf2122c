import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { AcpSessionUpdate, PermissionOption, StopReason, ToolCallUpdate } from './acp.ts'
import type { PromptAttachment } from './attachments.ts'
import type { QuotaHold } from './pending-prompts.ts'
import type { SessionState } from './state.ts'

/**
 * One entry of a session's update log: what the transcript is built from, live and after a restart alike.
 * Stored as JSON. Logs outlive versions, so readers accept unknown members and pass over unknown kinds.
 */
export type SessionUpdate =
  | UserPromptUpdate
  | PromptQueuedUpdate
  | PromptsHeldUpdate
  | PromptDroppedUpdate
  | PermissionRequestUpdate
  | PermissionResolvedUpdate
  | ElicitationRequestUpdate
  | ElicitationResolvedUpdate
  | StatusUpdate
  | ErrorUpdate
  | TurnCompleteUpdate
  | TurnClosedUpdate
  | SharedContextUpdate
  | AgentUpdate

export interface UserPromptUpdate {
  type: 'user_prompt'
  promptId?: string
  text: string
  attachments?: PromptAttachment[]
  /** Absent when the person wrote it. */
  origin?: SessionOrigin
  /** Handed over into a turn that was already running. */
  steered?: boolean
  /** The prompt approves the plan that the agent proposed. */
  approvesPlan?: boolean
}

export interface PromptQueuedUpdate {
  type: 'prompt_queued'
  promptId: string
  text?: string
  attachments?: PromptAttachment[]
  origin?: SessionOrigin
  quotaHold?: QuotaHold
  limitContinue?: true
  turnRetry?: { attempt: number }
  waitsForTurnEnd?: true
}

export interface PromptsHeldUpdate {
  type: 'prompts_held'
  promptIds: string[]
  /** Why they were not sent. */
  detail: PromptHoldDetail
}

export interface PromptHoldDetail {
  message: string
  restoreId?: string
  /** The held prompts go with the person's next prompt, unless they are taken back before. */
  untilNextPrompt?: true
  /** The held prompts also go with the next start of the agent, which the account's sign-in allows. */
  untilSignIn?: true
  [member: string]: unknown
}

export interface PromptDroppedUpdate {
  type: 'prompt_dropped'
  promptId: string
  /** Why, for example `delivered`, `removed`, `error`, `subagent-gone`. */
  reason: string
}

export interface PermissionRequestUpdate {
  type: 'permission_request'
  requestId: string
  toolCall: ToolCallUpdate
  options: PermissionOption[]
  _meta?: Record<string, unknown> | null
}

export interface PermissionResolvedUpdate {
  type: 'permission_resolved'
  requestId: string
  optionId?: string
  /** `abandoned`: the request was dropped without an answer. */
  outcome?: 'abandoned' | 'cancelled'
}

export interface ElicitationRequestUpdate {
  type: 'elicitation_request'
  requestId: string
  toolCallId?: string
  message: string
  /** The form that the agent asks to have filled in, as the protocol gives it. */
  requestedSchema?: unknown
  [member: string]: unknown
}

export interface ElicitationResolvedUpdate {
  type: 'elicitation_resolved'
  requestId: string
  outcome: 'answered' | 'declined' | 'cancelled' | 'abandoned'
  answers?: Record<string, unknown>
}

export interface StatusUpdate {
  type: 'status'
  state: SessionState
  message?: string
  notice?: SessionNotice
}

export type SessionNotice =
  | { kind: 'inbox_wake'; unread: number }
  | { kind: 'limit_continue' }
  | { kind: 'turn_retry'; [member: string]: unknown }
  | { kind: 'turn_retry_armed'; [member: string]: unknown }
  | { kind: 'turn_retry_ended'; reason: string; tries: number; at: string; failure?: unknown }
  | {
      kind: 'account_moved'
      trigger: 'automatic' | 'user' | (string & {})
      fromAccountId: string | null
      toAccountId: string | null
    }
  | { kind: 'mode_lowered_by_org'; org: string; level: string; agent: string; from: string; to: string }
  | { kind: 'mode_lowering_failed_by_org'; org: string; level: string; agent: string; from: string }
  | { kind: 'mcp_reapply_declined_by_org'; org: string; level: string }
  | { kind: 'turn_model_changed'; from: string; to: string }
  | { kind: 'turn_keeps_mode'; agent: string; mode: string }
  | { kind: 'attachment_missing_at_send'; name: string }
  | { kind: 'launch_pick_refused'; setting: string; value: string }
  | { kind: 'elicitation_declined' }
  | { kind: 'conversation_forgotten' }

export interface ErrorUpdate {
  type: 'error'
  message: string
  /** What the process that hosts the agent said of it. */
  hostMessage?: string
  [member: string]: unknown
}

export interface TurnCompleteUpdate {
  type: 'turn_complete'
  stopReason: StopReason | (string & {})
}

/** Closes a turn (or the whole process) that reported no completion of its own. */
export interface TurnClosedUpdate {
  type: 'turn_closed'
  scope: 'turn' | 'process'
  outcome: TurnOutcome
}

export type TurnOutcome = 'completed' | 'interrupted' | 'failed'

export interface SharedContextUpdate {
  type: 'shared_context_update'
  items: SharedContextItem[]
  removedIds: string[]
}

export interface SharedContextItem {
  id: string
  title: string
  type: string
  content?: string
  [member: string]: unknown
}

export interface AgentUpdate {
  type: 'session_update'
  update: AcpSessionUpdate
}
