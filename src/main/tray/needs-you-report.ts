/*
 * Turns the unknown value that a page sends into a report the tray can use. Totals and urgency are
 * strict, and one bad value refuses the whole report, while rows and reasons are checked singly
 * and dropped alone.
 */
import {
  maxNeedsYouRows,
  needsYouReasons,
  type NeedsYouReason,
  type NeedsYouReport,
  type NeedsYouRow,
} from '#common/attention/needs-you.ts'
import { recordOf, textOf } from '#common/json/read.ts'

/**
 * In UTF-16 units. A longer title or text is cut, a longer id refused, since a shortened one would
 * name something else.
 */
const maxLengths = { id: 200, title: 200, text: 300 }

/** A page's report; undefined when it can't be trusted whole. Rows that can't be are left out. */
export function parseNeedsYouReport(value: unknown): NeedsYouReport | undefined {
  const report = recordOf(value)
  const [count, attention, working] = [report?.count, report?.attention, report?.working].map(countOf)
  // Null is a valid answer, undefined an unknown reason that refuses the report.
  const urgent = report?.urgent === null ? null : reasonOf(report?.urgent)
  if (!report || !Array.isArray(report.rows) || urgent === undefined) return undefined
  // Those that need attention are part of the count, so 3 of 2 is refused.
  if (count === undefined || attention === undefined || working === undefined || attention > count) return undefined
  // Cut before parsing, so a bad row isn't replaced by one from beyond the limit.
  const rows = report.rows.slice(0, maxNeedsYouRows).flatMap((row) => parseNeedsYouRow(row) ?? [])
  const reasons = recordOf(report.askOrvane)?.reasons
  const askOrvane = Array.isArray(reasons) ? { reasons: reasons.flatMap((reason) => reasonOf(reason) ?? []) } : null
  // Never fewer than the rows shown: a count of 1 with 3 good rows becomes 3.
  return { count: Math.max(count, rows.length), attention, urgent, working, rows, askOrvane }
}

export function parseNeedsYouRow(value: unknown): NeedsYouRow | undefined {
  const row = recordOf(value)
  const [taskId, sessionId, terminalId] = [idOf(row?.taskId), idOf(row?.sessionId), idOf(row?.terminalId)]
  const [title, word, detail] = [row?.title, row?.word, row?.detail]
  const reason = reasonOf(row?.reason)
  // A session without a task stands for itself.
  const hasPlace = taskId !== undefined || (row?.taskId === null && sessionId !== undefined)
  // A `taskId` that is missing or too long refuses the row even with a session; only an explicit
  // null lets the session stand in.
  if (!hasPlace || !reason || typeof word !== 'string' || typeof detail !== 'string') return undefined
  if (typeof title !== 'string' || title === '') return undefined
  return {
    taskId: taskId ?? null,
    title: cut(title, maxLengths.title),
    reason,
    word: cut(word, maxLengths.text),
    detail: cut(detail, maxLengths.text),
    ...(sessionId !== undefined && { sessionId }),
    ...(terminalId !== undefined && { terminalId }),
  }
}

/**
 * Refuses 1.5, -1, NaN and the text `'1'` alike.
 */
const countOf = (value: unknown) =>
  Number.isSafeInteger(value) && (value as number) >= 0 ? (value as number) : undefined
const idOf = (value: unknown) => {
  const id = textOf(value)
  return id && id.length <= maxLengths.id ? id : undefined
}
const reasonOf = (value: unknown): NeedsYouReason | undefined => needsYouReasons.find((reason) => reason === value)

/** Cuts a text. That may split an emoji, and the desktop's bus refuses half of one. */
const cut = (text: string, maxLength: number) => text.slice(0, maxLength).toWellFormed()
