import { parseHunkHeader, type HunkRange } from '#backend/git/parsers/diff-header.ts'

export interface HunkRow {
  kind: ' ' | '-' | '+'
  /** The whole line. */
  raw: string
  /** Git's remark that the line has no line break. */
  note?: string
  /** How many lines of each side come before this row. */
  oldBefore: number
  newBefore: number
}

export interface RowHunk {
  rows: HunkRow[]
  /** The text after the ranges of its `@@` line. */
  func: string
  /** How many old lines come before the hunk. */
  oldFrom: number
}

const linesBefore = ({ count, position }: HunkRange) => (count === 0 ? position.start : position.start - 1)

/** Nothing unless the text is a run of hunks that hold exactly the lines they announce. `tail` is what follows them. */
export function parseHunkRows(text: string): { hunks: RowHunk[]; tail: string } | undefined {
  const lines = text.split('\n')
  if (lines.at(-1) === '') lines.pop()
  const hunks: RowHunk[] = []
  let [oldOwed, newOwed, oldBefore, newBefore] = [0, 0, 0, 0]

  for (const [index, raw] of lines.entries()) {
    const isOwed = oldOwed > 0 || newOwed > 0
    if (!isOwed && raw.startsWith('@@ -')) {
      const header = parseHunkHeader(raw)
      if (!header) return undefined
      const { previous, current, func } = header
      ;[oldOwed, newOwed, oldBefore, newBefore] = [
        previous.count,
        current.count,
        linesBefore(previous),
        linesBefore(current),
      ]
      hunks.push({ rows: [], func, oldFrom: oldBefore })
      continue
    }
    const rows = hunks.at(-1)?.rows
    const kind = raw[0]
    if (!rows) return undefined
    if (kind === '\\') {
      if (rows.length === 0) return undefined
      rows.at(-1)!.note = raw
    } else if (!isOwed) {
      const rest = lines.slice(index)
      return rest.some((line) => line.startsWith('@@ -')) ? undefined : { hunks, tail: `${rest.join('\n')}\n` }
    } else if (kind === ' ' || kind === '-' || kind === '+') {
      rows.push({ kind, raw, oldBefore, newBefore })
      if (kind !== '+') [oldBefore, oldOwed] = [oldBefore + 1, oldOwed - 1]
      if (kind !== '-') [newBefore, newOwed] = [newBefore + 1, newOwed - 1]
      if (oldOwed < 0 || newOwed < 0) return undefined
    } else return undefined
  }
  return oldOwed > 0 || newOwed > 0 ? undefined : { hunks, tail: '' }
}
