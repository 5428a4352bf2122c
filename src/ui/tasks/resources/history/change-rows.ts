import { diffLines } from 'diff'
import { readTaskListLine } from '../notes/task-list-line.ts'

export type ChangeRow =
  | { kind: 'context' | 'added' | 'removed'; text: string }
  /** Only its box changed. `item` is the line of the newer text. */
  | { kind: 'ticked' | 'unticked'; text: string; item: string }
  | { kind: 'gap'; lines: string[] }

type PlainRow = Exclude<ChangeRow, { kind: 'gap' }>

const shownBefore = 3
const shownAfter = 2

/** What turned one text into another, line by line. Ticking a box is one row. */
export function noteChangeRows(older: string, newer: string): ChangeRow[] {
  const rows: PlainRow[] = []
  let removed: string[] = []
  const flushRemoved = () => {
    rows.push(...removed.map((text) => ({ kind: 'removed' as const, text })))
    removed = []
  }
  for (const part of diffLines(ended(older), ended(newer))) {
    const lines = part.value.split('\n').slice(0, -1)
    if (part.removed) removed = lines
    else if (part.added) {
      const added = lines.map((text) => tickOf(text, removed) ?? { kind: 'added' as const, text })
      flushRemoved()
      rows.push(...added)
    } else {
      flushRemoved()
      rows.push(...lines.map((text) => ({ kind: 'context' as const, text })))
    }
  }
  flushRemoved()
  return foldUnchangedRows(rows)
}

/** Each line ends with a break, so that a last one compares like the others. */
const ended = (text: string) => (text === '' ? '' : `${text}\n`)

/** The row of a line that only differs in its box from one that was removed, which it takes out. */
function tickOf(text: string, removed: string[]): PlainRow | undefined {
  const item = readTaskListLine(text)
  const partner = item
    ? removed.findIndex((line) => {
        const before = readTaskListLine(line)
        return before?.key === item.key && before.checked !== item.checked
      })
    : -1
  if (!item || partner < 0) return undefined
  removed.splice(partner, 1)
  return { kind: item.checked ? 'ticked' : 'unticked', text, item: item.key }
}

/** Leaves of what hasn't changed only the lines around each change. */
export function foldUnchangedRows(rows: readonly PlainRow[]): ChangeRow[] {
  const changes = rows.flatMap(({ kind }, index) => (kind === 'context' ? [] : [index]))
  const folded: ChangeRow[] = []
  let hidden: PlainRow[] = []
  const flushHidden = () => {
    if (hidden.length === 1) folded.push(hidden[0]!)
    else if (hidden.length > 1) folded.push({ kind: 'gap', lines: hidden.map(({ text }) => text) })
    hidden = []
  }
  let next = 0
  rows.forEach((row, index) => {
    while (next < changes.length && changes[next]! < index) next += 1
    const isNear =
      (changes[next] ?? Infinity) - index <= shownBefore || index - (changes[next - 1] ?? -Infinity) <= shownAfter
    if (row.kind !== 'context' || isNear) {
      flushHidden()
      folded.push(row)
    } else hidden.push(row)
  })
  flushHidden()
  return folded
}
