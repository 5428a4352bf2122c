/*
 * Turns one parsed entry of a Pi session into the updates that a chat shows. Only entries of type
 * `message` count, and the role decides the way: user text, the parts of an answer, or the result
 * of a tool. A call and its result arrive in separate entries and are tied together only by the
 * tool call id. No state is kept between entries, so each is translated by itself.
 */
import { recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ConversationFormat } from '../members/conversation-format.ts'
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
import { observationOf, promptCacheEventOf, spendOf, touchedPathsOf, turnFactsOf } from './entry-facts.ts'
import { titlePart } from './titles.ts'

/**
 * The kind decides more than a label: `titleOf` picks the title's source by it, and
 * `translateResult` whether the output is shown.
 */
const toolKinds: Record<string, ToolKind> = {
  read: 'read',
  ls: 'read',
  edit: 'edit',
  write: 'edit',
  grep: 'search',
  find: 'search',
  bash: 'execute',
  powershell: 'execute',
}

export function translateLine(entry: unknown): SessionUpdate[] {
  const { type, id, message: given } = recordOf(entry) ?? {}
  const message = type === 'message' ? recordOf(given) : undefined
  switch (message?.role) {
    case 'user':
      return userChunk(textsOf(message.content).join('\n'), textOf(id))
    case 'assistant':
      // Content may be plain text or a list of parts; the first call is for the one, the second
      // for the other, and parts keep their order.
      return [...messageChunk(message.content), ...recordsOf(message.content).flatMap(translatePart)]
    case 'toolResult':
      return translateResult(message)
    default:
      return []
  }
}

function translatePart(part: JsonRecord): SessionUpdate[] {
  if (part.type === 'text') return messageChunk(part.text)
  if (part.type === 'thinking') return thoughtChunks(part.thinking)
  const toolCallId = textOf(part.id)
  // A call without an id is dropped, since no result could be matched to it.
  if (part.type !== 'toolCall' || !toolCallId) return []
  const [name, input] = [textOf(part.name) ?? '', recordOf(part.arguments) ?? {}]
  const path = textOf(input.path)
  const content = path ? changesOf(name, path, input) : []
  const title = titleOf(name, input)
  return [pendingCall({ toolCallId, title, kind: kindIn(toolKinds, name), rawInput: input, content, path })]
}

/**
 * `write` gives one diff with null as the old text, as the call doesn't tell what was there.
 * `edit` gives its diffs per replacement, so two entries in `edits` are handled one by one.
 */
function changesOf(tool: string, path: string, input: JsonRecord) {
  if (tool === 'write') return diffItem(path, null, input.content)
  if (tool !== 'edit') return []
  return recordsOf(input.edits).flatMap((edit) => diffItem(path, textOf(edit.oldText) ?? '', edit.newText))
}

function titleOf(tool: string, { command, path, pattern }: JsonRecord): string {
  const kind = kindIn(toolKinds, tool)
  if (kind === 'execute') return textOf(command) ?? 'Terminal'
  if (kind === 'other') return tool || 'Tool'
  // For `ls` the verb is `List`, for `grep` it is `Grep`. An empty name must have left above as
  // `other`, because `tool[0]!` needs a first letter.
  const verb = tool === 'ls' ? 'List' : tool[0]!.toUpperCase() + tool.slice(1)
  return titleWith(verb, kind === 'search' ? pattern : path)
}

/**
 * Only `isError === true` counts as failure. A failed edit keeps its text, which tells why;
 * without a tool name the kind stays undefined and the text is shown.
 */
function translateResult(message: JsonRecord): SessionUpdate[] {
  const [toolCallId, tool] = [textOf(message.toolCallId), textOf(message.toolName)]
  if (!toolCallId) return []
  const failed = message.isError === true
  const kind = tool === undefined ? undefined : kindIn(toolKinds, tool)
  // The text would take the place of the diff.
  return [endedCall(toolCallId, { failed, kind, texts: kind === 'edit' && !failed ? [] : textsOf(message.content) })]
}

export const piConversations: ConversationFormat = {
  translateLine,
  titlePart,
  observe: observationOf,
  observeTurnFacts: turnFactsOf,
  observePromptCache: promptCacheEventOf,
  observeSpend: spendOf,
  observeTouchedPaths: touchedPathsOf,
  unreadable: 'pi session replay unreadable',
}
