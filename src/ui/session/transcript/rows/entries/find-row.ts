import type { ListEntry } from './list-entries.ts'

/** The number of the update that made a row. A reply has only that of its last one. */
export function seqOf(entry: ListEntry | undefined): number | undefined {
  if (!entry || entry.type === 'loading') return undefined
  return entry.type === 'tool_cluster' ? entry.calls[0]?.sourceSeq : entry.sourceSeq
}

/** The id of the row that contains an update: the last one that began before it. */
export function findRowOfUpdate(entries: readonly ListEntry[], seq: number | null): string | undefined {
  if (seq === null) return undefined
  return entries.findLast((entry, index) => {
    // A reply begins with the update after the row before it.
    const before = entry.type === 'assistant' ? seqOf(entries[index - 1]) : undefined
    return (before === undefined ? (seqOf(entry) ?? Infinity) : before + 1) <= seq
  })?.id
}

/**
 * Finds a row by an earlier id. Tool calls are folded into a row with another id when the calls before them are loaded.
 */
export function findRowAgain(entries: readonly ListEntry[], rowId: string): ListEntry | undefined {
  const same = entries.find(({ id }) => id === rowId)
  if (same) return same
  const callId = rowId.replace(clusterPrefix, '')
  return entries.find(
    (entry) => entry.id === callId || (entry.type === 'tool_cluster' && entry.calls.some(({ id }) => id === callId)),
  )
}

export const clusterPrefix = 'tool-cluster:'
