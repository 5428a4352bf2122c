/*
 * Turns one stored Cursor message into the updates a chat shows. The role picks the path: the
 * user's text is unwrapped, an assistant's parts become text, thoughts or pending tool calls, and
 * a tool's parts end those calls. Call and result are linked only by `toolCallId`, so parts
 * without one are dropped. Unknown roles and parts give an empty list.
 */
import { isText } from '#common/json/checks.ts'
import { recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import {
  endedCall,
  kindIn,
  messageChunk,
  pendingCall,
  textsOf,
  thoughtChunks,
  titleWith,
  userChunk,
} from '../shared/transcript-updates.ts'

/**
 * The keys must be in lower case, as names are lowered before the lookup: `StrReplace` is found as
 * `strreplace`.
 */
const toolKinds: Record<string, ToolKind> = {
  read: 'read',
  readfile: 'read',
  glob: 'search',
  grep: 'search',
  codebasesearch: 'search',
  shell: 'execute',
  terminal: 'execute',
  edit: 'edit',
  write: 'edit',
  strreplace: 'edit',
  multiedit: 'edit',
  delete: 'delete',
  websearch: 'fetch',
  webfetch: 'fetch',
}

export function translateMessage(message: unknown): SessionUpdate[] {
  const { role, content } = recordOf(message) ?? {}
  if (role === 'user') return userChunk(promptIn(textsOf(content).join('\n')))
  if (role === 'assistant') return [...messageChunk(content), ...recordsOf(content).flatMap(translatePart)]
  return role === 'tool' ? recordsOf(content).flatMap(translateResult) : []
}

/** What the person typed. Cursor wraps it, and also sends what it knows of the machine as the user's words. */
function promptIn(text: string): string {
  // The match is greedy and runs to the last closing tag, so a prompt that itself mentions the tag
  // is not cut short.
  const typed = /<user_query>([^]*)<\/user_query>/.exec(text)?.[1]
  // A description of the machine without a query becomes empty text; other text without the
  // wrapper is kept as it is.
  return typed?.trim() ?? (text.trimStart().startsWith('<user_info>') ? '' : text)
}

function translatePart({ type, text, toolCallId, toolName, args, input }: JsonRecord): SessionUpdate[] {
  if (type === 'text') return messageChunk(text)
  if (type === 'reasoning') return thoughtChunks(text)
  if (type !== 'tool-call' || !isText(toolCallId)) return []
  const [name, rawInput] = [textOf(toolName) ?? 'Tool', recordOf(args) ?? recordOf(input) ?? {}]
  // The first of these that holds text names the call, so a search with both a pattern and a path
  // is titled by its pattern.
  const subject = [rawInput.pattern, rawInput.query, rawInput.path, rawInput.url].find(textOf)
  // A command is its own title, without the tool's name.
  const title = textOf(rawInput.command) ?? titleWith(name, subject)
  return [pendingCall({ toolCallId, title, kind: kindIn(toolKinds, name.toLowerCase()), rawInput })]
}

function translateResult({ type, toolCallId, result }: JsonRecord): SessionUpdate[] {
  if (type !== 'tool-result' || !isText(toolCallId)) return []
  return [endedCall(toolCallId, { failed: false, texts: [isText(result) ? result : JSON.stringify(result)] })]
}
