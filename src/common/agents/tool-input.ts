import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { ToolCallUpdate } from '#common/session/acp.ts'

/** The plan that a tool call proposes, or null. */
export function planTextOfToolCall(call: Pick<ToolCallUpdate, 'rawInput' | 'status' | 'content'>): string | null {
  const plan = textOf(recordOf(call.rawInput)?.plan)
  if (plan) return plan
  // What a failed call shows as its text is the failure.
  if (call.status === 'failed') return null
  for (const entry of call.content ?? []) {
    if (entry.type === 'content' && entry.content.type === 'text' && entry.content.text) return entry.content.text
  }
  return null
}

export type FileEdit =
  | { kind: 'write'; filePath: string; content: string }
  | { kind: 'replace'; filePath: string; oldString: string; newString: string; replaceAll: boolean }

/** The change to a file that a tool's input describes, in any of the forms that agents use, or null. */
export function fileEditOfToolInput(input: unknown): FileEdit | null {
  if (!isRecord(input)) return null
  const filePath = textOf(input.file_path) ?? textOf(input.filePath) ?? textOf(input.path)
  if (!filePath) return null
  // An empty text is a content too: it empties the file.
  const content = [input.content, input.file_text, input.file_content].find((text) => typeof text === 'string')
  if (content !== undefined) return { kind: 'write', filePath, content }
  const { old_string: oldString, new_string: newString } = input
  if (typeof oldString !== 'string' || oldString === '' || typeof newString !== 'string') return null
  return { kind: 'replace', filePath, oldString, newString, replaceAll: input.replace_all === true }
}
