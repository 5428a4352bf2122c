/*
 * Finds the conflict blocks in a text and cuts each into its sides. `parseConflictMarkers` walks
 * the lines, has `findClosing` look for the end of a block and `splitSections` for the markers
 * inside, and goes on behind it. The surrounding lines are added once all blocks are known, since
 * they stop at the neighbours. A block that can't be cut fails the whole text with PARSE_FAILED.
 */
import { ConflictResolutionError, type ConflictMarker, type Side } from './conflict.ts'
import { isMarkerLine, markerLength } from './marker-lines.ts'

/** What each side has in full. One that can't be read is absent. */
export type SideTexts = Partial<Record<Side | 'base', string>>

const contextLines = 10

/** The conflicts that git marked in a file. With the sides' texts, lines of content that look like markers are told apart. */
export function parseConflictMarkers(rawContent: string, sides: SideTexts = {}): ConflictMarker[] {
  const lines = rawContent.split('\n')
  const blocks: { start: number; end: number; sections: Sections }[] = []
  for (let start = 0; start < lines.length; start++) {
    if (!isMarkerLine('opening', lines[start]!)) continue
    const end = findClosing(lines, start)
    blocks.push({ start, end, sections: splitSections(lines, start, end, sides) })
    // Continues behind the block, so shorter opening markers inside it don't start blocks of their
    // own.
    start = end
  }
  // The final newline leaves an empty piece that is no line.
  const lineCount = lines.at(-1) === '' ? lines.length - 1 : lines.length
  return blocks.map(({ start, end, sections }, index) => {
    const [from, to] = [(blocks[index - 1]?.end ?? -1) + 1, blocks[index + 1]?.start ?? lineCount]
    return {
      startLine: start,
      endLine: end,
      ...sections,
      contextBefore: lines.slice(Math.max(from, start - contextLines), start).join('\n'),
      contextAfter: lines.slice(end + 1, Math.min(to, end + 1 + contextLines)).join('\n'),
    }
  })
}

type Sections = Pick<ConflictMarker, Side | 'base'>

const malformed = (start: number, problem: string) =>
  new ConflictResolutionError('PARSE_FAILED', `The conflict at line ${start + 1} ${problem}.`)

/**
 * Only lines whose run is as long as the opening one count: nine `<` need nine `>`, and a run of
 * seven in between is content. Another opening of the same length before the end means that the
 * block is not whole.
 */
function findClosing(lines: readonly string[], start: number): number {
  const length = markerLength(lines[start]!)
  for (let at = start + 1; at < lines.length; at++) {
    if (markerLength(lines[at]!) !== length) continue
    if (isMarkerLine('closing', lines[at]!)) return at
    if (isMarkerLine('opening', lines[at]!)) break
  }
  throw malformed(start, 'has no end')
}

function splitSections(lines: readonly string[], start: number, end: number, sides: SideTexts): Sections {
  const length = markerLength(lines[start]!)
  const markersAt = (kind: 'base' | 'separator') =>
    Array.from({ length: end - start - 1 }, (_, index) => start + 1 + index).filter(
      (at) => markerLength(lines[at]!) === length && isMarkerLine(kind, lines[at]!),
    )
  const section = (from: number, to: number) => lines.slice(from, to).join('\n')
  // Each separator is tried with each base marker before it, and last without a base. One base
  // marker followed by two separators gives four splits.
  const splits = markersAt('separator').flatMap((separator): Sections[] => {
    const theirs = section(separator + 1, end)
    return [
      ...markersAt('base')
        .filter((base) => base < separator)
        .map((base) => ({ ours: section(start + 1, base), theirs, base: section(base + 1, separator) })),
      { ours: section(start + 1, separator), theirs, base: null },
    ]
  })
  const [first, ...others] = splits
  if (!first) throw malformed(start, 'has no line between its two sides')
  // Without texts to compare, the first split is taken. It has a base if a base marker precedes
  // the first separator, so the order above matters.
  if (others.length === 0 || Object.keys(sides).length === 0) return first
  // The first split whose sections all occur in the full texts wins.
  const fitting = splits.find(
    ({ ours, theirs, base }) =>
      holdsLines(sides.ours, ours) &&
      holdsLines(sides.theirs, theirs) &&
      (base === null || holdsLines(sides.base, base)),
  )
  if (!fitting) throw malformed(start, 'holds lines that look like its markers')
  return fitting
}

/** A filter may have given the file in the worktree other line ends. */
function holdsLines(text: string | undefined, lines: string): boolean {
  // A side that could not be read rules out no split, and neither does an empty section.
  if (text === undefined || lines === '') return true
  // The added newlines make only whole lines match: 'Name' is not found in a text whose line is
  // 'Names'.
  const framed = (part: string) => `\n${part.replaceAll('\r', '')}\n`
  return framed(text).includes(framed(lines))
}
