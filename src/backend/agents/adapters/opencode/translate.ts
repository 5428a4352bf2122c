/*
 * Turns stored OpenCode messages into session updates. A whole message is split into parts that
 * take the same path as a part handed in alone, so both ways give the same updates for an
 * assistant. A tool part becomes a pending call, followed by an ended call once its state is
 * final. Types that are not handled here give an empty list.
 */
import { recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import {
  diffItem,
  endedCall,
  kindIn,
  messageChunk,
  pendingCall,
  textsOf,
  thoughtChunks,
  titleWith,
  userChunk,
} from '../shared/transcript-updates.ts'

const toolKinds: Record<string, ToolKind> = {
  bash: 'execute',
  read: 'read',
  list: 'read',
  edit: 'edit',
  write: 'edit',
  apply_patch: 'edit',
  grep: 'search',
  glob: 'search',
  webfetch: 'fetch',
  websearch: 'fetch',
  task: 'think',
}

/** A row of `session_message`, which holds a whole message. */
export function translateMessage(type: unknown, data: JsonRecord, messageId: string): SessionUpdate[] {
  // A user row has its text directly on the data, while an assistant row has a list of parts.
  if (type === 'user') return userChunk(data.text, messageId)
  return type === 'assistant' ? recordsOf(data.content).flatMap((part) => translatePart(type, part, messageId)) : []
}

/** A part of a message of this role. */
export function translatePart(role: unknown, part: JsonRecord, messageId: string): SessionUpdate[] {
  // OpenCode adds text of its own to prompts, such as the content of a file that was named.
  if (role === 'user') return part.type === 'text' && !part.synthetic ? userChunk(part.text, messageId) : []
  if (part.type === 'text') return messageChunk(part.text)
  if (part.type === 'reasoning') return thoughtChunks(part.text)
  return part.type === 'tool' ? translateTool(part) : []
}

function translateTool(part: JsonRecord): SessionUpdate[] {
  // Both updates of a call are tied together by this id, so a part without one is dropped.
  const toolCallId = textOf(part.callID) ?? textOf(part.id)
  if (!toolCallId) return []
  const tool = textOf(part.tool) ?? textOf(part.name) ?? ''
  const state = recordOf(part.state) ?? {}
  const input = recordOf(state.input) ?? {}
  const path = textOf(input.filePath) ?? textOf(input.path)
  const [kind, content] = [kindIn(toolKinds, tool), path ? changeOf(tool, path, input) : []]
  const call = pendingCall({ toolCallId, title: titleOf(tool, input, path), kind, rawInput: input, content, path })
  // Every other status, a missing one included, leaves the call pending.
  if (state.status !== 'completed' && state.status !== 'error') return [call]

  const failed = state.status === 'error'
  const output = [...textsOf(state.content), state.output]
  // A failure shows its error first and then the output. A success with a diff shows no output: a
  // completed `edit` with a diff gives no texts, a completed `bash` gives its output.
  const texts = failed ? [recordOf(state.error)?.message ?? state.error, ...output] : content.length > 0 ? [] : output
  return [call, endedCall(toolCallId, { failed, kind, texts })]
}

function changeOf(tool: string, path: string, input: JsonRecord) {
  // A missing old text counts as empty here. For `write` it is null, as the input does not tell
  // what the file held before.
  if (tool === 'edit') return diffItem(path, textOf(input.oldString) ?? '', input.newString)
  return tool === 'write' ? diffItem(path, null, input.content) : []
}

function titleOf(tool: string, input: JsonRecord, path: string | undefined): string {
  switch (tool) {
    case 'bash':
      return textOf(input.command) ?? textOf(input.description) ?? 'Terminal'
    case 'read':
      return titleWith('Read', path)
    case 'edit':
      return titleWith('Edit', path)
    case 'write':
      return titleWith('Write', path)
    case 'grep':
      return titleWith('Grep', input.pattern)
    case 'glob':
      return titleWith('Glob', input.pattern)
    case 'webfetch':
      return titleWith('Fetch', input.url)
    default:
      return tool || 'Tool'
  }
}
