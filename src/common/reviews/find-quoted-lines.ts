import type { ReviewItem } from './review-item.ts'

export type ReadLine = (line: number) => string | undefined

type MovedLines = Pick<ReviewItem, 'startLine' | 'endLine'>
type QuotedRange = Pick<ReviewItem, 'quoted' | 'startLine' | 'endLine'>

/**
 * How much text lines must have to be looked for. Less stands in many places, and a comment would end up at any of
 * them.
 */
const leastQuotedLength = 8

const withoutReturn = (text: string) => text.replace(/\r$/, '')

const standsAt = (quoted: readonly string[], start: number, readLine: ReadLine): boolean =>
  quoted.every((text, offset) => {
    const line = readLine(start + offset)
    return line !== undefined && withoutReturn(line) === withoutReturn(text)
  })

/** Whether the lines are still what somebody commented on. Without a quote nobody can tell. */
export const isAtItsLines = ({ quoted, startLine }: QuotedRange, readLine: ReadLine): boolean =>
  standsAt(quoted, startLine, readLine)

/** Where the lines went, if nothing else there says the same. */
export function findOnlyLines(quote: QuotedRange, readLine: ReadLine, lineCount: number): MovedLines | undefined {
  const found = findMovedLines(quote, readLine, lineCount)
  const readOthers: ReadLine = (line) => (line === found?.startLine ? undefined : readLine(line))
  return found && findMovedLines(quote, readOthers, lineCount) ? undefined : found
}

/** Where the lines went: of several places the nearest, and of two equally near ones the upper. */
export function findMovedLines(
  { quoted, startLine, endLine }: QuotedRange,
  readLine: ReadLine,
  lineCount: number,
): MovedLines | undefined {
  if (quoted.join('').replace(/\s/g, '').length < leastQuotedLength) return undefined
  const lastStart = lineCount - quoted.length + 1
  // A long range is quoted in part.
  const length = Math.max(quoted.length, endLine - startLine + 1)
  const reach = Math.max(startLine - 1, lastStart - startLine)
  for (let distance = 0; distance <= reach; distance++) {
    for (const start of distance === 0 ? [startLine] : [startLine - distance, startLine + distance]) {
      if (start < 1 || start > lastStart || !standsAt(quoted, start, readLine)) continue
      return { startLine: start, endLine: Math.min(start + length - 1, lineCount) }
    }
  }
  return undefined
}
