import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import type { JsonRecord } from '#common/json/read.ts'
import type { BackgroundWorkEntry } from '#backend/agents/sessions/tracking/background-work.ts'

/** Which session of Orvane started the program, and in which of its runs. */
export interface HookOrigin {
  originId: string
  clientRunId?: string
}

/** One hook event in the program's own words, whatever program sent it. A text that was not sent is empty. */
export interface NativeHookEvent {
  /** The program's id of its conversation. */
  sessionId: string
  providerId: string
  /** The program's name for the event. */
  event: string
  cwd: string
  matchedWorkspacePath: string
  toolName?: string
  agentId?: string
  agentType?: string
  source?: string
  model?: string
  reason?: string
  notificationType?: string
  updatedAt: string
  subagents: unknown[]
  /** All that the program gave its hook. */
  hookInput: JsonRecord
  prompt?: string
  /** The id of the program's process. A hook command can't know it: its parent is often a shell. */
  pid?: number
  turn?: { id: string } | null
  origin?: HookOrigin
  /** Its id stays the same when the relay sends an event again. */
  delivery?: { id: string }
}

export type BackgroundCensus =
  | { authoritative: true; census: BackgroundWorkEntry[] }
  | { authoritative: false; count: number }

export interface HookQuestion {
  question: string
  header?: string
  options: { label: string; description: string }[]
  multiSelect: boolean
}

/** What every hook event may tell of the program. */
export interface HookEventFacts {
  /** The program's id of its conversation. */
  sessionId: string
  cwd?: string
  pid?: number
  /** The sub-agent that the event is about; absent for the main agent. */
  agentId?: string
  transcriptPath?: string
  /** The mode that the program is in. */
  permissionMode?: string
  origin?: HookOrigin
  delivery?: { id: string }
  /** Set by the hook server: the event came sealed, from this native hook run. */
  nativeRunId?: string
}

export interface TurnFailure {
  /** The program's word for the failure; `session_limit` when the plan's usage is spent. */
  hostCode: string
  message: string
  data?: unknown
}

export interface PermissionRequestSignal {
  type: 'permission_request'
  requestId: string
  toolName: string
  toolInput: unknown
  toolUseId?: string
  permissionSuggestions?: PermissionSuggestion[]
  /** Only `prompt_resolved` ends this request; other events of the turn don't. */
  endsOnlyByRequest?: true
}

export interface AgentQuestionSignal {
  type: 'agent_question'
  requestId: string
  questions: HookQuestion[]
  originalToolInput: unknown
  /**
   * `permission`: the tool is allowed, with the answers in its input. `denial`: the tool is refused, with the answers as
   * the reason. `terminal`: only the program's own dialog takes the answer.
   */
  answerVia: 'permission' | 'denial' | 'terminal'
}

export type HookSignal =
  | { type: 'session_start'; source?: string; model?: string }
  | { type: 'session_end'; reason?: string }
  | { type: 'prompt_submitted'; prompt: string }
  /** The turn goes on. */
  | { type: 'activity'; toolName?: string; toolUse?: { phase: 'began' | 'ended'; id?: string; input?: unknown } }
  /** The program is alive; nothing else follows from the event. */
  | { type: 'heartbeat' }
  /** The turn has ended. */
  | { type: 'idle'; failure?: TurnFailure; cancelled?: true; background?: BackgroundCensus }
  | { type: 'turn_interrupted' }
  /** The turn will end as failed. */
  | { type: 'turn_failure_noted'; failure: TurnFailure }
  | PermissionRequestSignal
  | AgentQuestionSignal
  /** A question for whose answer the turn doesn't wait. */
  | { type: 'question_notice'; requestId: string; questions: HookQuestion[] }
  | { type: 'prompt_resolved'; requestId: string }
  | { type: 'permission_denied'; toolName?: string; toolUseId?: string }
  | { type: 'subagent_start'; agentType?: string }
  | { type: 'subagent_stop'; background?: BackgroundCensus }
  | { type: 'teammate_idle'; teammateName?: string }
  | { type: 'model_request'; outcome: 'completed' | 'failed' | 'cancelled'; retryKind?: string }

/** A hook event as services act on it. */
export type TerminalHookSignal = HookEventFacts & HookSignal
