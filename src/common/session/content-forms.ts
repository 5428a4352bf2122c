import { isOptional, isTextOrNull } from '../json/checks.ts'
import { isRecord, recordsOf, textOf } from '../json/read.ts'
import type { PermissionOption } from './acp.ts'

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

/** Whether an entry of a tool call's `content` has one of the known forms. */
export function isToolCallContent(entry: unknown): boolean {
  if (!isRecord(entry) || typeof entry.type !== 'string') return false
  if (entry.type === 'diff') {
    return (
      typeof entry.path === 'string' && [entry.oldText, entry.newText].every((text) => isOptional(text, isTextOrNull))
    )
  }
  return entry.type !== 'content' || isContentBlock(entry.content)
}

/** What an agent offers as answers. One without a kind counts neither as an approval nor as a refusal. */
export const readPermissionOptions = (given: unknown): PermissionOption[] =>
  recordsOf(given).flatMap(({ optionId, name, kind, ...rest }) => {
    if (typeof optionId !== 'string') return []
    return [
      { ...rest, optionId, name: textOf(name) ?? optionId, kind: (textOf(kind) ?? '') as PermissionOption['kind'] },
    ]
  })
