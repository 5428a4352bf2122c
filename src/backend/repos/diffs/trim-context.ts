import type { DiffSurround } from '#common/git/diffs.ts'
import { findSectionStarts, splitFileSections, splitSection } from '#backend/git/parsers/diff-header.ts'
import type { OversizedSection } from './changed-files.ts'
import { parseHunkRows, type HunkRow, type RowHunk } from './hunk-rows.ts'

/** Lines of context that a diff is read with, and that are shown. The rest fills small gaps without another read. */
export const readContextLines = 7
const shownContextLines = 3
/** Changes this close share a hunk, as they do in git. */
const gapLimit = 2 * shownContextLines
const maxOfferedGap = 3
/** Git's limit for the text after a hunk's ranges. */
const maxFuncBytes = 80

export interface TrimmedDiff {
  contents: string
  /** For each file of `contents`; nothing for one without hunks. */
  surround: (DiffSurround | undefined)[]
  oversized: OversizedSection[]
}

/** Cuts a diff that was read with `readContextLines` down to what git gives by default. Nothing when it can't. */
export function trimDiffContext(text: string, { maxSectionBytes = Infinity } = {}): TrimmedDiff | undefined {
  const trimmed: TrimmedDiff = { contents: text.slice(0, findSectionStarts(text)[0]), surround: [], oversized: [] }
  for (const section of splitFileSections(text)) {
    const { header, hunks } = splitSection(section)
    if (!hunks) {
      trimmed.contents += section
      trimmed.surround.push(undefined)
    } else if (section.length > maxSectionBytes) trimmed.oversized.push({ header, at: trimmed.surround.length })
    else {
      const parsed = parseHunkRows(hunks)
      if (!parsed?.hunks.every(canBeCut)) return undefined
      const regrouped = regroupHunks(parsed.hunks, gapLimit)
      trimmed.contents += header + regrouped.text + parsed.tail
      trimmed.surround.push(regrouped.surround)
    }
  }
  return trimmed
}

/** With less context before its first change than was asked for, a hunk was not read the way that the cutting assumes. */
function canBeCut({ rows, oldFrom }: RowHunk): boolean {
  const firstChange = rows.findIndex(({ kind }) => kind !== ' ')
  return firstChange >= 0 && (oldFrom === 0 || firstChange >= readContextLines)
}

/** The rows of each hunk that is cut from this one; `to` is the first row after it. */
export function groupChangeRuns({ rows }: RowHunk, limit: number): { from: number; to: number }[] {
  const groups: { from: number; to: number }[] = []
  for (const [index, { kind }] of rows.entries()) {
    if (kind === ' ') continue
    const last = groups.at(-1)
    if (last && index - last.to <= limit) last.to = index + 1
    else groups.push({ from: index, to: index + 1 })
  }
  if (groups.length === 0) return [{ from: 0, to: rows.length }]
  return groups.map(({ from, to }) => ({
    from: Math.max(0, from - shownContextLines),
    to: Math.min(rows.length, to + shownContextLines),
  }))
}

const textOf = ({ raw }: HunkRow) => raw.slice(1)
const formatRange = (before: number, count: number) =>
  count === 1 ? `${before + 1}` : `${count === 0 ? before : before + 1},${count}`

/** For all hunks of one file. */
export function regroupHunks(hunks: readonly RowHunk[], limit: number): { text: string; surround: DiffSurround } {
  const oldRows = hunks.flatMap(({ rows }) => rows.filter(({ kind }) => kind !== '+'))
  const oldLines = new Map(oldRows.map((row) => [row.oldBefore, textOf(row)]))
  const surround: DiffSurround = { before: [] }
  let text = ''
  let shownUntil = 0
  let at = 0
  let lastRow = 0

  for (const hunk of hunks) {
    let { func, oldFrom: searchedUntil } = hunk
    for (const { from, to } of groupChangeRuns(hunk, limit)) {
      const rows = hunk.rows.slice(from, to)
      const { oldBefore = hunk.oldFrom, newBefore = 0 } = rows[0] ?? {}
      for (; searchedUntil < oldBefore; searchedUntil++) func = asFuncText(oldLines.get(searchedUntil)) ?? func
      const oldCount = rows.filter(({ kind }) => kind !== '+').length
      const newCount = rows.filter(({ kind }) => kind !== '-').length
      text += `@@ -${formatRange(oldBefore, oldCount)} +${formatRange(newBefore, newCount)} @@${func && ` ${func}`}\n`
      for (const { raw, note } of rows) text += note ? `${raw}\n${note}\n` : `${raw}\n`

      const gap = oldBefore - shownUntil
      const lines =
        gap <= maxOfferedGap ? Array.from({ length: gap }, (_, offset) => oldLines.get(shownUntil + offset)) : []
      if (lines.length > 0 && lines.every((line) => line !== undefined)) surround.before.push({ at, lines })
      shownUntil = oldBefore + oldCount
      lastRow = to
      at++
    }
  }

  // Git gives less context than it was asked for only where the file ends.
  const rows = hunks.at(-1)?.rows ?? []
  if (rows.length - 1 - rows.findLastIndex(({ kind }) => kind !== ' ') < readContextLines) {
    const after = rows.slice(lastRow)
    surround.after = after.map(textOf)
    surround.afterUnterminated = after.at(-1)?.note !== undefined
  }
  return { text, surround }
}

/** Git's default rule: the nearest line above that begins with a letter, an underscore or a dollar sign. */
function asFuncText(line: string | undefined): string | undefined {
  if (!line || !/^[a-z_$]/i.test(line)) return undefined
  return new TextDecoder().decode(Buffer.from(line).subarray(0, maxFuncBytes), { stream: true }).trimEnd()
}
