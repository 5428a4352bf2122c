import { hash } from 'node:crypto'
import type { ConversationStore, StoredRecord } from './conversation-store.ts'

/** The records of a conversation in their order. Places are their numbers. */
export interface RecordList {
  count: number
  /** Identifies a record's content: a record that was changed has another key. */
  keyOf(index: number): string | Promise<string>
  /** Milliseconds. */
  changedAt: number
  /** How many of the last records may still change. */
  openRecords: number
  bytesOf(index: number): number
  recordAt(index: number): unknown
  close(): void | Promise<void>
}

export function createListStore({ count: size, openRecords, ...list }: RecordList): ConversationStore {
  const settled = Math.max(0, size - openRecords)
  const recordAt = async (index: number): Promise<StoredRecord> => {
    const record = await list.recordAt(index)
    return { start: index, end: index + 1, record, bytes: list.bytesOf(index) }
  }

  return {
    size,
    settled,
    changedAt: list.changedAt,
    async digest(place) {
      const ends = place > 0 && place <= size ? [await list.keyOf(0), await list.keyOf(place - 1)] : []
      return hash('sha256', JSON.stringify(ends))
    },
    back(place, bytes) {
      let start = Math.min(place, size)
      for (let taken = 0; start > 0 && taken + list.bytesOf(start - 1) <= bytes; start--)
        taken += list.bytesOf(start - 1)
      // A single record may be larger than what is wanted.
      return start === place ? Math.max(0, place - 1) : start
    },
    async read(from, { to, bytes }, onRecord) {
      const limit = Math.min(to, settled)
      let next = from
      for (let taken = 0; next < limit && taken < bytes; next++) {
        taken += list.bytesOf(next)
        onRecord(await recordAt(next))
      }
      return { next, isDone: next >= limit }
    },
    readOpen: (from) =>
      Promise.all(Array.from({ length: Math.max(0, size - from) }, (_, each) => recordAt(from + each))),
    [Symbol.asyncDispose]: async () => list.close(),
  }
}
