import type { IndexedRow } from '#backend/storage/session-log/log-index.ts'
import type { RowMark } from './row-marks.ts'

/**
 * What is known of the rows of one log without reading them. Rows are counted from 1, so that a row's number is the `seq`
 * of its update. Every list of rows ascends. What the keys mean is told where rows get them, at `EntryDescriptor`.
 */
export interface SessionHistoryIndex {
  rows: IndexedRow[]
  /** The rows that begin a user's turn. */
  turns: number[]
  plans: number[]
  approves: number[]
  byKey: Map<string, number[]>
  requestKeys: string[]
  queueKeys: string[]
  /** The tool call that shows each subagent, by the key of the subagent's thread; both are keys. */
  cards: Map<string, string>
  /** How many steps the subagent of each tool call has made. */
  steps: Map<string, number>
  /** The marks of rows that were read for them. */
  marks: Map<number, RowMark>
}

export const createHistoryIndex = (): SessionHistoryIndex => ({
  rows: [],
  turns: [],
  plans: [],
  approves: [],
  byKey: new Map(),
  requestKeys: [],
  queueKeys: [],
  cards: new Map(),
  steps: new Map(),
  marks: new Map(),
})

/** Adds the rows that follow those of the index. */
export function appendRows(index: SessionHistoryIndex, rows: readonly IndexedRow[]): void {
  for (const row of rows) {
    const number = index.rows.push(row)
    if (row.cut === 2) index.turns.push(number)
    for (const key of row.refs) addKey(index, key, number, row)
  }
}

function addKey(index: SessionHistoryIndex, key: string, number: number, { cut, refs }: IndexedRow): void {
  if (key === 'plan') index.plans.push(number)
  else if (key === 'approve') index.approves.push(number)
  else {
    const known = index.byKey.get(key)
    if (known) known.push(number)
    else {
      index.byKey.set(key, [number])
      if (key.startsWith('req:')) index.requestKeys.push(key)
      else if (key.startsWith('q:')) index.queueKeys.push(key)
      else if (key.startsWith('cx:')) index.cards.set(key, refs.find(isToolCallKey) ?? '')
    }
    if (key.startsWith('p:') && cut > 0 && refs.some(isToolCallKey)) {
      const toolCallId = key.slice('p:'.length)
      index.steps.set(toolCallId, (index.steps.get(toolCallId) ?? 0) + 1)
    }
  }
}

export const isToolCallKey = (key: string) => key.startsWith('tc:')

/** How many of an ascending list's rows are at or before this one. */
export function countUpTo(rows: readonly number[], row: number): number {
  let from = 0
  let to = rows.length
  while (from < to) {
    const middle = (from + to) >>> 1
    if (rows[middle]! <= row) from = middle + 1
    else to = middle
  }
  return from
}
