/*
 * Finds by a file's hunks which of its present lines were added, modified or follow a removal, and
 * turns that into CSS for the line numbers. The hunks are checked against the lines on the way,
 * and a single mismatch gives up all marks.
 */
import type { ChangedFileDiff } from '#common/git/diffs.ts'
import { parseHunkHeader } from '../patch/hunk-lines.ts'

/** What changed in a file that is shown whole, by lines. */
export interface ChangeMarks {
  added: number[]
  modified: number[]
  /** Lines were removed after them; 0 for before the first. */
  removedAfter: number[]
}

/**
 * A new file of 5000 lines is still marked, one of 5001 isn't.
 */
const maxAddedLines = 5000

/** Nothing when the diff isn't that of these lines: no marks are better than wrong ones. */
export function findChangeMarks(
  { status, hunks }: Pick<ChangedFileDiff, 'status' | 'hunks'>,
  lines: readonly string[],
): ChangeMarks | undefined {
  const marks: ChangeMarks = { added: [], modified: [], removedAfter: [] }
  // A last '' is what follows the final line break, not a line.
  const count = lines.at(-1) === '' ? lines.length - 1 : lines.length
  if (status === 'deleted') return undefined
  if (status === 'added') {
    if (count > maxAddedLines) return undefined
    return { ...marks, added: Array.from({ length: count }, (_, index) => index + 1) }
  }
  for (const { header, body } of hunks) {
    const span = parseHunkHeader(header)
    if (!span) return undefined
    let line = span.newBase + 1
    let added: number[] = []
    let removed = 0
    const closeRun = () => {
      marks[removed > 0 ? 'modified' : 'added'].push(...added)
      if (removed > 0 && added.length === 0) marks.removedAfter.push(line - 1)
      added = []
      removed = 0
    }
    for (const text of body.split('\n')) {
      if (text === '') continue
      if (text.startsWith('-')) {
        removed++
        continue
      }
      // Past the end of the file there is no line to compare with, which counts as a mismatch too.
      if (!/^[+ ]/.test(text) || withoutReturn(text.slice(1)) !== withoutReturn(lines[line - 1])) return undefined
      if (text.startsWith('+')) added.push(line)
      else closeRun()
      line++
    }
    closeRun()
  }
  return marks
}

const withoutReturn = (text: string | undefined) => text?.replace(/\r$/, '')

const cellsOf = (lines: readonly number[]) => `:is(${lines.map((line) => `[data-column-number='${line}']`).join()})`

/** For the renderer's own styles: the marks stand at the line numbers. */
export function styleChangeMarks({ added, modified, removedAfter }: ChangeMarks, lineCount: number): string {
  const edge = (color: string) => `box-shadow: inset 3px 0 oklch(var(${color}));`
  const rules: string[] = []
  if (added.length > 0) {
    // When all lines are added, one selector does for the whole list.
    const cells = added.length === lineCount ? '[data-column-number]' : cellsOf(added)
    rules.push(`${cells} { ${edge('--diff-added')} }`)
  }
  if (modified.length > 0) rules.push(`${cellsOf(modified)} { ${edge('--status-info')} }`)
  const after = removedAfter.filter((line) => line > 0)
  if (after.length > 0) rules.push(`${cellsOf(after)} { border-bottom: 6px solid oklch(var(--diff-removed)); }`)
  if (removedAfter.includes(0)) rules.push(`${cellsOf([1])} { border-top: 6px solid oklch(var(--diff-removed)); }`)
  return rules.join('\n')
}
