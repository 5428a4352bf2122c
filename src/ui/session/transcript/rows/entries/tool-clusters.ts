import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import { clusterPrefix } from './find-row.ts'
import type { ListEntry, ToolClusterEntry } from './list-entries.ts'
import { toolCallPresentationKind } from './presentation-kind.ts'

/** What an agent reads, searches and runs is worth one line together. What it changes or asks for stands alone. */
const isClusterable = (entry: ListEntry): entry is ToolCallEntry =>
  entry.type === 'tool_call' && toolCallPresentationKind(entry) === 'plain'

/** By the first call of a run: rows that stay the same object aren't drawn anew. */
const known = new WeakMap<ToolCallEntry, ToolClusterEntry>()

/** Folds tool calls that follow each other into one row. */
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
