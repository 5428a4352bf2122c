/*
 * Finds two kinds of merge damage by text alone, with no parser. A side's additions are read from
 * its diff and searched for in the resolution, and what is missing becomes messages that ask for
 * it back. Doubling is found by counting blocks of four lines in the merged text and on the sides.
 * Both look at lines with letters or digits, trimmed and with single spaces, while the reported
 * numbers are those of the full text.
 */
import type { Side } from '../conflicts/conflict.ts'

/** What a merge lost of a side's additions, and what it doubled. */

const leastMissingLines = 3
const windowLines = 4
const maxSymbolLength = 60
const maxFeedbackLines = 50
const maxFeedbackLength = 4000
const maxFeedbackMessages = 3

interface SignificantLine {
  text: string
  index: number
}

/** Indentation changes with what surrounds a line, and brackets alone say nothing. */
const significantLines = (lines: readonly string[]): SignificantLine[] =>
  lines.flatMap((line, index) =>
    /[\p{L}\p{N}]/u.test(line) ? [{ text: line.trim().replace(/\s+/g, ' '), index }] : [],
  )

export interface AddedRun {
  /** In the side's own version, from 1. */
  startLine: number
  lines: string[]
}

/** Runs that a side added without taking anything away, from the diff of one file. */
export function parseAddedRuns(diffText: string): AddedRun[] {
  const runs: AddedRun[] = []
  let run: AddedRun = { startLine: 0, lines: [] }
  let isTouched = false
  let line: number | undefined
  const endRun = () => {
    if (run.lines.length > 0 && !isTouched) runs.push(run)
    run = { startLine: 0, lines: [] }
    isTouched = false
  }
  for (const text of diffText.split('\n')) {
    const header = /^@@ -(\d+(?:,\d+)?) \+(\d+)(?:,\d+)? @@/.exec(text)
    if (header) {
      endRun()
      // A file that the side created has nothing to be merged with.
      line = header[1] === '0,0' ? undefined : Number(header[2])
      continue
    }
    if (line === undefined || text.startsWith('\\')) continue
    if (text.startsWith('+')) {
      if (run.lines.length === 0) run.startLine = line
      run.lines.push(text.slice(1))
      line++
    } else if (text.startsWith('-')) isTouched = true
    else {
      endRun()
      line++
    }
  }
  endRun()
  return runs
}

export interface MissingAddition {
  side: Side
  startLine: number
  endLine: number
  lines: string[]
}

export function findMissingAdditions(sideDiff: string, side: Side, resolvedContent: string): MissingAddition[] {
  const resolved = new Set(significantLines(resolvedContent.split('\n')).map(({ text }) => text))
  return parseAddedRuns(sideDiff).flatMap(({ startLine, lines }) => {
    const groups: SignificantLine[][] = [[]]
    for (const line of significantLines(lines))
      if (resolved.has(line.text)) groups.push([])
      else groups.at(-1)!.push(line)
    return groups
      .filter((group) => group.length >= leastMissingLines)
      .map((group) => {
        const [first, last] = [group[0]!.index, group.at(-1)!.index]
        // The slice is of the raw lines, so brackets and blank lines between the missing ones come
        // along.
        return { side, startLine: startLine + first, endLine: startLine + last, lines: lines.slice(first, last + 1) }
      })
  })
}

export function missingAdditionFeedback(
  existingMessages: readonly string[],
  missing: readonly MissingAddition[],
  extraMessages: readonly string[],
): string[] {
  const messages = missing.flatMap(({ side, startLine, endLine, lines }) => {
    const shown = lines.slice(0, maxFeedbackLines)
    // Drops whole lines until the text fits. If even the first is too long, no message is made for
    // that addition.
    while (shown.join('\n').length > maxFeedbackLength) shown.pop()
    if (shown.length === 0) return []
    const left = lines.length - shown.length
    if (left > 0) shown.push(`… (${left} more lines)`)
    const lead = `The "${side}" side added lines ${startLine}–${endLine} of its version, and the resolution has none of them. Restore them, unless the design that you chose deliberately replaces them:`
    return [[lead, ...shown].join('\n')]
  })
  // The limit covers the new messages, missing additions first; the existing ones all stay.
  return [...existingMessages, ...[...messages, ...extraMessages].slice(0, maxFeedbackMessages)]
}

export interface DuplicatedBlock {
  startLine: number
  endLine: number
  symbol: string
  firstStartLine: number
  firstEndLine: number
}

/** Blocks that stand in the merged text more often than on either side. */
export function findDuplicatedBlocks(
  resolvedContent: string,
  sides: Partial<Record<Side, string | undefined>>,
): DuplicatedBlock[] {
  const sideTexts = [sides.ours, sides.theirs].filter((text) => text !== undefined)
  if (sideTexts.length === 0) return []
  const allowed = new Map<string, number>()
  for (const text of sideTexts)
    for (const [key, positions] of windowsOf(significantLines(text.split('\n'))))
      allowed.set(key, Math.max(allowed.get(key) ?? 0, positions.length))

  const lines = significantLines(resolvedContent.split('\n'))
  const firstOf = new Map<number, number>()
  // Occurrences beyond the higher of the two side counts are surplus: allowed once and found at 2
  // and 10 makes 10 a copy of 2. A block that is on neither side is passed over, however often it
  // repeats.
  for (const [key, positions] of windowsOf(lines))
    for (const position of positions.slice(allowed.get(key) ?? positions.length)) firstOf.set(position, positions[0]!)

  const runs: [number, number][] = []
  for (const position of [...firstOf.keys()].toSorted((a, b) => a - b)) {
    const run = runs.at(-1)
    if (run?.[1] === position - 1) run[1] = position
    else runs.push([position, position])
  }
  const lineAt = (position: number) => lines[position]!.index + 1
  return runs.map(([from, to]) => {
    const first = firstOf.get(from)!
    return {
      startLine: lineAt(from),
      endLine: lineAt(to + windowLines - 1),
      symbol: lines[from]!.text.slice(0, maxSymbolLength),
      firstStartLine: lineAt(first),
      firstEndLine: lineAt(first + (to - from) + windowLines - 1),
    }
  })
}

/** Where each run of lines begins. */
function windowsOf(lines: readonly SignificantLine[]): Map<string, number[]> {
  const windows = new Map<string, number[]>()
  for (let position = 0; position + windowLines <= lines.length; position++) {
    const key = lines
      .slice(position, position + windowLines)
      .map(({ text }) => text)
      .join('\n')
    windows.getOrInsertComputed(key, () => []).push(position)
  }
  return windows
}
