import type { FileEdit } from '#common/agents/tool-input.ts'
import type { SequencedUpdate, SessionHistoryPage } from '#common/session/stream.ts'
import type { ErrorUpdate, PromptHoldDetail, PromptQueuedUpdate } from '#common/session/updates.ts'
import type { AppendOnlyRows } from './append-only-rows.ts'
import type {
  AssistantDraft,
  MessageAttachment,
  PlanRevision,
  StreamingPreview,
  ToolCallEntry,
  TranscriptEntry,
} from './entries.ts'
import { ToolCallIndex } from './tool-call-index.ts'

/**
 * A page's knowledge of one session's log: the transcript's rows, and the position up to which the log was applied. It
 * is immutable. The next state shares every unchanged part, so that parts can be compared by identity.
 */
export interface SessionStreamState {
  /** The finished rows in display order. `shownRows` adds the reply that is being written. */
  readonly messages: readonly TranscriptEntry[]
  readonly activeAssistantDraft: AssistantDraft | null
  readonly streamingPreview: StreamingPreview | null
  /** Tool calls that began while a reply was being written. They are shown after it. */
  readonly deferredToolCalls: readonly ToolCallEntry[]
  /** The last row is the current prompt, so a message that the agent repeats now is its echo. */
  readonly lastUserFromPrompt: boolean
  readonly replayedUserMessage: ReplayedUserMessage | null
  /** The last row is a reply that goes on with the next chunk. */
  readonly openReply: boolean

  /** Null until something was read. */
  readonly epoch: string | null
  readonly lastSeq: number

  readonly queuedPrompts: readonly QueuedPrompt[]
  readonly deliveredPromptIds: ReadonlySet<string>
  /** Why prompts left the queue without being sent, by prompt id. */
  readonly droppedPromptIds: ReadonlyMap<string, string>
  readonly openTurnPromptIds: ReadonlySet<string>
  readonly answeredPromptIds: ReadonlySet<string>

  /** The versions of the agent's plan, the newest last. */
  readonly plans: readonly PlanRevision[]
  readonly planToolCallIds: ReadonlySet<string>
  readonly planFilePath: string | null
  /** Unfinished edits of the plan's file with the version that each belongs to, by tool call id. */
  readonly pendingPlanFileEdits: ReadonlyMap<string, PendingPlanFileEdit>
  /** The version of the plan that began with an edit of its file. */
  readonly openPlanFileRevision: string | null
  readonly approvedPlanSourceId: string | null
  readonly pendingPlanReview: PendingPlanReview | null

  /** The tool calls that started subagents with conversations of their own, by thread id. */
  readonly codexSubagentThreads: ReadonlyMap<string, string>
  readonly toolCallIndex: ToolCallIndex

  /** The updates that the state was made from, when it doesn't begin at the log's start. */
  readonly rows?: AppendOnlyRows<SequencedUpdate>
  /** The number up to which updates aren't loaded, except those to which loaded ones refer. */
  readonly baseSeq?: number
  readonly turnsBefore?: number
  readonly skipped?: readonly unknown[]
  readonly subagentSteps?: SubagentSteps
  readonly transcriptStatus?: string
  readonly transcriptTruncated?: boolean

  /** The last turn's error, unless an outage row shows it. */
  readonly lastTurnError?: TurnError
  readonly openOutage?: { id: string; index: number }
}

export type SubagentSteps = NonNullable<SessionHistoryPage['subagentSteps']>

export interface QueuedPrompt extends Omit<PromptQueuedUpdate, 'type'> {
  /** Set when the prompt couldn't be sent. It waits until the person sends or discards it. */
  held?: PromptHoldDetail
}

/** A user message of a conversation that the agent replays. It gets a row when it has something to show. */
export interface ReplayedUserMessage {
  messageId: string | undefined
  /** The text, including what Orvane had added before the person's own. */
  text: string
  attachments: readonly MessageAttachment[]
  /** The index of its row in `messages`; null until there is one. */
  place: number | null
}

export interface PendingPlanFileEdit {
  edit: FileEdit
  proposalId: string | null
}

export interface PendingPlanReview {
  /** The id of the tool call that contains the plan. */
  sourceId: string
  requestId: string
}

export interface TurnError extends Pick<ErrorUpdate, 'message'> {
  /** The ISO 8601 time. */
  at?: string
  /** The id of the row in which the agent repeats the error. */
  echoRowId?: string
}

export function createEmptySessionStream(): SessionStreamState {
  const messages: TranscriptEntry[] = []
  const deferredToolCalls: ToolCallEntry[] = []
  return {
    messages,
    activeAssistantDraft: null,
    streamingPreview: null,
    deferredToolCalls,
    lastUserFromPrompt: false,
    replayedUserMessage: null,
    openReply: false,
    epoch: null,
    lastSeq: 0,
    queuedPrompts: [],
    deliveredPromptIds: new Set(),
    droppedPromptIds: new Map(),
    openTurnPromptIds: new Set(),
    answeredPromptIds: new Set(),
    plans: [],
    planToolCallIds: new Set(),
    planFilePath: null,
    pendingPlanFileEdits: new Map(),
    openPlanFileRevision: null,
    codexSubagentThreads: new Map(),
    approvedPlanSourceId: null,
    pendingPlanReview: null,
    toolCallIndex: ToolCallIndex.rebuild(messages, deferredToolCalls),
  }
}

/** A part of the older history around a requested row. It is shown instead of the live stream until it reaches that. */
export interface AnchoredTranscriptView {
  state: SessionStreamState
  anchorSeq: number
  /** Where the next later page begins. */
  later: { afterSeq: number }
  /** The id of the requested row in the store. */
  anchorRowId: number
}

/** The part of a session's log that belongs to one subagent. */
export interface SubagentPanelData {
  stream: SessionStreamState
  /** The read has found something. */
  served: boolean
  /** The panel was read again. */
  retried: boolean
}

/** The data of the shown transcript. */
export interface TranscriptViewModel {
  /**
   * All rows, with the reply that is being written. The array stays the same while that reply grows: its last row shows
   * `streamingPreview`, which has the same id.
   */
  messages: readonly TranscriptEntry[]
  streamingPreview: StreamingPreview | null
  /** Tool calls that are shown after the reply that is being written. */
  deferredToolCalls: readonly ToolCallEntry[]
  /** All tool calls in order. */
  transcriptToolCalls: readonly ToolCallEntry[]
  droppedPromptReasons: ReadonlyMap<string, string>
  codexSubagentThreads: ReadonlyMap<string, string>
  baseSeq: number
  turnsBefore: number
  subagentSteps: SubagentSteps | undefined
  anchored: AnchoredTranscriptView | null
  /** The number of the row to which the view scrolls. */
  anchorSeq: number | null
  /** The epoch of the shown rows. */
  epoch: string | null
  /** The agent's own record of the conversation was too large to be read whole. */
  transcriptTruncated: boolean
  /** The result of reading the agent's own record; absent when it wasn't read. */
  transcriptStatus?: string | undefined
}

export const emptyTranscript: TranscriptViewModel = {
  messages: [],
  streamingPreview: null,
  deferredToolCalls: [],
  transcriptToolCalls: [],
  droppedPromptReasons: new Map(),
  codexSubagentThreads: new Map(),
  baseSeq: 0,
  turnsBefore: 0,
  subagentSteps: undefined,
  anchored: null,
  anchorSeq: null,
  epoch: null,
  transcriptTruncated: false,
}
