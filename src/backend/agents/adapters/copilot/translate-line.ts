/*
 * Translates the recorded events of a Copilot conversation into session updates, one record at a
 * time. A tool call is announced by a message's request or by its start event, whichever comes
 * first, and is kept in `state.open` until its result arrives. That state links the events, so
 * records must be passed in their order with the same state object. Messages and calls of child
 * agents, and calls of hidden tools, give no updates.
 */
import { isText } from '#common/json/checks.ts'
import { parseJson, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ConversationFormat } from '../members/conversation-format.ts'
import {
  diffItem,
  endedCall,
  fromAgent,
  kindIn,
  messageChunk,
  pendingCall,
  thoughtChunks,
  titleWith,
  userChunk,
} from '../shared/transcript-updates.ts'
import { observationOf, touchedPathsOf, turnFactsOf } from './event-facts.ts'

/** Plain JSON, so that it can be stored between two reads of one file. */
interface LineState {
  /** The tool calls that have no result yet, by id. */
  open?: Record<string, { name: string } | { skip: true }>
}

/** Tools that only steer the program's own screen, and aren't shown. */
const hiddenTools = ['report_intent', 'task_complete']

const toolKinds: Record<string, ToolKind> = {
  bash: 'execute',
  powershell: 'execute',
  view: 'read',
  edit: 'edit',
  create: 'edit',
  apply_patch: 'edit',
  grep: 'search',
  rg: 'search',
  glob: 'search',
  web_fetch: 'fetch',
  web_search: 'fetch',
  task: 'think',
}

export function translateLine(record: unknown, state: LineState): SessionUpdate[] {
  const { type, id: messageId, data: given, agentId } = recordOf(record) ?? {}
  const data = recordOf(given)
  if (!data) return []
  // Either mark is enough: a parent tool call in the data or an agent id on the event itself.
  const isChilds = (data.parentToolCallId ?? agentId ?? null) !== null
  const open = (state.open ??= {})
  const toolCallId = textOf(data.toolCallId)
  // `Object.hasOwn` keeps an id such as `toString` from matching an inherited member of the plain
  // object.
  const call = toolCallId && Object.hasOwn(open, toolCallId) ? open[toolCallId] : undefined

  function begin({ toolCallId: id, name, arguments: input }: JsonRecord): SessionUpdate[] {
    // Assigning to `__proto__` would change the object's prototype and store no entry, so a call
    // with that id is ignored.
    if (!isText(id) || id === '' || id === '__proto__') return []
    const tool = textOf(name) ?? ''
    const skip = isChilds || hiddenTools.includes(tool)
    // A skipped call is remembered too. Its later start and result are then left out even when
    // they bear no mark of a child themselves.
    open[id] = skip ? { skip } : { name: tool }
    return skip ? [] : [describeCall(id, tool, input)]
  }

  switch (type) {
    case 'user.message':
      // With a `source`, the program itself speaks, as when it loads a skill.
      return isChilds || textOf(data.source)?.startsWith('skill-') ? [] : userChunk(data.content, textOf(messageId))
    case 'assistant.message': {
      const said = isChilds ? [] : [...thoughtChunks(data.reasoningText), ...messageChunk(data.content)]
      // Requests of a child still go through `begin`, which gives no update for them but records
      // them as skipped.
      return [...said, ...recordsOf(data.toolRequests).flatMap(begin)]
    }
    case 'tool.execution_start':
      // A start whose call was already announced only moves it to `in_progress`. Otherwise it is
      // the first sign of the call and announces it.
      if (!call) return begin({ ...data, name: data.toolName })
      return 'skip' in call
        ? []
        : [fromAgent({ sessionUpdate: 'tool_call_update', toolCallId: toolCallId!, status: 'in_progress' })]
    case 'tool.execution_complete':
      if (!toolCallId) return []
      delete open[toolCallId]
      // A result without a known call is still shown, though without a kind, since its tool's name
      // isn't known.
      return isChilds || (call && 'skip' in call) ? [] : [describeResult(toolCallId, call?.name, data)]
    case 'session.task_complete':
      return isChilds ? [] : messageChunk(data.summary)
    default:
      return []
  }
}

function describeCall(toolCallId: string, tool: string, given: unknown): SessionUpdate {
  // Arguments may be an object or text. The text `{"path":"a.ts"}` becomes an object with a path,
  // while text that isn't a JSON object is kept whole under `input`.
  const parsed = isText(given) ? parseJson(given) : given
  // A patch comes as it is written.
  const input = recordOf(parsed) ?? (isText(given) ? { input: given } : {})
  const path = textOf(input.path)
  const content = path ? changeOf(tool, path, input) : []
  return pendingCall({
    toolCallId,
    title: titleOf(tool, input),
    kind: kindIn(toolKinds, tool),
    rawInput: input,
    content,
    path,
  })
}

function changeOf(tool: string, path: string, input: JsonRecord) {
  if (tool === 'edit') return diffItem(path, textOf(input.old_str) ?? '', input.new_str)
  // A created file has null as its old text, where an edit without `old_str` has an empty one.
  return tool === 'create' ? diffItem(path, null, input.file_text) : []
}

function titleOf(tool: string, { command, path, pattern }: JsonRecord): string {
  if (tool === 'bash' || tool === 'powershell') return textOf(command) ?? 'Terminal'
  if (tool === 'view') return titleWith('Read', path)
  if (tool === 'edit') return titleWith('Edit', path)
  if (tool === 'create') return titleWith('Create', path)
  if (tool === 'grep') return titleWith('Search', pattern)
  return tool === 'glob' ? titleWith('Find', pattern) : tool || 'Tool'
}

function describeResult(toolCallId: string, tool: string | undefined, { success, result, error }: JsonRecord) {
  const failed = success === false
  // A failed call shows its error, given as a record with a message or as plain text. Without one
  // it falls back on the content of the result.
  const text = (failed && textOf(recordOf(error)?.message ?? error)) || recordOf(result)?.content
  // The announced call already carries the diff of a successful edit or creation, so no text is
  // sent with its result.
  const keepsDiff = !failed && (tool === 'edit' || tool === 'create')
  return endedCall(toolCallId, {
    failed,
    kind: tool ? kindIn(toolKinds, tool) : undefined,
    texts: keepsDiff ? [] : [text],
  })
}

export const copilotConversations: ConversationFormat = {
  translateLine,
  observe: observationOf,
  observeTurnFacts: turnFactsOf,
  observeTouchedPaths: touchedPathsOf,
  unreadable: 'copilot session replay unreadable',
}
