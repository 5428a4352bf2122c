/*
 * Brings a transcript to rest when a turn ends. `applyTurnEnd` turns the update into an outcome
 * and a set of exemptions, settles the open tool calls by them, and then updates the prompts, plan
 * edits and last error. Everything goes through one shared `StreamEdit`, so each step sees what
 * the steps before it have changed.
 */
import type { ErrorUpdate, SessionUpdate, TurnOutcome } from '#common/session/updates.ts'
import type { ToolCallEntry } from '../entries.ts'
import { recoverOutage } from '../turn-retry/apply-notice.ts'
import { commitAssistantDraft } from './assistant-text.ts'
import { withMember, type StreamEdit } from './stream-edit.ts'
import { settled } from './tool-calls.ts'

type TurnEnd = Extract<SessionUpdate, { type: 'turn_complete' | 'turn_closed' | 'error' }>

export interface SettleOptions {
  /** Leave subagents and background work open, which continue after a turn. */
  exemptLiveBackgroundWork?: boolean
  /** Leave background work open, which continues even when its turn is interrupted. */
  exemptBackgroundTasks?: boolean
  /** Leave subagents open that report their own end. */
  exemptStandardSubagents?: boolean
}

/**
 * Settling comes first because it also commits the draft of the reply, and `turnError` below
 * compares the error with the last row.
 */
export function applyTurnEnd(edit: StreamEdit, update: TurnEnd): void {
  const { outcome, exemptions } = endOf(update)
  settleOpenToolCalls(edit, outcome, exemptions)
  const { answeredPromptIds, openTurnPromptIds } = edit.state
  // The size checks here and below keep the same set or map when there is nothing to move or
  // clear, since parts of the state are compared by identity.
  if (openTurnPromptIds.size > 0) {
    edit.set({ answeredPromptIds: withMember(answeredPromptIds, ...openTurnPromptIds), openTurnPromptIds: new Set() })
  }
  if (edit.state.pendingPlanFileEdits.size > 0) edit.set({ pendingPlanFileEdits: new Map() })
  if (update.type === 'error') edit.set({ pendingPlanReview: null, lastTurnError: turnError(edit, update) })
  else if (outcome === 'completed') {
    // Only a completed turn clears the error. One that was interrupted or failed without an error
    // update leaves the earlier `lastTurnError` in place.
    edit.set({ lastTurnError: undefined })
    recoverOutage(edit)
  }
}

function endOf(update: TurnEnd): { outcome: TurnOutcome; exemptions: SettleOptions } {
  const completed = { exemptLiveBackgroundWork: true, exemptStandardSubagents: true }
  const cutOff = { exemptBackgroundTasks: true, exemptStandardSubagents: true }
  switch (update.type) {
    case 'turn_complete':
      if (update.stopReason === 'end_turn') return { outcome: 'completed', exemptions: completed }
      // Any reason other than `end_turn` and `cancelled` counts as a failure.
      return { outcome: update.stopReason === 'cancelled' ? 'interrupted' : 'failed', exemptions: cutOff }
    case 'turn_closed':
      // When the process itself has closed, nothing is exempt, even if the outcome is `completed`.
      if (update.scope === 'process') return { outcome: update.outcome, exemptions: {} }
      return { outcome: update.outcome, exemptions: update.outcome === 'completed' ? completed : cutOff }
    case 'error':
      // After an error, no end of the process is reported, so nothing that ran there may stay open.
      return { outcome: 'failed', exemptions: {} }
  }
}

/** Ends the tool calls that the agent left open when its turn ended. */
export function settleOpenToolCalls(edit: StreamEdit, outcome: TurnOutcome, options: SettleOptions = {}): void {
  // The list below holds places that `setRow` uses later, so the draft must be committed before it
  // is taken.
  commitAssistantDraft(edit)
  const open = edit.openCalls()
  const openStandardSubagents = new Set(
    options.exemptStandardSubagents
      ? open.filter(({ call }) => call.subagentStandard).map(({ call }) => call.toolCallId)
      : [],
  )
  // A call that stands for a subagent's thread gets no exemption as live background work, so it
  // ends with the turn unless another rule spares it.
  const threadCalls = new Set(edit.state.codexSubagentThreads.values())
  const isExempt = ({ toolCallId, parentToolCallId, isSubagent, backgroundTaskId }: ToolCallEntry) =>
    openStandardSubagents.has(toolCallId) ||
    (parentToolCallId !== undefined && openStandardSubagents.has(parentToolCallId)) ||
    (options.exemptLiveBackgroundWork && (isSubagent || backgroundTaskId) && !threadCalls.has(toolCallId)) ||
    (options.exemptBackgroundTasks && !isSubagent && backgroundTaskId)

  // An interrupted call also gets the status `failed`; the `interrupted` flag set below tells the
  // two apart.
  const status = outcome === 'completed' ? 'completed' : 'failed'
  for (const { place, call } of open) {
    if (isExempt(call)) continue
    const ended = settled(call, status, edit.record.at)
    edit.setRow(place, outcome === 'interrupted' ? { ...ended, interrupted: true } : ended)
  }
}

function turnError({ rows, record }: StreamEdit, { message }: ErrorUpdate) {
  const last = rows.at(-1)
  const part = last?.type === 'assistant' ? last.content.at(-1) : undefined
  // A blank message is excluded because every text ends with an empty string. The message
  // "Overloaded" matches a reply that ends in "Overloaded\n", as both sides are trimmed.
  const isEcho = part?.type === 'text' && message.trim() !== '' && part.text.trim().endsWith(message.trim())
  return { message, ...(record.at !== null && { at: record.at }), ...(isEcho && { echoRowId: last!.id }) }
}
