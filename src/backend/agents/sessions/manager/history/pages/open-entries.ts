import type { RequestMark } from '#backend/agents/sessions/tracking/request-marks.ts'
import { countUpTo, isToolCallKey } from './history-index.ts'
import type { PagedLog } from './paged-log.ts'
import { rowMarkOf, type RowMark } from './row-marks.ts'

/** A request that waits for its answer, or a prompt that waits for its turn. */
export interface OpenEntry {
  key: string
  /** The row from which on the entry has been open. */
  raisedAt: number
  /** The request, when it is one. */
  request?: RequestMark
}

type Log = Pick<PagedLog, 'index' | 'read'>

export const openRequestsAt = (log: Log, row: number) => openEntriesAt(log, log.index.requestKeys, row)
export const queuedPromptsAt = (log: Log, row: number) => openEntriesAt(log, log.index.queueKeys, row)

function openEntriesAt(log: Log, keys: readonly string[], row: number): OpenEntry[] {
  const { byKey, marks } = log.index
  const unsettled: { key: string; rows: readonly number[]; count: number }[] = []
  const unread: number[] = []
  for (const key of keys) {
    const rows = byKey.get(key)!
    const count = countUpTo(rows, row)
    const last = rows[count - 1]
    if (last === undefined || settlesByItself(log, last)) continue
    unsettled.push({ key, rows, count })
    if (!marks.has(last)) unread.push(last)
  }
  readMarks(log, unread)
  return unsettled.flatMap(({ key, rows, count }) => findOpenRun(log, key, rows, count) ?? [])
}

/** Finds since when an entry is open, from the last of `count` rows back to the one that settled the entry before. */
function findOpenRun(log: Log, key: string, rows: readonly number[], count: number): OpenEntry | undefined {
  let open: OpenEntry | undefined
  for (let place = count - 1; place >= 0; place--) {
    const row = rows[place]!
    if (settlesByItself(log, row)) break
    const { request, queued } = markOf(log, row)
    const opens = key.startsWith('q:') ? queued : request && request.opens !== null
    if (opens === false) break
    if (opens) open = { key, raisedAt: row, request: open?.request ?? request }
  }
  return open
}

/**
 * Whether a row settles an entry, as a prompt that was sent or an answer does. Its description says so, and the row
 * needn't be read.
 */
function settlesByItself({ index }: Log, row: number): boolean {
  const { cut, refs } = index.rows[row - 1]!
  return cut === 2 || (cut === 0 && refs[0]!.startsWith('req:') && !refs.some(isToolCallKey))
}

function markOf(log: Log, row: number): RowMark {
  const { marks } = log.index
  if (!marks.has(row)) readMarks(log, [row])
  return marks.get(row)!
}

function readMarks({ index, read }: Log, rows: readonly number[]): void {
  if (rows.length === 0) return
  const ascending = [...new Set(rows)].toSorted((a, b) => a - b)
  for (const { seq, update } of read(ascending)) index.marks.set(seq, rowMarkOf(update))
}
