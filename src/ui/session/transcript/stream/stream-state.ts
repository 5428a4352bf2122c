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
 * What a page knows of one session's update log: the transcript's rows, and the place up to which the log was folded in.
 * It is never changed; the next state shares every part that stayed the same, so parts are compared by identity.
 */
export interface SessionStreamState {
  /** Committed rows in the order of display. `shownRows` adds the reply that is being written. */
  readonly messages: readonly TranscriptEntry[]
  readonly activeAssistantDraft: AssistantDraft | null
  readonly streamingPreview: StreamingPreview | null
  /** Tool calls that began while a reply was being written. They follow it. */
  readonly deferredToolCalls: readonly ToolCallEntry[]
  /** What the agent repeats now is the prompt that stands there already. */
  readonly lastUserFromPrompt: boolean
  readonly replayedUserMessage: ReplayedUserMessage | null
  /** The last row is a reply that goes on with the next chunk. */
  readonly openReply: boolean

  /** Null until something was read. */
  readonly epoch: string | null
  readonly lastSeq: number

  readonly queuedPrompts: readonly QueuedPrompt[]
  readonly deliveredPromptIds: ReadonlySet<string>
  /** By prompt id: why it left the queue without being sent. */
  readonly droppedPromptIds: ReadonlyMap<string, string>
  readonly openTurnPromptIds: ReadonlySet<string>
  readonly answeredPromptIds: ReadonlySet<string>

  /** The newest last. */
  readonly plans: readonly PlanRevision[]
  readonly planToolCallIds: ReadonlySet<string>
  readonly planFilePath: string | null
  /** By tool call id: edits of the plan's file that are not done yet, and the revision that each belongs to. */
  readonly pendingPlanFileEdits: ReadonlyMap<string, PendingPlanFileEdit>
  /** The revision that edits of the plan's file have begun. */
  readonly openPlanFileRevision: string | null
  readonly approvedPlanSourceId: string | null
  readonly pendingPlanReview: PendingPlanReview | null

  /** By thread id: the tool call that stands for a subagent with a conversation of its own. */
  readonly codexSubagentThreads: ReadonlyMap<string, string>
  readonly toolCallIndex: ToolCallIndex

  /** The updates behind the state, where it doesn't begin at the start of the log. */
  readonly rows?: AppendOnlyRows<SequencedUpdate>
  /** Updates up to here are not loaded, apart from those that the loaded ones need. */
  readonly baseSeq?: number
  readonly turnsBefore?: number
  readonly skipped?: readonly unknown[]
  readonly subagentSteps?: SubagentSteps
  readonly transcriptStatus?: string
  readonly transcriptTruncated?: boolean

  /** The last failed turn, as long as no outage tells of it. */
  readonly lastTurnError?: TurnError
  readonly openOutage?: { id: string; index: number }
}

export type SubagentSteps = NonNullable<SessionHistoryPage['subagentSteps']>

export interface QueuedPrompt extends Omit<PromptQueuedUpdate, 'type'> {
  /** It could not be sent, and waits until the person sends or discards it. */
  held?: PromptHoldDetail
}

/** A message of a conversation that the agent tells anew. Its row shows as soon as there is something to see in it. */
export interface ReplayedUserMessage {
  messageId: string | undefined
  /** With what Orvane had put in front of the person's words. */
  text: string
  attachments: readonly MessageAttachment[]
  /** Where its row stands in `messages`, once there is one. */
  place: number | null
}

export interface PendingPlanFileEdit {
  edit: FileEdit
  proposalId: string | null
}

export interface PendingPlanReview {
  /** The tool call that holds the plan. */
  sourceId: string
  requestId: string
}

export interface TurnError extends Pick<ErrorUpdate, 'message'> {
  /** ISO time. */
  at?: string
  /** The row in which the agent says the same. */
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

/** A stretch of history around an older row, shown beside the live stream until it reaches that. */
export interface AnchoredTranscriptView {
  state: SessionStreamState
  anchorSeq: number
  /** Where the next later page starts. */
  later: { afterSeq: number }
  /** The stored row that was asked for. */
  anchorRowId: number
}

/** The part of a session's log that belongs to one subagent. */
export interface SubagentPanelData {
  stream: SessionStreamState
  /** The read has found something. */
  served: boolean
  /** It has taken the place of an earlier read. */
  retried: boolean
}

/** What the transcript on screen is made of. */
export interface TranscriptViewModel {
  /**
   * All rows, the reply that is being written included. That one's list stays the same object while text streams into it:
   * its last row shows `streamingPreview`, which has the same id.
   */
  messages: readonly TranscriptEntry[]
  streamingPreview: StreamingPreview | null
  /** They stand below the reply that is being written. */
  deferredToolCalls: readonly ToolCallEntry[]
  /** All tool calls, by their order. */
  transcriptToolCalls: readonly ToolCallEntry[]
  droppedPromptReasons: ReadonlyMap<string, string>
  codexSubagentThreads: ReadonlyMap<string, string>
  baseSeq: number
  turnsBefore: number
  subagentSteps: SubagentSteps | undefined
  anchored: AnchoredTranscriptView | null
  /** The row that is to be brought into sight. */
  anchorSeq: number | null
  /** Of the rows that are shown. */
  epoch: string | null
  /** The agent's own record of the conversation was too large to be read whole. */
  transcriptTruncated: boolean
  /** How reading the agent's own record went; absent where nobody read it. */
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
