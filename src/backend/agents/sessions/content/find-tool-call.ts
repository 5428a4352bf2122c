/*
 * Walks a session's log from its end and gathers one tool call's newest content and input, until
 * the `tool_call` entry that opened it ends the search.
 */
import { isToolUpdate, type ToolCallUpdate } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** What a session's log tells last of a tool call's input and content. */
export function findToolCall(
  log: readonly { update: SessionUpdate }[],
  toolCallId: string,
): Pick<ToolCallUpdate, 'content' | 'rawInput'> | undefined {
  const found: Pick<ToolCallUpdate, 'content' | 'rawInput'> = {}
  for (let index = log.length - 1; index >= 0; index--) {
    const { update: entry } = log[index]!
    if (entry.type !== 'session_update' || !isToolUpdate(entry.update)) continue
    const { content, rawInput, sessionUpdate, toolCallId: id } = entry.update
    if (id !== toolCallId) continue
    // An empty list doesn't count, so content from an older entry still fills the gap.
    if (content?.length) found.content ??= content
    found.rawInput ??= rawInput
    if (sessionUpdate === 'tool_call') return found
  }
  // Updates alone are no result: without the opening `tool_call`, what was gathered is dropped.
  return undefined
}
