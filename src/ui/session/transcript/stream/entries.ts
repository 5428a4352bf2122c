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
  /** Unique in the transcript, and the same whether the row was seen live or read from history. */
  id: string
  sessionId: string
  /** ISO time of the update that made the row. */
  timestamp?: string
  /** The tool call that stands for the subagent that the row belongs to. */
  parentToolCallId?: string
  /** The update that made the row. */
  sourceSeq?: number
  /** A later update that brought an older row into the loaded part of the history. */
  touchSeq?: number
}

/** The update by which a row is placed against pages of history and the anchors of links. */
export const rowSeqOf = ({ touchSeq, sourceSeq }: TranscriptEntry): number | undefined => touchSeq ?? sourceSeq

export interface UserEntry extends Entry<'user'> {
  content: string
  attachments?: MessageAttachment[]
  promptId?: string
  /** Absent when the person wrote it. */
  origin?: SessionOrigin
  /** Sent while a turn was running. */
  steered?: boolean
}

export interface MessageAttachment {
  name: string
  mimeType?: string
  /** On the back end's computer. */
  path?: string
  /** Base64, of files that an agent has kept inside its own conversation. */
  data?: string
}

export interface AssistantEntry extends Entry<'assistant'>, AssistantContent {}

export interface AssistantContent {
  content: ContentBlock[]
  /** The agent's own ids of the first and the last message that the text came from. */
  firstSourceMessageId?: string
  lastSourceMessageId?: string
  sourceSeq?: number
  completedAt?: string
  /** The next text begins a new paragraph, whatever line breaks it starts with. */
  pendingParagraphStart?: boolean
}

/** The reply that the agent is writing. */
export interface AssistantDraft extends AssistantContent {
  id: string
  sessionId: string
  timestamp?: string
}

/** The words of the reply that the agent is writing, for the row of the same id. */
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
  /** ISO time at which the call settled. */
  completedAt?: string
  /** The transcript has set the status, as the agent left the call open. */
  settledSynthetically?: true
}

/** What an agent and its adapter say of a tool call. */
export interface ToolCallFacts {
  toolCallId: string
  name?: string
  kind?: ToolKind
  rawInput?: unknown
  rawOutput?: unknown
  /** All that the call has written to its terminal so far. */
  terminalOutput?: string
  exitCode?: number
  /** Size of an output that was too large to keep. */
  outputTooLargeBytes?: number
  content?: ToolCallContent[]
  locations?: ToolCallLocation[]
  /** The call stands for a subagent. */
  isSubagent?: boolean
  /** The subagent's call inside which this one runs. */
  parentToolCallId?: string
  /** Cut off by the end of its turn. */
  interrupted?: boolean
  /** The work that the call has left running. */
  backgroundTaskId?: string
  /** The subagent can be sent messages. */
  subagentAddressable?: true
  subagentStandard?: boolean
  subagentCancellable?: boolean
  subagentFailure?: string
  monitorTaskId?: string
  /** Which of the tools that Orvane offers to agents was called. */
  workspaceTool?: string
  /** Of calls that publish or delete an artifact. */
  artifact?: ArtifactCall
}

export interface ArtifactCall {
  toolName: string
  input: PublishAction
  /** Null as long as the agent hasn't told it. */
  result: ArtifactResult | null
}

/** The agent's list of what it is going to do. */
export interface PlanEntriesEntry extends Entry<'plan'> {
  entries: PlanEntry[]
}

export interface SystemEntry extends Entry<'system'> {
  /** In English. What comes with a record beside it is told anew in the person's language. */
  content: string
  notice?: SessionNotice | AgentNotice
  turnRetryOutage?: TurnRetryOutage
  accountMove?: Extract<SessionNotice, { kind: 'account_moved' }>
}

/** Something that the agent itself wants the person to know; the row's content is its title. */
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
  /** By the question's text. */
  answers?: Record<string, unknown>
}

/** One field of a form that the agent asks to have filled in. */
export interface ElicitationQuestion extends AnswerLimits {
  question: string
  options: { label: string; value: string; description?: string }[]
  multiSelect: boolean
  optional?: true
  /** Only such an answer fits. */
  number?: NumberKind
}

/** The plan's text as it was proposed at one time. */
export interface PlanRevision {
  sourceId: string
  markdown: string
}
