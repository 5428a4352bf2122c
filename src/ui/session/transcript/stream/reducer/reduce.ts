/*
 * Folds log entries into the state of a session's stream, by sending each update to the function
 * that handles its kind. One `StreamEdit` carries the rows and state through all handlers, and
 * `finish` gives the new state. Each entry goes through the same steps: the touched places are
 * cleared, the update is applied, and changed rows from before the loaded history are marked.
 * Handlers depend on the order here, above all on when the user's message is ended and when a tool
 * call's old row is looked up.
 */
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import type { SequencedUpdate } from '#common/session/stream.ts'
import type { SessionUpdate, StatusUpdate } from '#common/session/updates.ts'
import { textOf } from '#common/json/read.ts'
import { translateToEnglish } from '#contract/messages/translator.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { rowSeqOf } from '../entries.ts'
import type { SessionStreamState } from '../stream-state.ts'
import { sendFailureNoticeText } from '../turn-retry/notice-text.ts'
import { applyTurnRetryNotice, isTurnRetryNotice } from '../turn-retry/apply-notice.ts'
import { appendAssistantChunk, appendThoughtChunk, commitAssistantDraft, streamReply } from './assistant-text.ts'
import { applyAgentNotice, applyCompaction, applyPlanEntries } from './agent-rows.ts'
import { applyPlanUpdate } from './plans.ts'
import {
  applyPromptDropped,
  applyPromptQueued,
  applyPromptsHeld,
  applyUserContent,
  applyUserPrompt,
} from './prompts.ts'
import {
  applyElicitationRequest,
  applyElicitationResolved,
  applyPermissionRequest,
  applyPermissionResolved,
} from './requests.ts'
import { StreamEdit, type UpdateRecord } from './stream-edit.ts'
import { parentToolCallOf } from '#common/agents/tool-call-meta.ts'
import { applyToolCall } from './tool-calls.ts'
import { applyTurnEnd } from './turn-ends.ts'

/** Applies one entry of the log to the stream. The result depends on nothing else. @uncalled */
export function reduceSessionStream(state: SessionStreamState, record: UpdateRecord): SessionStreamState {
  const edit = new StreamEdit(state, record)
  fold(edit)
  return edit.finish()
}

/** Applies entries in order. The rows are copied only once for all of them. */
export function foldUpdates(
  state: SessionStreamState,
  sessionId: string,
  updates: readonly SequencedUpdate[],
  { closesReply = false } = {},
): SessionStreamState {
  const [first] = updates
  // An empty list returns the very same state object.
  if (!first) return state
  const edit = new StreamEdit(state, { type: 'update', sessionId, ...first })
  for (const entry of updates) {
    // The record has to change before each fold, since handlers read the sequence number and time
    // of their rows from it.
    edit.record = { type: 'update', sessionId, ...entry }
    fold(edit)
  }
  // With `closesReply` the reply still being written after the last entry becomes a row, along
  // with the tool calls that waited for it.
  if (closesReply) commitAssistantDraft(edit)
  return edit.finish()
}

function fold(edit: StreamEdit): void {
  // The places are gathered anew for each entry. Otherwise rows changed by an earlier entry would
  // be marked with the sequence number of a later one.
  edit.touched.clear()
  try {
    applySessionUpdate(edit, edit.record.update)
  } catch (err) {
    // Agents may send anything. An update that fails is left out, and the rest of the session is shown.
    const { sessionId, seq } = edit.record
    pageLog('transcript', 'an update could not be shown', { sessionId, seq, err }, 'warn')
  }
  // This stands after the catch, so rows that a failing update had already changed are marked too.
  markTouchedRows(edit)
}

function applySessionUpdate(edit: StreamEdit, update: SessionUpdate): void {
  // These kinds return before the user's message is ended. Changes of the queue may come between
  // two pieces of a message, and `applyAgentUpdate` decides for each kind of agent update by
  // itself.
  switch (update.type) {
    case 'prompt_queued':
      return applyPromptQueued(edit, update)
    case 'prompts_held':
      return applyPromptsHeld(edit, update)
    case 'prompt_dropped':
      return applyPromptDropped(edit, update)
    case 'session_update':
      return applyAgentUpdate(edit, update.update)
  }

  // This must run before the prompt is applied, because `applyUserPrompt` sets the flag that is
  // cleared here.
  endUserMessage(edit)
  switch (update.type) {
    case 'user_prompt':
      return applyUserPrompt(edit, update)
    case 'permission_request':
      return applyPermissionRequest(edit, update)
    case 'permission_resolved':
      return applyPermissionResolved(edit, update)
    case 'elicitation_request':
      return applyElicitationRequest(edit, update)
    case 'elicitation_resolved':
      return applyElicitationResolved(edit, update)
    case 'status':
      return applyStatus(edit, update)
    case 'shared_context_update': {
      const { items, removedIds } = update
      commitAssistantDraft(edit)
      return edit.addRow({ type: 'shared_context', ...edit.startRow('context'), items, removedIds })
    }
    case 'turn_complete':
    case 'turn_closed':
    case 'error':
      return applyTurnEnd(edit, update)
  }
}

