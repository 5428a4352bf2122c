import type { AssistantEntry, ToolCallEntry, TranscriptEntry } from './entries.ts'
import { rowSeqOf } from './entries.ts'
import type { SessionStreamState } from './stream-state.ts'

type Rows = readonly TranscriptEntry[]

/** All rows of a stream, with the reply that is being written. */
export function shownRows(stream: SessionStreamState): Rows {
  const rows = loadedRows(stream)
  const reply = replyInProgress(stream)
  return reply ? withReply(rows, reply) : rows
}

/**
 * All rows of a stream, for a view that takes the text of the last row from `streamingPreview`. The array stays the
 * same while that text grows, so that thousands of rows aren't compared for a few more letters.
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

/** Copies a long list with one more row at its end; `toSpliced` is by far the fastest way. */
const withReply = (rows: Rows, reply: AssistantEntry) => rows.toSpliced(rows.length, 0, reply)

const rowsWithReply = new WeakMap<Rows, Rows>()
const rowsAfterBase = new WeakMap<Rows, { baseSeq: number; rows: Rows }>()

/** Leaves out the rows before the loaded part of the history, which are there only because others refer to them. */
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

/** The rows after the cutoff, and the tool calls to which any of them refers. */
export function keepEntriesWithReferencedToolCalls(entries: Rows, cutoff: number): Rows {
  if (cutoff <= 0) return entries
  const kept = new Set(entries.filter((entry) => isBehind(entry, cutoff)))
  if (kept.size === entries.length) return entries
  const calls = new Map<string, ToolCallEntry>()
  for (const entry of entries) if (entry.type === 'tool_call') calls.set(entry.toolCallId, entry)
  // The set grows while the loop runs, since a kept call may refer to another one.
  for (const entry of kept) {
    for (const id of referencedToolCalls(entry)) {
      const call = id === undefined ? undefined : calls.get(id)
      if (call) kept.add(call)
    }
  }
  return entries.filter((entry) => kept.has(entry))
}

/** Whether an entry comes after the cutoff. A waiting request is shown however old it is. */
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

/** All tool calls in order: those among the rows, and then the deferred ones. */
export function transcriptToolCalls(rows: Rows, deferred: readonly ToolCallEntry[]): readonly ToolCallEntry[] {
  return [...rows.filter((entry) => entry.type === 'tool_call'), ...deferred]
}
