import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { clusterPrefix } from './find-row.ts'
import type { ListEntry, ToolClusterEntry } from './list-entries.ts'
import { toolCallPresentationKind } from './presentation-kind.ts'

/**
 * Whether a tool call can share a row with others: only one that reads, searches or runs something. Changes and
 * questions have rows of their own.
 */
const isClusterable = (entry: ListEntry): entry is ToolCallEntry =>
  entry.type === 'tool_call' && toolCallPresentationKind(entry) === 'plain'

/**
 * The last cluster for each first call. It is used again while it is the same, because rows render anew when they get
 * another object.
 */
const known = new WeakMap<ToolCallEntry, ToolClusterEntry>()

/** Folds consecutive tool calls into one row. */
export function clusterToolCalls(entries: readonly ListEntry[]): readonly ListEntry[] {
  const rows: ListEntry[] = []
  let run: ToolCallEntry[] = []
  const endRun = () => {
    const [first] = run
    if (first) rows.push(run.length === 1 ? first : clusterOf(first, run))
    run = []
  }
  for (const entry of entries) {
    if (isClusterable(entry)) run.push(entry)
    else {
      endRun()
      rows.push(entry)
    }
  }
  endRun()
  return rows
}

function clusterOf(first: ToolCallEntry, calls: readonly ToolCallEntry[]): ToolClusterEntry {
  const before = known.get(first)
  if (before?.calls.length === calls.length && before.calls.every((call, index) => call === calls[index])) return before
  const { sessionId, timestamp } = first
  const cluster: ToolClusterEntry = {
    type: 'tool_cluster',
    id: clusterPrefix + first.id,
    sessionId,
    ...(timestamp && { timestamp }),
    calls,
  }
  known.set(first, cluster)
  return cluster
}
