/*
 * Turns Grok's stored records into the updates, turn facts, times and paths that
 * `grokConversations` offers. Apart from the time, these are read through `updateIn`, and a record
 * that it doesn't recognise yields nothing. Opening a conversation wraps its line store to count
 * the recognised records, so that a whole file without one is reported instead of shown as empty.
 * Before the first prompt, an empty list store takes its place.
 */
import { stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { ToolCallContent, ToolCallStatus, ToolKind } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import type { TurnFacts } from '#backend/storage/insights/folding/turn-facts.ts'
import type { ConversationStore } from '#backend/agents/conversations/stores/conversation-store.ts'
import { openLineStore } from '#backend/agents/conversations/stores/line-store.ts'
import { createListStore } from '#backend/agents/conversations/stores/list-store.ts'
import type { ConversationFormat } from '../members/conversation-format.ts'
import { usageOfWholeInput } from '../shared/token-usage.ts'
import { diffItem, fromAgent, messageChunk, textItems, userChunk } from '../shared/transcript-updates.ts'
import { summaryFile } from './home.ts'

/**
 * Both lists serve as filters: a kind or status from a record is kept only when it stands here.
 */
const kinds: ToolKind[] = [
  'read',
  'edit',
  'delete',
  'move',
  'search',
  'execute',
  'think',
  'fetch',
  'switch_mode',
  'other',
]
const statuses: ToolCallStatus[] = ['pending', 'in_progress', 'completed', 'failed']

/**
 * The update in a stored record. Grok stores the notifications of the protocol as it sends them, and its own beside
 * them.
 */
function updateIn(record: unknown): JsonRecord | undefined {
  const { method, params } = recordOf(record) ?? {}
  const update = recordOf(recordOf(params)?.update)
  // `endsWith` also accepts the method with a prefix before it. A record without a text
  // `sessionUpdate` is refused, so callers can switch on that member.
  return isText(method) && method.endsWith('session/update') && isText(update?.sessionUpdate) ? update : undefined
}

export function translateLine(record: unknown): SessionUpdate[] {
  const update = updateIn(record)
  const text = textOf(recordOf(update?.content)?.text)
  switch (update?.sessionUpdate) {
    case 'user_message_chunk':
      return userChunk(text)
    case 'agent_message_chunk':
      return messageChunk(text)
    case 'agent_thought_chunk':
      return text ? [fromAgent({ sessionUpdate: 'agent_thought_chunk', content: { type: 'text', text } })] : []
    case 'tool_call':
    case 'tool_call_update':
      return translateToolCall(update)
    default:
      return []
  }
}

function translateToolCall(entry: JsonRecord): SessionUpdate[] {
  const toolCallId = textOf(entry.toolCallId)
  // Without an id, an update couldn't be matched to its call, so the record is dropped.
  if (!toolCallId) return []
  const [content, locations] = [recordsOf(entry.content).flatMap(contentOf), locationsOf(entry)]
  // Members that are missing, unknown or empty have to be removed, not left undefined, because
  // `Object.assign` below would copy the undefined over a default. So a status of `odd` becomes
  // `pending` in a new call.
  const members = withoutUndefined({
    title: textOf(entry.title),
    kind: kinds.find((kind) => kind === entry.kind),
    status: statuses.find((status) => status === entry.status),
    content: content.length > 0 ? content : undefined,
    locations: locations.length > 0 ? locations : undefined,
  })
  const [rawInput, rawOutput] = [recordOf(entry.rawInput), recordOf(entry.rawOutput)]
  if (entry.sessionUpdate === 'tool_call_update') {
    // An update gets no defaults, since those would claim a title, kind or status that the record
    // doesn't give. It carries the raw output, and a new call the raw input.
    return [fromAgent({ sessionUpdate: 'tool_call_update', toolCallId, ...members, ...(rawOutput && { rawOutput }) })]
  }
  const call = Object.assign({ title: 'Tool', kind: 'other', status: 'pending' } as const, members)
  return [fromAgent({ sessionUpdate: 'tool_call', toolCallId, ...call, ...(rawInput && { rawInput }) })]
}

function contentOf({ type, content, path, oldText, newText }: JsonRecord): ToolCallContent[] {
  if (type === 'content') return textItems([recordOf(content)?.text])
  // A diff needs a path. Without an old text it gets null, which is kept apart from an old text
  // that is there.
  return type === 'diff' && textOf(path) ? diffItem(path as string, isText(oldText) ? oldText : null, newText) : []
}

const locationsOf = ({ locations }: JsonRecord) =>
  recordsOf(locations).flatMap((location) => {
    const [path, line] = [textOf(location.path), finiteNumberOf(location.line)]
    // The comparison with undefined keeps a line of 0, which a plain truth check would drop.
    return path ? [{ path, ...(line !== undefined && { line }) }] : []
  })

export function stopReasonOf(record: unknown): string | undefined {
  // Only the record that ends a turn gives a reason; for other updates the answer is undefined.
  const update = updateIn(record)
  return update?.sessionUpdate === 'turn_completed' ? textOf(update.stop_reason) : undefined
}

export function turnFactsOf(record: unknown): TurnFacts | null {
  const update = updateIn(record)
  const usage = update?.sessionUpdate === 'turn_completed' ? recordOf(update.usage) : undefined
  if (!usage) return null
  const turnUsage = usageOfWholeInput({
    input: usage.inputTokens,
    output: usage.outputTokens,
    cacheRead: usage.cachedReadTokens,
    cacheWrite: usage.cacheCreationTokens,
    thought: usage.reasoningTokens,
  })
  // Sub-agents count as well, and may have worked with other models.
  const [id, ...others] = Object.keys(recordOf(usage.modelUsage) ?? {})
  // The model is named only when `modelUsage` has exactly one key. With none or several, the usage
  // is still reported, but for no model.
  return { turnUsage, ...(id && others.length === 0 && { model: { id, declared: 'response' } }) }
}

/** When a record was written. Grok counts in seconds. */
export function timeOf(record: unknown): string | undefined {
  const { timestamp, params } = recordOf(record) ?? {}
  const exact = finiteNumberOf(recordOf(recordOf(params)?._meta)?.agentTimestampMs)
  // The exact time in milliseconds goes first; otherwise a `timestamp` of 1 becomes 1000 ms. With
  // neither, the date is invalid, `toJSON` gives null, and the answer is undefined.
  return new Date(exact ?? (finiteNumberOf(timestamp) ?? NaN) * 1000).toJSON() ?? undefined
}

/**
 * `flatMap` flattens the empty list away, so content other than a diff with a path adds nothing.
 */
export const touchedPathsOf = (record: unknown) =>
  recordsOf(updateIn(record)?.content).flatMap(({ type, path }) => (type === 'diff' && textOf(path)) || [])

/** Opens a conversation. Its updates are written from the first prompt on; until then there is only its summary. */
async function openConversation(path: string): Promise<ConversationStore> {
  let lines: ConversationStore
  try {
    lines = await openLineStore(path)
  } catch (err) {
    // Only a missing file leads to the summary; other errors go on to the caller. When the summary
    // is missing too, the error of `stat` does.
    if (!isMissing(err)) throw err
    const { mtimeMs: changedAt } = await stat(join(dirname(path), summaryFile))
    return createListStore({ ...nothing, changedAt })
  }
  return {
    ...lines,
    async read(from, options, onRecord) {
      const counts = { updates: 0, skipped: 0 }
      const found = await lines.read(from, options, (record) => {
        // Records are only counted here, and each is still passed on, recognised or not.
        counts[updateIn(record.record) ? 'updates' : 'skipped']++
        onRecord(record)
      })
      // Only a read from the start that reached the end can judge the whole file; a partial one
      // may well meet no updates. An empty file has skipped nothing, so it passes. The error comes
      // after `onRecord` has had its records.
      if (from === 0 && found?.isDone && counts.updates === 0 && counts.skipped > 0)
        throw new Error('grok session replay found no session update lines')
      return found
    },
  }
}

/**
 * The members of a list store that holds no records; `openConversation` adds the summary's time of
 * change.
 */
const nothing = { count: 0, openRecords: 0, keyOf: () => '', bytesOf: () => 0, recordAt: () => undefined, close() {} }

export const grokConversations: ConversationFormat = {
  open: openConversation,
  translateLine,
  stopReasonOf,
  timeOf,
  observeTurnFacts: turnFactsOf,
  observeTouchedPaths: touchedPathsOf,
  unreadable: 'grok session replay unreadable',
}
