/*
 * Turns the hunks of a diff into the list of rows to show and pairs it with a document for each
 * side. A whole diff holds all lines, so its rows also cover the unchanged stretches between and
 * around the hunks. A partial diff has rows for its hunks alone, and each side maps line numbers
 * to places in a list that holds just those lines.
 */
import type { FileDiffMetadata, Hunk } from '@pierre/diffs'
import type { DiffItemModel, DiffRow } from '../code-documents.ts'
import { createDocumentModel, wholeDocument, type HeldRange } from './document-model.ts'

type RowHunk = Pick<Hunk, 'deletionStart' | 'deletionCount' | 'additionStart' | 'additionCount'> & {
  hunkContent: readonly (
    | { type: 'context'; lines: number }
    | { type: 'change'; deletions: number; additions: number }
  )[]
}

/** A side without lines names the line before it. */
const firstLine = (start: number, count: number) => start + (count === 0 ? 1 : 0)

/** With the count of the new text's lines, also the rows outside of the hunks. */
export function buildDiffRows(hunks: readonly RowHunk[], lineCount?: number): DiffRow[] {
  const rows: DiffRow[] = []
  let [oldLine, newLine] = [1, 1]
  for (const { deletionStart, deletionCount, additionStart, additionCount, hunkContent } of hunks) {
    const firstOld = firstLine(deletionStart, deletionCount)
    const firstNew = firstLine(additionStart, additionCount)
    if (lineCount !== undefined) {
      for (let back = firstNew - newLine; back > 0; back--) {
        rows.push({ kind: 'context', oldLine: firstOld - back, newLine: firstNew - back, gap: true })
      }
    }
    // Needed also without gap rows: in a partial diff the numbers jump to the hunk here.
    oldLine = firstOld
    newLine = firstNew
    for (const block of hunkContent) {
      if (block.type === 'context') {
        for (let at = 0; at < block.lines; at++) {
          rows.push({ kind: 'context', oldLine: oldLine++, newLine: newLine++ })
        }
        continue
      }
      // All deletions of a block come before its additions, and each moves only its own side's
      // number.
      for (let at = 0; at < block.deletions; at++) rows.push({ kind: 'deletion', oldLine: oldLine++ })
      for (let at = 0; at < block.additions; at++) rows.push({ kind: 'addition', newLine: newLine++ })
    }
  }
  // The unchanged rest after the last hunk. A new text without lines gets no such rows.
  while (lineCount !== undefined && newLine <= lineCount) {
    rows.push({ kind: 'context', oldLine: oldLine++, newLine: newLine++, gap: true })
  }
  return rows
}

type ModelledDiff = Pick<FileDiffMetadata, 'isPartial' | 'deletionLines' | 'additionLines' | 'hunks' | 'type'>

export function diffItemModel(diff: ModelledDiff, unsearched?: ReadonlySet<number>): DiffItemModel {
  const { isPartial: partial, deletionLines, additionLines, hunks, type } = diff
  const marks = unsearched && unsearched.size > 0 ? { unsearched } : {}
  if (!partial) {
    return {
      kind: 'diff',
      old: wholeDocument(deletionLines),
      new: wholeDocument(additionLines),
      rows: buildDiffRows(hunks, additionLines.length),
      partial,
      hasUnheldContext: false,
      ...marks,
    }
  }
  // A new or deleted file has lines on one side only, so it has no unchanged lines that could be
  // lacking.
  const hasUnheldContext = type !== 'new' && type !== 'deleted'
  const rangesOf = (start: 'deletionStart' | 'additionStart', count: 'deletionCount' | 'additionCount') => {
    // The list joins the lines of all hunks without gaps: after a hunk of 6 lines, the next one's
    // first line lies at index 6, whatever its line number.
    let index = 0
    return hunks.flatMap((hunk): HeldRange[] => {
      // A side without lines holds nothing, and its start names a line outside of the hunk.
      if (hunk[count] === 0) return []
      const range = { start: hunk[start], count: hunk[count], index }
      index += hunk[count]
      return [range]
    })
  }
  return {
    kind: 'diff',
    old: createDocumentModel(deletionLines, rangesOf('deletionStart', 'deletionCount')),
    new: createDocumentModel(additionLines, rangesOf('additionStart', 'additionCount')),
    rows: buildDiffRows(hunks),
    partial,
    hasUnheldContext,
    ...marks,
  }
}
