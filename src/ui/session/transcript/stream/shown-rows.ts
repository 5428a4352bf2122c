import type { AssistantEntry, ToolCallEntry, TranscriptEntry } from './entries.ts'
import { rowSeqOf } from './entries.ts'
import type { SessionStreamState } from './stream-state.ts'

type Rows = readonly TranscriptEntry[]

/** All rows of a stream as they stand: the committed ones, and the reply that is being written. */
export function shownRows(stream: SessionStreamState): Rows {
  const rows = loadedRows(stream)
  const reply = replyInProgress(stream)
  return reply ? withReply(rows, reply) : rows
}

/**
 * The same for a view that takes the words of the last row from `streamingPreview`: while text streams into the reply the
 * answer stays the same list, so that nothing has to go through thousands of rows for a few more letters.
 */
export function steadyRows(stream: SessionStreamState): Rows {
  const rows = loadedRows(stream)
  const reply = replyInProgress(stream)
  if (!reply) return rows
  const known = rowsWithReply.get(rows)
  if (known?.at(-1)?.id === reply.id) return known
  const all = withReply(rows, reply)
  rowsWithReply.set(rows, all)
  return all
}

/** Of all ways to copy a long list with one more at its end, this takes by far the least time. */
const withReply = (rows: Rows, reply: AssistantEntry) => rows.toSpliced(rows.length, 0, reply)

const rowsWithReply = new WeakMap<Rows, Rows>()
const rowsAfterBase = new WeakMap<Rows, { baseSeq: number; rows: Rows }>()

/** What stands before the loaded part of the history is there for the other rows, not to be shown. */
function loadedRows({ messages, baseSeq = 0 }: SessionStreamState): Rows {
  if (baseSeq <= 0) return messages
  let known = rowsAfterBase.get(messages)
  if (known?.baseSeq !== baseSeq) {
    known = { baseSeq, rows: keepEntriesWithReferencedToolCalls(messages, baseSeq) }
    rowsAfterBase.set(messages, known)
  }
  return known.rows
}

function replyInProgress({ activeAssistantDraft: draft, streamingPreview }: SessionStreamState): AssistantEntry | null {
  return draft && streamingPreview ? { type: 'assistant', ...draft } : null
}

/** The rows behind the cutoff, and the tool calls that any of them refers to. */
export function keepEntriesWithReferencedToolCalls(entries: Rows, cutoff: number): Rows {
  if (cutoff <= 0) return entries
  const kept = new Set(entries.filter((entry) => isBehind(entry, cutoff)))
  if (kept.size === entries.length) return entries
  const calls = new Map<string, ToolCallEntry>()
  for (const entry of entries) if (entry.type === 'tool_call') calls.set(entry.toolCallId, entry)
  // Grows while it is walked: a call that is kept may refer to another one.
  for (const entry of kept) {
    for (const id of referencedToolCalls(entry)) {
      const call = id === undefined ? undefined : calls.get(id)
      if (call) kept.add(call)
    }
  }
  return entries.filter((entry) => kept.has(entry))
}

/** A request that waits for its answer is shown however old it is. */
function isBehind(entry: TranscriptEntry, cutoff: number): boolean {
  const isRequest = entry.type === 'permission_request' || entry.type === 'elicitation_request'
  return (isRequest && !entry.resolved) || (rowSeqOf(entry) ?? Infinity) > cutoff
}

function referencedToolCalls(entry: TranscriptEntry): (string | undefined)[] {
  switch (entry.type) {
    case 'permission_request':
      return [entry.parentToolCallId, entry.toolCall.toolCallId]
    case 'elicitation_request':
      return [entry.parentToolCallId, entry.toolCallId]
    default:
      return [entry.parentToolCallId]
  }
}

/** The tool calls among the rows and behind them, in their order. */
export function transcriptToolCalls(rows: Rows, deferred: readonly ToolCallEntry[]): readonly ToolCallEntry[] {
  return [...rows.filter((entry) => entry.type === 'tool_call'), ...deferred]
}
