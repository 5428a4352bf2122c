import { recordsOf, textOf } from '#common/json/read.ts'
import type { AcpSessionUpdate, ToolCallContent, ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'

/** The updates that readers make of an agent's stored records. A value that is no text, or empty, gives none. */

export const fromAgent = (update: AcpSessionUpdate): SessionUpdate => ({ type: 'session_update', update })

function chunk(
  sessionUpdate: 'user_message_chunk' | 'agent_message_chunk' | 'agent_thought_chunk',
  value: unknown,
  messageId?: string,
): SessionUpdate[] {
  const text = textOf(value)
  return text ? [fromAgent({ sessionUpdate, content: { type: 'text', text }, ...(messageId && { messageId }) })] : []
}

/** Without the message's id, it is one with the message before it when the agent has answered neither. */
export const userChunk = (text: unknown, messageId?: string) => chunk('user_message_chunk', text, messageId)

export const messageChunk = (text: unknown) => chunk('agent_message_chunk', text)

/** Stored thoughts are whole, and chunks are joined: a blank line keeps each apart from the one before. */
export const thoughtChunks = (text: unknown) =>
  textOf(text) ? [...chunk('agent_thought_chunk', '\n\n'), ...chunk('agent_thought_chunk', text)] : []

/** Of a content that is a text, or a list of parts. */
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

/** Tools are named by the agent, so the members of every object don't count. */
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

/** Without texts, the call keeps the content that it has. */
export function endedCall(
  toolCallId: string,
  { failed, kind, texts }: { failed: boolean; kind?: ToolKind; texts: readonly unknown[] },
): SessionUpdate {
  const content = textItems(texts)
  const shown = { ...(kind && { kind }), ...(content.length > 0 && { content }) }
  return fromAgent({ sessionUpdate: 'tool_call_update', toolCallId, status: failed ? 'failed' : 'completed', ...shown })
}
