import { recordsOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate, ToolCallContent, ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/**
 * Makes the updates that readers answer for an agent's stored records. A value that is no text, or empty, gives none.
 */

export const fromAgent = (update: AcpSessionUpdate): SessionUpdate => ({ type: 'session_update', update })

function chunk(
  sessionUpdate: 'user_message_chunk' | 'agent_message_chunk' | 'agent_thought_chunk',
  value: unknown,
  messageId?: string,
): SessionUpdate[] {
  const text = textOf(value)
  return text ? [fromAgent({ sessionUpdate, content: { type: 'text', text }, ...(messageId && { messageId }) })] : []
}

/**
 * A prompt as an update. Without a message id, it joins the prompt before it, unless the agent has answered in between.
 */
export const userChunk = (text: unknown, messageId?: string) => chunk('user_message_chunk', text, messageId)

export const messageChunk = (text: unknown) => chunk('agent_message_chunk', text)

/**
 * Stored thoughts are whole, but chunks are joined when they are shown: a blank line keeps each thought apart from the
 * one before.
 */
export const thoughtChunks = (text: unknown) =>
  textOf(text) ? [...chunk('agent_thought_chunk', '\n\n'), ...chunk('agent_thought_chunk', text)] : []

/** The texts of a content that is a text itself, or a list of parts. */
export function textsOf(content: unknown): string[] {
  if (typeof content === 'string') return [content]
  return recordsOf(content).flatMap(({ type, text }) => (type === 'text' && typeof text === 'string' ? [text] : []))
}

export const textItems = (texts: readonly unknown[]): ToolCallContent[] =>
  texts.flatMap((value) => {
    const text = textOf(value)
    return text ? [{ type: 'content', content: { type: 'text', text } }] : []
  })

export const diffItem = (path: string, oldText: string | null, newText: unknown): ToolCallContent[] =>
  typeof newText === 'string' ? [{ type: 'diff', path, oldText, newText }] : []

/** "Read" and a path, or "Read" alone. */
export const titleWith = (verb: string, subject: unknown) => (textOf(subject) ? `${verb} ${subject as string}` : verb)

/** The kind of a tool. Agents choose its name, so members that every object has (`constructor`) must not count. */
export const kindIn = (kinds: Readonly<Record<string, ToolKind>>, tool: string): ToolKind =>
  Object.hasOwn(kinds, tool) ? kinds[tool]! : 'other'

export function pendingCall({
  content = [],
  path,
  ...call
}: {
  toolCallId: string
  title: string
  kind: ToolKind
  rawInput: unknown
  content?: ToolCallContent[]
  path?: string
}): SessionUpdate {
  const shown = { ...(content.length > 0 && { content }), ...(path && { locations: [{ path }] }) }
  return fromAgent({ sessionUpdate: 'tool_call', ...call, status: 'pending', ...shown })
}

/** The end of a tool call. Without texts, the call keeps the content that it has. */
export function endedCall(
  toolCallId: string,
  { failed, kind, texts }: { failed: boolean; kind?: ToolKind; texts: readonly unknown[] },
): SessionUpdate {
  const content = textItems(texts)
  const shown = { ...(kind && { kind }), ...(content.length > 0 && { content }) }
  return fromAgent({ sessionUpdate: 'tool_call_update', toolCallId, status: failed ? 'failed' : 'completed', ...shown })
}
