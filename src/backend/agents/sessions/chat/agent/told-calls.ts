import { isToolUpdate, type ToolCallUpdate } from '#common/session/acp.ts'
import type { ChatSession } from '../state.ts'

/** What an agent last told of a tool call. */
export type ToldCall = Pick<ToolCallUpdate, 'content' | 'rawInput'>

/**
 * Notes what is told of a call of the running turn. The log can't be asked for it, because it gets updates only once
 * they are stored.
 */
export function noteToolCall(session: ChatSession, { toolCallId, content, rawInput }: ToolCallUpdate): void {
  const before = findToolCall(session, toolCallId)
  session.toldCalls.set(toolCallId, {
    content: content?.length ? content : before?.content,
    rawInput: rawInput ?? before?.rawInput,
  })
}

export function findToolCall(session: ChatSession, toolCallId: string): ToldCall | undefined {
  const { toldCalls, toolCallsInFlight, updates } = session
  const isOfLastBackEnd = !toldCalls.has(toolCallId) && toolCallsInFlight.has(toolCallId)
  return isOfLastBackEnd ? findInLog(updates.snapshot().log, toolCallId) : toldCalls.get(toolCallId)
}

function findInLog(log: ReturnType<ChatSession['updates']['snapshot']>['log'], toolCallId: string) {
  const found: ToldCall = {}
  for (let index = log.length - 1; index >= 0; index--) {
    const { update: entry } = log[index]!
    if (entry.type !== 'session_update' || !isToolUpdate(entry.update)) continue
    const { content, rawInput, sessionUpdate, toolCallId: id } = entry.update
    if (id !== toolCallId) continue
    if (content?.length) found.content ??= content
    found.rawInput ??= rawInput
    if (sessionUpdate === 'tool_call') return found
  }
  return undefined
}
