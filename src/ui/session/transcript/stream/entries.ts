import type {
  ContentBlock,
  PermissionOption,
  PlanEntry,
  ToolCallContent,
  ToolCallLocation,
  ToolCallStatus,
  ToolCallUpdate,
  ToolKind,
} from '#common/session/acp.ts'
import type { PublishAction } from '#common/agents/artifact-input.ts'
import type { ArtifactResult } from '#common/agents/artifact-result.ts'
import type { SessionOrigin } from '#common/records/session-origin.ts'
import type { AnswerLimits, NumberKind } from '#common/session/answer-limits.ts'
import type { SessionNotice, SharedContextItem } from '#common/session/updates.ts'
import type { TurnRetryOutage } from './turn-retry/outage.ts'

/** One row of a session's transcript. */
export type TranscriptEntry =
  | UserEntry
  | AssistantEntry
  | ThoughtEntry
  | ToolCallEntry
  | PlanEntriesEntry
  | SystemEntry
  | CompactionEntry
  | SharedContextEntry
  | PermissionRequestEntry
  | ElicitationRequestEntry

interface Entry<Kind extends string> {
  type: Kind
  /** Unique in the transcript. The id is the same whether the row came live or from the history. */
  id: string
  sessionId: string
  /** The ISO 8601 time of the update that made the row. */
  timestamp?: string
  /** The tool call that started the subagent to which the row belongs. */
  parentToolCallId?: string
  /** The number of the update that made the row. */
  sourceSeq?: number
  /** The number of a later update that brought an older row into the loaded part of the history. */
  touchSeq?: number
}

/** The number by which a row is placed among the history's pages and the anchors of links. */
export const rowSeqOf = ({ touchSeq, sourceSeq }: TranscriptEntry): number | undefined => touchSeq ?? sourceSeq

export interface UserEntry extends Entry<'user'> {
  content: string
  attachments?: MessageAttachment[]
  promptId?: string
  /** Who sent the prompt; absent when the person wrote it. */
  origin?: SessionOrigin
  /** The prompt was sent while a turn was running. */
  steered?: boolean
}

export interface MessageAttachment {
  name: string
  mimeType?: string
  /** The file's path on the back end's computer. */
  path?: string
  /** The content in Base64, for files that the agent's own record of the conversation contains. */
  data?: string
}

export interface AssistantEntry extends Entry<'assistant'>, AssistantContent {}

export interface AssistantContent {
  content: ContentBlock[]
  /** The agent's ids of the first and last message that the text came from. */
  firstSourceMessageId?: string
  lastSourceMessageId?: string
  sourceSeq?: number
  completedAt?: string
  /** The next text begins a new paragraph, even if it starts without line breaks. */
  pendingParagraphStart?: boolean
}

/** The reply that the agent is writing. */
export interface AssistantDraft extends AssistantContent {
  id: string
  sessionId: string
  timestamp?: string
}

/** The text of the reply that is being written, for the row with the same id. */
export interface StreamingPreview {
  id: string
  content: ContentBlock[]
}

export interface ThoughtEntry extends Entry<'thought'> {
  text: string
}

export interface ToolCallEntry extends Entry<'tool_call'>, ToolCallFacts {
  title: string
  status: ToolCallStatus
  /** The ISO 8601 time at which the call ended. */
  completedAt?: string
  /** The agent left the call open, so the transcript has set its final status. */
  settledSynthetically?: true
}

/** What the agent reports about a tool call. */
export interface ToolCallFacts {
  toolCallId: string
  name?: string
  kind?: ToolKind
  rawInput?: unknown
  rawOutput?: unknown
  /** The call's whole terminal output so far. */
  terminalOutput?: string
  exitCode?: number
  /** The size of an output that was too large to keep. */
  outputTooLargeBytes?: number
  content?: ToolCallContent[]
  locations?: ToolCallLocation[]
  /** The call has started a subagent. */
  isSubagent?: boolean
  /** The call that started the subagent in which this one runs. */
  parentToolCallId?: string
  /** The call was interrupted by the end of its turn. */
  interrupted?: boolean
  /** The id of the background work that the call has started. */
  backgroundTaskId?: string
  /** The subagent accepts messages. */
  subagentAddressable?: true
  subagentStandard?: boolean
  subagentCancellable?: boolean
  subagentFailure?: string
  monitorTaskId?: string
  /** The name of the called tool, if it is one of those that Orvane offers to agents. */
  workspaceTool?: string
  /** For calls that publish or delete an artifact. */
  artifact?: ArtifactCall
}

export interface ArtifactCall {
  toolName: string
  input: PublishAction
  /** Null until the agent has reported the result. */
  result: ArtifactResult | null
}

/** The agent's list of planned steps. */
export interface PlanEntriesEntry extends Entry<'plan'> {
  entries: PlanEntry[]
}

export interface SystemEntry extends Entry<'system'> {
  /** The text in English. When there is a record beside it, that is shown in the person's language instead. */
  content: string
  notice?: SessionNotice | AgentNotice
  turnRetryOutage?: TurnRetryOutage
  accountMove?: Extract<SessionNotice, { kind: 'account_moved' }>
}

/** A message from the agent itself to the person. The row's `content` is its title. */
export interface AgentNotice {
  kind: 'agent'
  severity: string
  description?: string
}

export interface CompactionEntry extends Entry<'compaction'> {
  compactionId: string
  status: 'in_progress' | 'completed' | 'failed' | 'cancelled' | (string & {})
  summary: string
  error?: string
}

export interface SharedContextEntry extends Entry<'shared_context'> {
  items: SharedContextItem[]
  removedIds: string[]
}

export interface PermissionRequestEntry extends Entry<'permission_request'> {
  requestId: string
  toolCall: ToolCallUpdate
  options: PermissionOption[]
  resolved: boolean
  selectedOptionId?: string
  /** The request was dropped without an answer. */
  abandoned?: boolean
}

export interface ElicitationRequestEntry extends Entry<'elicitation_request'> {
  requestId: string
  message: string
  questions: ElicitationQuestion[]
  toolCallId?: string
  resolved: boolean
  outcome?: 'answered' | 'declined' | 'cancelled' | 'abandoned'
  /** The answers, by the question's text. */
  answers?: Record<string, unknown>
}

/** A field of a form that the agent asks the person to fill in. */
export interface ElicitationQuestion extends AnswerLimits {
  question: string
  options: { label: string; value: string; description?: string }[]
  multiSelect: boolean
  optional?: true
  /** Set when the answer has to be a number. */
  number?: NumberKind
}

/** A version of the agent's plan. */
export interface PlanRevision {
  sourceId: string
  markdown: string
}