/** Ends the prompt's echo or a replayed message, because a different update follows. */
function endUserMessage(edit: StreamEdit): void {
  edit.set({ lastUserFromPrompt: false, replayedUserMessage: null })
}

function applyStatus(edit: StreamEdit, update: StatusUpdate): void {
  const { notice, message } = update
  // Retry notices are handled on their own and add no plain system row here.
  if (notice && isTurnRetryNotice(notice)) return applyTurnRetryNotice(edit, notice)
  const content = sendFailureNoticeText(translateToEnglish, update) ?? textOf(message)
  // A status without any text returns before the commit, so it doesn't split the reply being
  // written.
  if (content === undefined) return
  commitAssistantDraft(edit)
  edit.addRow({
    type: 'system',
    ...edit.startRow('system'),
    content,
    ...(notice && (notice.kind === 'account_moved' ? { accountMove: notice } : { notice })),
  })
}

function applyAgentUpdate(edit: StreamEdit, update: AcpSessionUpdate): void {
  const parent = parentToolCallOf(update._meta)
  switch (update.sessionUpdate) {
    case 'user_message_chunk':
      // The user's message isn't ended here, since this chunk may continue it. A null id becomes
      // undefined, so that chunks without an id compare as equal.
      return applyUserContent(edit, update.content, update.messageId ?? undefined)
    case 'agent_message_chunk': {
      endUserMessage(edit)
      const source = update.messageId ?? undefined
      if (parent) appendAssistantChunk(edit, parent, update.content, source)
      else streamReply(edit, update.content, source)
      // The same chunk may also carry a piece of the plan, so it goes to both the reply and the
      // plan.
      return applyPlanUpdate(edit, update)
    }
    case 'agent_thought_chunk':
      endUserMessage(edit)
      return appendThoughtChunk(edit, parent, update.content)
    case 'tool_call':
    case 'tool_call_update': {
      endUserMessage(edit)
      // The row is looked up before `applyToolCall` changes it, because the plan code compares the
      // call's earlier input with the new one.
      const before = edit.findToolCall(update.toolCallId)
      applyToolCall(edit, update, before)
      return applyPlanUpdate(edit, update, before)
    }
    case 'plan':
      endUserMessage(edit)
      return applyPlanEntries(edit, update.entries, parent)
    case 'plan_update':
      // A plan in another form than a list of steps adds no row, so it leaves the user's message
      // open. A list of steps is shown just like a `plan` update.
      if (update.plan.type !== 'items') return applyPlanUpdate(edit, update)
      endUserMessage(edit)
      return applyPlanEntries(edit, update.plan.entries, parent)
    case 'plan_removed':
      return applyPlanUpdate(edit, update)
    case 'notice':
      endUserMessage(edit)
      return applyAgentNotice(edit, update)
    case 'compaction_update':
    case 'compaction_summary_chunk':
      endUserMessage(edit)
      return applyCompaction(edit, update)
    default:
    // Options, usage and the like show nothing in the transcript.
  }
}

/**
 * When older history isn't loaded, a few earlier rows are there only because others refer to them. One that changes
 * again is shown from then on. Changes by the end of a turn don't count.
 */
function markTouchedRows(edit: StreamEdit): void {
  const { seq, update } = edit.record
  const { baseSeq = 0 } = edit.state
  const endsTurn = update.type === 'turn_complete' || update.type === 'turn_closed' || update.type === 'error'
  // With `baseSeq` 0 no history is left out, so there is nothing to mark. Entries up to `baseSeq`
  // belong to the older part themselves and don't count as a change after it.
  if (baseSeq <= 0 || endsTurn || seq <= baseSeq) return
  for (const place of edit.touched) {
    const row = edit.rows[place]
    // With `baseSeq` 40, a row from entry 12 that entry 45 changes gets `touchSeq` 45, while a row
    // from entry 43 stays unmarked. A row without a sequence number counts as 0, and so as old.
    if (row && (rowSeqOf(row) ?? 0) <= baseSeq) edit.setRow(place, { ...row, touchSeq: seq })
  }
}
