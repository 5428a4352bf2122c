import { isRecord } from '../json/read.ts'

/** The kinds of updates whose `content` is one content block. */
export const messageChunks: ReadonlySet<unknown> = new Set([
  'user_message_chunk',
  'agent_message_chunk',
  'agent_thought_chunk',
])

/** Whether readers find the members that they count on. A type that we don't know passes: they skip it. */
export function isContentBlock(block: unknown): boolean {
  if (!isRecord(block) || typeof block.type !== 'string') return false
  if (block.type === 'resource') return isRecord(block.resource)
  return block.type !== 'text' || typeof block.text === 'string'
}

/** The same for an entry of a tool call's `content`. */
export function isToolCallContent(entry: unknown): boolean {
  if (!isRecord(entry) || typeof entry.type !== 'string') return false
  if (entry.type === 'diff') return typeof entry.path === 'string'
  return entry.type !== 'content' || isContentBlock(entry.content)
}
