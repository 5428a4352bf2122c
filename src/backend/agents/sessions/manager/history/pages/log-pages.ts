import type { SequencedUpdate, SessionHistoryAround, SessionHistoryPage } from '#common/session/stream.ts'
import { findClosure, followKeys } from './closure.ts'
import { countUpTo, isToolCallKey, type SessionHistoryIndex } from './history-index.ts'
import { findBase, findEnd } from './page-bounds.ts'
import type { PagedLog } from './paged-log.ts'

/** What a reader wants to see of a history. Of several members the first one that fits the log counts, in this order. */
export interface HistoryRequest {
  earlier?: { epoch: string; beforeSeq: number }
  around?: Extract<SessionHistoryAround, { rowId: number }>
  later?: Extract<SessionHistoryAround, { afterSeq: number }>
  since?: { epoch: string; sinceSeq: number }
}

export interface PageOptions {
  budgetBytes: number
  /**
   * Called when what the page needs of the rows before it exceeds the budget. The page gets those rows all the same.
   */
  onLargeClosure?: (closure: { rows: number; bytes: number; budgetBytes: number }) => void
}

/** Reads a page; the latest one when nothing of the request fits the log. */
export function readPage(log: PagedLog, request: HistoryRequest, options: PageOptions): SessionHistoryPage {
  const { earlier, around, later, since } = request
  const { epoch, index } = log
  const { budgetBytes } = options
  const count = index.rows.length
  if (earlier?.epoch === epoch) return pageUpTo(log, clampRow(earlier.beforeSeq, count), options)
  const anchorSeq = around?.logId === log.logId ? findRow(index, around.rowId) : 0
  if (anchorSeq > 0) {
    const end = findEnd(index, anchorSeq, budgetBytes / 2)
    return { ...pageUpTo(log, end, options, anchorSeq), anchorSeq }
  }
  if (later?.epoch === epoch) {
    const base = clampRow(later.afterSeq, count)
    return pageOf(log, base, findEnd(index, base + 1, budgetBytes), options)
  }
  const news = since?.epoch === epoch ? newsSince(log, Math.max(0, Math.floor(since.sinceSeq)), budgetBytes) : undefined
  return news ?? pageUpTo(log, count, options)
}

const clampRow = (seq: number, count: number) => Math.min(Math.max(0, Math.floor(seq)), count)

/** The number of a stored row; 0 when the log has none of this id. */
const findRow = ({ rows }: SessionHistoryIndex, rowId: number) => rows.findIndex((row) => row.rowId === rowId) + 1

function pageUpTo(log: PagedLog, end: number, options: PageOptions, cutLimit?: number): SessionHistoryPage {
  const { index, tail } = log
  const ownTail = end === index.rows.length ? tail : []
  const startBytes = ownTail.reduce((sum, { update }) => sum + JSON.stringify(update).length, 0)
  const base = findBase(index, { end, budgetBytes: options.budgetBytes, startBytes, cutLimit })
  return pageOf(log, base, end, options)
}

function pageOf(log: PagedLog, base: number, end: number, options: PageOptions): SessionHistoryPage {
  const { index } = log
  const rows = rowsBetween(base, end)
  const closure = base === 0 ? [] : findClosure(log, base, keysOf(index, rows))
  reportSize(index, closure, options)
  return {
    ...answer(log, rows, end),
    baseSeq: base,
    closure: log.read(closure),
    turnsBefore: countUpTo(index.turns, base),
    earlier: base > 0 ? { beforeSeq: base } : null,
    later: end < index.rows.length ? { afterSeq: end } : null,
    ...stepsOf(index, [...closure, ...rows]),
  }
}

/**
 * The page with what came since. Undefined when that is more than the budget allows: whoever was away for so long
 * begins at the latest page.
 */
function newsSince(log: PagedLog, sinceSeq: number, budgetBytes: number): SessionHistoryPage | undefined {
  const { index } = log
  const count = index.rows.length
  if (sinceSeq < count && findEnd(index, sinceSeq + 1, budgetBytes) < count) return undefined
  const rows = rowsBetween(sinceSeq, count)
  const { updates, ...rest } = answer(log, rows, count)
  return { ...rest, updates: updates.filter(({ seq }) => seq > sinceSeq), ...stepsOf(index, rows) }
}

/**
 * What the subagent of one tool call did. The steps stand far apart in the log, so the closure reaches up to the page's
 * end: it holds the card itself, and the ends of the turns that its steps were in.
 */
export function readSubagentPage(
  log: PagedLog,
  toolCallId: string,
  before: { epoch: string; beforeSeq: number } | undefined,
  options: PageOptions,
): SessionHistoryPage {
  const { epoch, index } = log
  const count = index.rows.length
  const end = before?.epoch === epoch ? clampRow(before.beforeSeq, count) : count
  const steps = index.byKey.get(`p:${toolCallId}`) ?? []
  const found = findBase(index, { end, budgetBytes: options.budgetBytes, only: steps })
  const stepsBefore = countUpTo(steps, found)
  const base = stepsBefore === 0 ? 0 : found
  const rows = steps.slice(stepsBefore, countUpTo(steps, end))
  if (rows.length === 0) return { epoch, lastSeq: count + log.tail.length, updates: [], baseSeq: 0, earlier: null }

  const shown = new Set(rows)
  const closure = followKeys(index, end, keysOf(index, rows)).filter((row) => !shown.has(row))
  reportSize(index, closure, options)
  return {
    ...answer(log, rows, end),
    baseSeq: base,
    closure: log.read(closure),
    turnsBefore: countUpTo(index.turns, base),
    earlier: base > 0 ? { beforeSeq: base } : null,
    ...stepsOf(index, [...closure, ...rows]),
  }
}

function answer(log: PagedLog, rows: readonly number[], end: number) {
  const { epoch, index, tail } = log
  const updates: SequencedUpdate[] = log.read(rows)
  const count = index.rows.length
  return { epoch, lastSeq: count + tail.length, updates: end === count ? [...updates, ...tail] : updates }
}

const rowsBetween = (base: number, end: number) =>
  Array.from({ length: Math.max(0, end - base) }, (_, place) => base + place + 1)

const keysOf = ({ rows }: SessionHistoryIndex, numbers: readonly number[]) =>
  new Set(numbers.flatMap((row) => rows[row - 1]!.refs))

function reportSize({ rows }: SessionHistoryIndex, closure: readonly number[], options: PageOptions): void {
  const { budgetBytes, onLargeClosure } = options
  const bytes = closure.reduce((sum, row) => sum + rows[row - 1]!.bytes, 0)
  if (bytes > budgetBytes) onLargeClosure?.({ rows: closure.length, bytes, budgetBytes })
}

/** How many steps the subagents have made whose cards are among the rows. */
function stepsOf(index: SessionHistoryIndex, rows: readonly number[]): Pick<SessionHistoryPage, 'subagentSteps'> {
  const cards = [...keysOf(index, rows)]
    .filter(isToolCallKey)
    .map((key) => key.slice('tc:'.length))
    .filter((toolCallId) => index.byKey.has(`p:${toolCallId}`))
  if (cards.length === 0) return {}
  const byCard = Object.fromEntries(cards.map((toolCallId) => [toolCallId, index.steps.get(toolCallId) ?? 0]))
  return { subagentSteps: { asOfSeq: index.rows.length, byCard } }
}
