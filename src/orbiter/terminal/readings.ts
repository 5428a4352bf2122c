/*
 * Answers what a screen shows in three forms: a drawn model with the bytes still unfinished, plain
 * text, or numbered lines. Each answer is built on the caller's header. Text is taken from the
 * numbered lines, so both keep the same limits on rows and bytes.
 */
import { wireLimits } from '#common/orbiter/frames.ts'
import type { ScreenHeader, ScreenLines, ScreenMark, ScreenModel, ScreenText } from '#common/orbiter/screens.ts'
import type { Screen } from './screen.ts'

/** What is asked for: the last lines, or those from a mark on. */
export interface LineRequest {
  rows: number
  after?: ScreenMark | undefined
}

export function readModel(screen: Screen, header: ScreenHeader): ScreenModel {
  const continuationB64 = screen.unfinished.toString('base64')
  return { ...header, ...screen.size, rendered: screen.draw(), continuationB64 }
}

export function readText(screen: Screen, header: ScreenHeader, rows: number): ScreenText {
  const { lines } = readLines(screen, header, { rows })
  return { ...header, text: lines.join('\n') }
}

export function readLines(screen: Screen, header: ScreenHeader, { rows, after }: LineRequest): ScreenLines {
  const shown = screen.lines()
  const { first, end, mutableFrom, isOpen } = shown
  const numbers = { ...header, epoch: screen.epoch, first, end, mutableFrom, open: isOpen }
  const alternate = screen.alternateRows()
  if (alternate) return { ...numbers, from: end, truncated: false, lines: newestThatFit(alternate.slice(-rows)) }

  // A mark at `end` itself still holds and gives no lines; one from another epoch or beyond `end`
  // falls back to the last lines and counts as truncated.
  const mark = after?.epoch === screen.epoch && after.line <= end ? after.line : undefined
  const wanted = mark ?? Math.max(0, end - rows)
  const from = Math.max(first, wanted)
  const truncated = wanted < first || (after !== undefined && mark === undefined)
  const lines = shown.read(from, Math.min(end, from + rows))
  const fitting = newestThatFit(lines)
  const cut = lines.length - fitting.length
  return { ...numbers, from: from + cut, truncated: truncated || cut > 0, lines: fitting }
}

function newestThatFit(lines: string[]): string[] {
  let bytes = 0
  // Adds up from the newest line back. When the limit is never passed the index is -1, and all
  // lines stay.
  const tooMany = lines.findLastIndex((line) => (bytes += Buffer.byteLength(line)) > wireLimits.maxScreenLines)
  return lines.slice(tooMany + 1)
}
