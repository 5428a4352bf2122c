import type { DocumentModel } from '../code-documents.ts'

/** A run of lines that are held. `index`: where its first line lies in the list. */
export interface HeldRange {
  start: number
  count: number
  index: number
}

/** Makes a document of lines that each have their line break. */
export function createDocumentModel(
  lines: readonly string[],
  ranges: readonly HeldRange[],
  lineCount?: number,
): DocumentModel {
  // In a text with both kinds, a carriage return counts to its line, and so a copy has the same bytes.
  const isWindowsText = lines[0]?.endsWith('\r\n') && lines.every((line) => !/(?<!\r)\n$/.test(line))
  const eol = isWindowsText ? '\r\n' : '\n'
  return {
    ...(lineCount !== undefined && { lineCount }),
    eol,
    finalEol: lineCount !== undefined && (lines.at(-1)?.endsWith('\n') ?? false),
    lineText(line) {
      const range = findRange(ranges, line)
      const text = range && lines[range.index + line - range.start]
      return text?.endsWith(eol) ? text.slice(0, -eol.length) : text
    },
    *heldLines() {
      for (const { start, count } of ranges) for (let line = start; line < start + count; line++) yield line
    },
  }
}

function findRange(ranges: readonly HeldRange[], line: number): HeldRange | undefined {
  let [low, high] = [0, ranges.length - 1]
  while (low <= high) {
    const middle = (low + high) >> 1
    const range = ranges[middle]!
    if (line < range.start) high = middle - 1
    else if (line >= range.start + range.count) low = middle + 1
    else return range
  }
  return undefined
}

export const wholeDocument = (lines: readonly string[]): DocumentModel =>
  createDocumentModel(lines, lines.length > 0 ? [{ start: 1, count: lines.length, index: 0 }] : [], lines.length)
