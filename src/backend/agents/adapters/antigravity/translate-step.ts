/*
 * Turns records of an Antigravity transcript into session updates, one record at a time. The
 * caller passes the same state object for the whole replay, because a tool call and its result are
 * separate steps that are paired by step index. Whichever of the two arrives second finds the
 * other in the state and ends the call. A new user message, or the flush at the end, ends as
 * failed the calls that still wait.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ConversationFormat } from '../members/conversation-format.ts'
import {
  endedCall,
  kindIn,
  messageChunk,
  pendingCall,
  thoughtChunks,
  titleWith,
  userChunk,
} from '../shared/transcript-updates.ts'
import { subjectArguments, toolKinds } from './program.ts'

interface ToolResult {
  failed: boolean
  texts: unknown[]
}

/** What one replay remembers, by step index: steps aren't written in order, so a result may come before its call. */
interface ReplayState {
  /**
   * Tool call ids by the index of the step where the result is expected, not of the step that made
   * the call.
   */
  calls?: Record<number, string>
  results?: Record<number, ToolResult>
}

export function translateStep(record: unknown, state: ReplayState): SessionUpdate[] {
  const step = recordOf(record)
  if (!isText(step?.type) || ['CONVERSATION_HISTORY', 'CHECKPOINT', 'SYSTEM_MESSAGE'].includes(step.type)) return []
  // Waiting calls are ended first, so that their updates come before the new message.
  if (step.type === 'USER_INPUT') return [...flushCalls(state), ...userChunk(typedTextOf(step.content))]
  const index = finiteNumberOf(step.step_index)
  if (step.type === 'PLANNER_RESPONSE') {
    // Without a step index no result could be matched, so the calls are left out while thoughts
    // and text still show.
    const calls = index !== undefined && Array.isArray(step.tool_calls) ? step.tool_calls : []
    const begun = calls.flatMap((call, place) => beginCall(recordOf(call) ?? {}, index!, place, state))
    return [...thoughtChunks(step.thinking), ...messageChunk(step.content), ...begun]
  }
  if (index === undefined) return []
  ;(state.results ??= {})[index] = {
    failed: step.status === 'ERROR' || step.type === 'ERROR_MESSAGE',
    texts: [step.content, step.error],
  }
  return endIfMatched(index, state)
}

/** What the person typed. The program wraps it in `<USER_REQUEST>` and adds notes of its own. */
const typedTextOf = (content: unknown) =>
  isText(content) ? (/<USER_REQUEST>([^]*)<\/USER_REQUEST>/.exec(content)?.[1] ?? content).trim() : ''

/**
 * The second call (place 1) of step 4 gets the id agy-4-1 and waits for its result at step 6,
 * which is 4 + 1 + 1.
 */
function beginCall({ name, args }: JsonRecord, index: number, place: number, state: ReplayState): SessionUpdate[] {
  const [toolCallId, tool] = [`agy-${index}-${place}`, textOf(name) ?? 'Tool']
  // An argument may be written as JSON once more.
  const subject = subjectArguments.map((key) => textOf(recordOf(args)?.[key])).find(Boolean)
  const title = titleWith(tool, subject && (textOf(parseJson(subject)) ?? subject))
  ;(state.calls ??= {})[index + 1 + place] = toolCallId
  return [
    pendingCall({ toolCallId, title, kind: kindIn(toolKinds, tool), rawInput: args }),
    ...endIfMatched(index + 1 + place, state),
  ]
}

function endIfMatched(index: number, { calls = {}, results = {} }: ReplayState): SessionUpdate[] {
  const [toolCallId, result] = [calls[index], results[index]]
  if (!toolCallId || !result) return []
  // Both halves are removed, so that a later flush doesn't end the same call again as failed.
  delete calls[index]
  delete results[index]
  return [endedCall(toolCallId, result)]
}

/** Ends, as failed, the calls whose result was never written. */
export function flushCalls(state: ReplayState): SessionUpdate[] {
  const waiting = Object.values(state.calls ?? {})
  // Fills the caller's own object, which later steps go on using. Results that never met a call
  // are forgotten too.
  Object.assign(state, { calls: {}, results: {} })
  return waiting.map((toolCallId) => endedCall(toolCallId, { failed: true, texts: [] }))
}

export const antigravityConversations: ConversationFormat = {
  translateLine: translateStep,
  flush: flushCalls,
  unreadable: 'antigravity cli transcript replay unreadable',
}
