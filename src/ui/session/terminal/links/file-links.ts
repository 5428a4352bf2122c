/*
 * Finds the file paths printed on a terminal row and keeps those that a probe confirms. Logical
 * lines are read from the row upwards and turned into ranges with candidate paths; the candidates
 * are then probed in one call, and a range with an existing candidate becomes a link. Quoted paths
 * and addresses claim their part of the text first, so a word that begins inside one gives no link
 * of its own.
 */
import type { IBufferRange, Terminal } from '@xterm/xterm'
import { parseFileCandidate } from '#ui/session/transcript/rows/content/files/file-candidate.ts'
import { findTerminalLinks } from './find-terminal-links.ts'
import type { ResolvedFile } from './link-handler.ts'
import { rangeTouchesRow, readLogicalLine, type LogicalLine } from './logical-line.ts'
import { detectTerminalPaths, pathCandidatesFromFragments, type PathCandidate } from './path-candidates.ts'
import type { ProbePaths } from './path-probes.ts'

export interface FileLink {
  range: IBufferRange
  file: ResolvedFile
}

/**
 * A marked place and the paths it could mean, in order of preference: the first that exists wins.
 */
interface Named {
  range: IBufferRange
  candidates: Pick<PathCandidate, 'path' | 'line' | 'column'>[]
}

/** How many rows above are read too, because a path may begin there. */
const linesAbove = 4

/** The links to files on a row, also to those whose path continues on other rows. Rows count from 1. */
export async function findFileLinks(terminal: Terminal, row: number, probe: ProbePaths): Promise<FileLink[]> {
  const named: Named[] = []
  // `row` counts from 1, the buffer from 0. Each pass jumps above the logical line just read, so
  // up to five logical lines are covered, however many rows they take.
  for (let top = row - 1, above = 0; top >= 0 && above <= linesAbove; above++) {
    const line = readLogicalLine(terminal, top)
    if (!line) break
    named.push(...namedFiles(terminal, line).filter(({ range }) => rangeTouchesRow(range, row)))
    top = line.top - 1
  }
  if (named.length === 0) return []
  const paths = [...new Set(named.flatMap(({ candidates }) => candidates.map(({ path }) => path)))]
  // Answers are looked up by path, so the probe has to return each path exactly as it was asked.
  const found = new Map((await probe(paths)).map((answer) => [answer.path, answer]))
  return named.flatMap(({ range, candidates }): FileLink[] => {
    const candidate = candidates.find(({ path }) => found.get(path)?.exists)
    if (!candidate) return []
    const { path, line, column } = candidate
    const { resolvedPath = path, kind = 'other' } = found.get(path)!
    const place = { ...(line !== undefined && { line }), ...(column !== undefined && { column }) }
    return [{ range, file: { path: resolvedPath, kind, ...place } }]
  })
}

function namedFiles(terminal: Terminal, line: LogicalLine): Named[] {
  const { text } = line
  const addresses = findTerminalLinks(text).map((link) => ({ start: link.index, end: link.index + link.text.length }))
  const quoted = findQuoted(terminal, line)
  const isTaken = (start: number) =>
    addresses.some((other) => start >= other.start && start < other.end) ||
    quoted.some((other) => start >= other.start && start < other.end)
  // The continuation keeps its leading spaces, so that fragment offsets count from the start of
  // the next line's text.
  const next = readLogicalLine(terminal, line.bottom + 1)
  const [continuation = ''] = /^\s*\S+/.exec(next?.text ?? '') ?? []

  const words = [...text.matchAll(/[^\s"'`(<[{]\S*/g)].flatMap(({ 0: word, index }): Named[] => {
    if (isTaken(index)) return []
    const isLast = index + word.length === text.length
    const { candidates, fragments } = pathCandidatesFromFragments(word, isLast ? continuation : '')
    // One range for all: the longest name that could be meant would mark what follows a shorter one.
    return candidates.flatMap((candidate) => {
      const { path, coveredLengths, lineCount } = candidate
      if (!parseFileCandidate(path) && candidate.line === undefined) return []
      const range = line.rangeOf(index, index + coveredLengths[0]!)
      const rest = fragments[lineCount - 1]
      if (lineCount > 0 && next && rest) {
        // For `src/long/way` followed by `    /to/file.ts`, the second piece has offset 4 and
        // length 11, so the range ends in column 15 of the next row.
        range.end = next.rangeOf(rest.offset, rest.offset + coveredLengths[lineCount]!).end
      }
      return [{ range, candidates: [candidate] }]
    })
  })
  return [...quoted.map(({ named }) => named), ...words]
}

/** Finds paths with spaces, which stand in quotes and may span several rows. */
function findQuoted(terminal: Terminal, line: LogicalLine): { start: number; end: number; named: Named }[] {
  const { text } = line
  const whole = [...text.matchAll(/"((?:\/|~\/|[a-z]:|\\\\)[^"]+)"/gi)].map(({ 0: match, 1: path, index }) => ({
    start: index,
    end: index + match.length,
    named: { range: line.rangeOf(index + 1, index + match.length - 1), candidates: [{ path: path! }] },
  }))
  const following: LogicalLine[] = []
  for (let next = readLogicalLine(terminal, line.bottom + 1); next && following.length < linesAbove;) {
    following.push(next)
    next = readLogicalLine(terminal, next.bottom + 1)
  }
  // The search starts after the last complete quoted path; otherwise its closing quote could pass
  // for an opening one.
  const open = whole.at(-1)?.end ?? 0
  const broken = detectTerminalPaths(
    text.slice(open),
    following.map((next) => next.text),
    false,
  )
  if (!broken) return whole
  // `broken.start` is the character before the quote: in `File "/home` it is 4, and the path
  // begins at 6.
  const start = open + broken.start + 2
  const range = line.rangeOf(start, text.length)
  // `endOffset` lies just after the closing quote, so one less leaves the quote out of the range.
  range.end = following[broken.lineCount - 1]!.rangeOf(0, broken.endOffset - 1).end
  const named = { range, candidates: broken.candidates.map((path) => ({ path })) }
  return [...whole, { start, end: text.length, named }]
}
