/*
 * Turns line marks into cursor strings and back, and cuts terminal output to a page that ends with
 * the mark to go on from.
 */
import { isCount } from '#common/json/checks.ts'
import type { LineMark, TerminalLinesResult } from '#common/terminal/lines.ts'
import { badArgument } from '../server/refusals.ts'
import { readCursor, writeCursor } from '../transcript-reader/cursors.ts'

const terminalReadMaxChars = 12_000
const mirrorPrefix = 'trm1.'

export const writeLineCursor = (mark: LineMark): string =>
  mark.source === 'orbiter' ? `o${mark.epoch}.${mark.line}` : writeCursor(mirrorPrefix, { l: mark.line })

export function readLineCursor(cursor: string): LineMark {
  // Without a match both values are undefined, fail isCount, and the mirror form is tried.
  const [epoch, line] = /^o(\d+)\.(\d+)$/.exec(cursor.trim())?.slice(1).map(Number) ?? []
  if (isCount(epoch) && isCount(line)) return { source: 'orbiter', epoch, line }
  const mirrorLine = readCursor(mirrorPrefix, cursor)?.l
  if (isCount(mirrorLine)) return { source: 'mirror', line: mirrorLine }
  throw badArgument('That cursor is not one terminal_read returned. Call terminal_read again without cursor.')
}

/**
 * Cuts a read to as many whole lines as fit: the first ones when it goes `forward` from a cursor, else the last ones.
 */
export function cutReadPage(
  {
    lines,
    firstLine,
    nextLine,
    truncated,
  }: Pick<TerminalLinesResult, 'lines' | 'firstLine' | 'nextLine' | 'truncated'>,
  forward: boolean,
  maxChars = terminalReadMaxChars,
): { text: string; next: LineMark; truncated: boolean } {
  const ordered = forward ? lines : lines.toReversed()
  // Starts at -1 because the first line has no break before it: 'abc' and 'def' count 3, then 7.
  let length = -1
  const fitting = ordered.findIndex((line) => (length += line.length + 1) > maxChars)
  if (fitting < 0) return { text: lines.join('\n'), next: nextLine, truncated }

  // Moves on by at least one line, or an overlong first line would return the same cursor forever.
  const next = forward ? { ...firstLine, line: firstLine.line + Math.max(1, fitting) } : nextLine
  if (fitting === 0) return { text: ordered[0]!.slice(-maxChars), next, truncated: true }
  // Going forward, next still leads to the lines left out, so only a backward cut counts as
  // truncated.
  const taken = forward ? lines.slice(0, fitting) : lines.slice(-fitting)
  return { text: taken.join('\n'), next, truncated: truncated || !forward }
}
