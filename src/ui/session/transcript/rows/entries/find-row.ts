import type { ListEntry } from './list-entries.ts'

/** The update that made a row; a reply knows only the one that it ends with. */
export function seqOf(entry: ListEntry | undefined): number | undefined {
  if (!entry || entry.type === 'loading') return undefined
  return entry.type === 'tool_cluster' ? entry.calls[0]?.sourceSeq : entry.sourceSeq
}

/** The row that an update went into: the last one that had begun by then. */
export function findRowOfUpdate(entries: readonly ListEntry[], seq: number | null): string | undefined {
  if (seq === null) return undefined
  return entries.findLast((entry, index) => {
    // A reply begins after the row before.
    const before = entry.type === 'assistant' ? seqOf(entries[index - 1]) : undefined
    return (before === undefined ? (seqOf(entry) ?? Infinity) : before + 1) <= seq
  })?.id
}

/** A row by the id that it had. Steps are folded into a row of another id when the ones before them are loaded. */
export function findRowAgain(entries: readonly ListEntry[], rowId: string): ListEntry | undefined {
  const same = entries.find(({ id }) => id === rowId)
  if (same) return same
  const callId = rowId.replace(clusterPrefix, '')
  return entries.find(
    (entry) => entry.id === callId || (entry.type === 'tool_cluster' && entry.calls.some(({ id }) => id === callId)),
  )
}

export const clusterPrefix = 'tool-cluster:'
