import type { ScreenLines } from '#common/orbiter/screens.ts'
import type { LineMark, TerminalLinesRequest, TerminalLinesResult } from '#common/terminal/lines.ts'
import type { LineSelector, MirrorLines } from './screen-mirror.ts'

/** Selects the lines after the caller's mark, or the newest ones when there is no usable mark. */
export const selectLines =
  ({ lines, afterLine }: TerminalLinesRequest): LineSelector =>
  ({ end }) => {
    const from = afterLine?.source === 'mirror' && afterLine.line <= end ? afterLine.line : end - lines
    return { from, to: from + lines }
  }

/** Answers a request with lines that were read through `selectLines`. */
export function mirrorLinesResult(read: MirrorLines, { lines, afterLine }: TerminalLinesRequest): TerminalLinesResult {
  const markAt = (line: number): LineMark => ({ source: 'mirror', line })
  const mark = afterLine?.source === 'mirror' ? afterLine.line : undefined
  const isUnusable = afterLine !== undefined && (mark === undefined || mark > read.end)
  if (read.screen === 'alternate') {
    const truncated = isUnusable || (mark !== undefined && mark < read.first)
    return alternateResult(read.alternate.slice(-lines), { markAt, end: read.end, truncated })
  }
  const start = isUnusable || mark === undefined ? Math.max(0, read.end - lines) : mark
  return normalResult(read, { markAt, truncated: isUnusable || start < read.first })
}

/** Answers a request with lines that the terminal's Orbiter has read for it. */
export function orbiterLinesResult(read: ScreenLines, { lines, afterLine }: TerminalLinesRequest): TerminalLinesResult {
  const markAt = orbiterMark(read)
  const isForeign = afterLine !== undefined && (afterLine.source !== 'orbiter' || afterLine.epoch !== read.epoch)
  const truncated = read.truncated || isForeign
  if (read.alternate) return alternateResult(read.lines.slice(-lines), { markAt, end: read.end, truncated })
  return normalResult(read, { markAt, truncated })
}

/** Answers a request with the stored lines of an exited terminal. */
export function exitedLinesResult(kept: ScreenLines, { lines, afterLine }: TerminalLinesRequest): TerminalLinesResult {
  const markAt = orbiterMark(kept)
  const mark = afterLine?.source === 'orbiter' && afterLine.epoch === kept.epoch ? afterLine.line : undefined
  const isUnusable = afterLine !== undefined && (mark === undefined || mark > kept.end)
  if (kept.alternate) {
    const truncated = isUnusable || (mark !== undefined && mark < kept.first)
    return alternateResult(kept.lines.slice(-lines), { markAt, end: kept.end, truncated })
  }
  const start = isUnusable || mark === undefined ? Math.max(0, kept.end - lines) : mark
  const from = Math.max(start, kept.from)
  const read = { ...kept, from, lines: kept.lines.slice(from - kept.from, from - kept.from + lines) }
  return normalResult(read, { markAt, truncated: isUnusable || start < kept.first })
}

type MarkAt = (line: number) => LineMark

const orbiterMark =
  ({ epoch }: ScreenLines): MarkAt =>
  (line) => ({ source: 'orbiter', epoch, line })

/** The answer while a full-screen program runs, whose screen isn't part of the numbered lines. */
function alternateResult(
  lines: string[],
  { markAt, end, truncated }: { markAt: MarkAt; end: number; truncated: boolean },
): TerminalLinesResult {
  const mark = markAt(end)
  return { lines, firstLine: mark, nextLine: mark, truncated, screen: 'alternate', source: mark.source }
}

function normalResult(
  { lines, from, end, open }: { lines: string[]; from: number; end: number; open: boolean },
  { markAt, truncated }: { markAt: MarkAt; truncated: boolean },
): TerminalLinesResult {
  const after = from + lines.length
  // A line that is still being written is read again next time.
  const next = open && after === end && lines.length > 0 ? end - 1 : after
  const firstLine = markAt(from)
  return { lines, firstLine, nextLine: markAt(next), truncated, screen: 'normal', source: firstLine.source }
}
