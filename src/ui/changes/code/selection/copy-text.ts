/*
 * Cuts the text of a range out of a document's model, and finds the word around an offset. A copy
 * goes line by line and gives up at the first one that isn't held, so the caller can load the text
 * and ask again.
 */
import { comparePositions, type CodePosition, type DocumentModel } from '../code-documents.ts'

/** `needsFullText`: a part of it isn't read yet. */
export type CopyResult = { text: string } | { needsFullText: true }

const needsFullText: CopyResult = { needsFullText: true }

/** Never between the halves of one character. */
function snapColumn(text: string, column: number): number {
  // Clamping comes first, so Infinity means the end of the line. Column 1 of '😀' has a half on
  // either side and becomes 0.
  const at = Math.max(0, Math.min(column, text.length))
  return /^[\uDC00-\uDFFF]/.test(text.slice(at)) && /[\uD800-\uDBFF]$/.test(text.slice(0, at)) ? at - 1 : at
}

/**
 * Expects `start` not to come after `end`; lines count from 1 and columns from 0.
 */
export function copyTextOf(
  { start, end }: { start: CodePosition; end: CodePosition },
  { lineCount, eol, finalEol, lineText }: DocumentModel,
): CopyResult {
  if (lineCount === 0) return { text: '' }
  if (comparePositions(start, end) === 0) {
    if (lineCount === undefined && !Number.isFinite(start.line)) return needsFullText
    const text = lineText(Math.max(1, Math.min(start.line, lineCount ?? start.line)))
    return text === undefined ? needsFullText : { text: text + eol }
  }
  if (lineCount === undefined && !Number.isFinite(end.line)) return needsFullText

  const lastLine = lineCount ?? end.line
  const first = start.line > lastLine ? { line: lastLine, column: Infinity } : start
  const last = end.line > lastLine ? { line: lastLine, column: Infinity } : end
  const lines: string[] = []
  for (let line = first.line; line <= last.line; line++) {
    // Nothing is copied of the last line, so it needn't be held either.
    const text = line === last.line && last.column === 0 ? '' : lineText(line)
    if (text === undefined) return needsFullText
    const from = line === first.line ? snapColumn(text, first.column) : 0
    const to = line === last.line ? snapColumn(text, last.column) : text.length
    lines.push(text.slice(from, to))
  }
  // Joining leaves out the break after the last line, and only a copy of everything gets it back:
  // 'a' and 'b' join to 'a\nb', and `finalEol` adds the last '\n'.
  const isWhole =
    first.line === 1 &&
    first.column === 0 &&
    last.line === lineCount &&
    last.column >= (lineText(last.line)?.length ?? Infinity)
  return { text: lines.join(eol) + (isWhole && finalEol ? eol : '') }
}

const classOf = (character: string) =>
  /[\p{L}\p{M}\p{N}_]/u.test(character) ? 'word' : /\s/u.test(character) ? 'blank' : 'other'

export const isWordText = (text: string): boolean => /^[\p{L}\p{M}\p{N}_]+$/u.test(text)

/** The run of letters, of blanks or of other signs around an offset. */
export function wordRangeAt(text: string, offset: number): { start: number; end: number } {
  if (text === '') return { start: 0, end: 0 }
  const at = snapColumn(text, Math.floor(Math.max(0, Math.min(offset, text.length - 1))))
  let index = 0
  let run = { start: 0, end: 0, kind: '' }
  // Goes by whole characters, so an emoji moves `index` by 2. In 'a  b' at offset 1 the blanks
  // start a run at 1, and 'b' at index 3 is past the offset and ends the loop with 1 to 3.
  for (const character of text) {
    const kind = classOf(character)
    const end = index + character.length
    if (kind === run.kind) run.end = end
    else if (index > at) break
    else run = { start: index, end, kind }
    index = end
  }
  return { start: run.start, end: run.end }
}
