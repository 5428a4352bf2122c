import { countUpTo, type SessionHistoryIndex } from './history-index.ts'

type Rows = Pick<SessionHistoryIndex, 'rows'>

export interface WalkBack {
  /** The last row of the page. */
  end: number
  budgetBytes: number
  /** The bytes that the page holds beside its rows. */
  startBytes?: number
  /** A row that the page must hold. */
  cutLimit?: number
  /** The rows from which the page is chosen; by default, all. */
  only?: readonly number[]
}

/**
 * Finds how far back a page reaches within its budget. The answer is the row before its first one, which stands at a good
 * place to begin: at a user's turn where there is one, else at the beginning of a block.
 */
export function findBase({ rows }: Rows, { end, budgetBytes, startBytes = 0, cutLimit = end, only }: WalkBack): number {
  const rowAt = (place: number) => (only ? only[place - 1]! : place)
  const cutAt = (place: number) => rows[rowAt(place) - 1]!.cut
  const placesUpTo = (row: number) => (only ? countUpTo(only, row) : row)

  let stop = placesUpTo(end)
  for (let bytes = startBytes; stop > 0; stop--) {
    bytes += rows[rowAt(stop) - 1]!.bytes
    if (bytes >= budgetBytes) break
  }
  if (stop === 0) return 0

  const limit = placesUpTo(Math.min(end, cutLimit))
  const start = Math.min(stop, limit)
  for (const cut of [2, 1]) {
    for (let place = start; place <= limit; place++) if (cutAt(place) >= cut) return rowAt(place) - 1
  }
  for (let place = start - 1; place > 0; place--) if (cutAt(place) >= 1) return rowAt(place) - 1
  return 0
}

/** How far a page reaches that begins with this row. */
export function findEnd({ rows }: Rows, first: number, budgetBytes: number): number {
  let bytes = 0
  for (let row = first; row <= rows.length; row++) {
    bytes += rows[row - 1]!.bytes
    if (bytes >= budgetBytes) return row
  }
  return rows.length
}
