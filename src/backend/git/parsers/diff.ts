/*
 * Turns the text of a diff into files, hunks and rows. A diff is cut into sections, one per file;
 * each section's header gives the paths, status and modes, and the rest is split into hunks. The
 * rows of a hunk are worked out when `lines` is first read, from the hunk's content and its
 * starting line in the new file.
 */
import { once } from '#common/collections/once.ts'
import type { GitChangeLetter } from '#backend/git/records/file-change.ts'
import { parseHunkHeader, readDiffFileHeader, splitFileSections, splitSection, type HunkRange } from './diff-header.ts'
import { timedParse } from './timed-parse.ts'

export interface ParsedDiffLine {
  current?: string
  previous?: string
  state: 'added' | 'removed' | 'changed' | 'unchanged'
}

export interface ParsedDiffHunk {
  /** The `@@` line. */
  header: string
  /** The lines after the header, joined by line breaks. */
  content: string
  current: HunkRange
  previous: HunkRange
  /**
   * The changed lines by row. Removed lines that outnumber the added ones after them lose their rows: `content` holds
   * them all.
   */
  readonly lines: Map<number, ParsedDiffLine>
}

export interface ParsedDiffFile {
  path: string
  /** Only when it differs from `path`. */
  originalPath?: string
  status: Exclude<GitChangeLetter, 'U' | '?'>
  header: string
  /**
   * Present on request: the text of the hunks, or the whole section when it has none.
   */
  rawContent?: string
  hunks: ParsedDiffHunk[]
  metadata: {
    binary: boolean
    modeChanged: false | { oldMode: string; newMode: string }
    renamedOrCopied: false | { similarity?: number }
  }
}

export interface ParsedDiff {
  files: ParsedDiffFile[]
  rawContent?: string
}

/** Reads a diff of many files. */
export function parseDiffFiles(diff: string, includeRawContent = false): ParsedDiff {
  // A section whose header yields no paths is dropped, so there can be fewer files than sections.
  const files = timedParse(
    'Git.parseDiffFiles',
    diff,
    (text) => splitFileSections(text).flatMap((section) => parseSection(section, includeRawContent) ?? []),
    ({ length }) => `${length || 'no'} files`,
  )
  return { files: files ?? [], ...(includeRawContent && { rawContent: diff }) }
}

function parseSection(section: string, includeRawContent: boolean): ParsedDiffFile | undefined {
  const { header, hunks } = splitSection(section)
  const paths = readDiffFileHeader(header)
  if (!paths) return undefined

  // The leading `\n` ties the name to the start of a header line, so a path that contains such
  // words can't match.
  const field = (name: string) => new RegExp(`\\n${name} (.*)`).exec(header)?.[1]
  const binary = /\n(?:Binary files .* differ|GIT binary patch)(?:\n|$)/s.test(header)
  const [oldMode, newMode] = [field('old mode'), field('new mode')]
  const modeChanged = oldMode !== undefined && newMode !== undefined && { oldMode, newMode }
  const isMoved = paths.path !== paths.originalPath
  const status = ((): ParsedDiffFile['status'] => {
    if (field('new file mode')) return 'A'
    if (field('deleted file mode')) return 'D'
    if (field('rename from')) return 'R'
    if (field('copy from')) return 'C'
    // `T` means that nothing but the mode changed. A file with both a new mode and hunks gets `M`,
    // with the modes still in `metadata`.
    if (modeChanged && !binary && !hunks) return 'T'
    return isMoved ? 'R' : 'M'
  })()
  // Still text such as `95%`; `parseInt` below reads the 95 and stops at the sign.
  const similarity = field('similarity index')

  return {
    path: paths.path,
    ...(isMoved && { originalPath: paths.originalPath }),
    status,
    header: hunks ? header.slice(0, -1) : header,
    ...(includeRawContent && { rawContent: hunks || section }),
    hunks: parseHunks(hunks),
    metadata: {
      binary,
      modeChanged,
      renamedOrCopied: (status === 'R' || status === 'C') && {
        similarity: similarity === undefined ? undefined : Number.parseInt(similarity),
      },
    },
  }
}

/** Reads the hunks of one file. @uncalled */
export function parseFileDiff(
  diff: string,
  includeRawContent = false,
): { rawContent?: string; hunks: ParsedDiffHunk[] } | undefined {
  const hunks = timedParse('Git.parseFileDiff', diff, parseHunks, ({ length }) => `${length} hunks`)
  return hunks && { ...(includeRawContent && { rawContent: diff }), hunks }
}

function parseHunks(text: string): ParsedDiffHunk[] {
  // The lookahead keeps `@@ ` at the start of each piece. Content lines begin with a marker, so
  // they can't cause a split. Empty text gives one empty piece, which has no ranges and is
  // dropped.
  return (text.endsWith('\n') ? text.slice(0, -1) : text).split(/\n(?=@@ )/).flatMap((hunk) => {
    const [header = ''] = hunk.split('\n', 1)
    const ranges = parseHunkHeader(header)
    if (!ranges) return []
    const { current, previous } = ranges
    const content = hunk.slice(header.length + 1)
    // Most readers want only the text.
    const lines = once(() => mapHunkLines(content, current.position.start))
    return {
      header,
      content,
      current,
      previous,
      // A getter, so that the map is built on first use and then shared by later readers.
      // Spreading the hunk reads it too.
      get lines() {
        return lines()
      },
    }
  })
}

/** Added lines that follow removed ones directly take their rows, as changed lines. */
function mapHunkLines(content: string, firstRow: number): Map<number, ParsedDiffLine> {
  const lines = new Map<number, ParsedDiffLine>()
  // Counts lines of the new file; removed lines borrow rows until added lines or context take them
  // back.
  let row = firstRow
  let removedFrom: number | undefined
  let replacesUntil = 0
  for (const line of content.split('\n')) {
    const text = line.slice(1)
    if (line[0] === '-') {
      removedFrom ??= row
      lines.set(row++, { previous: text, state: 'removed' })
    } else if (line[0] === '+') {
      // The first added line after removed ones goes back to where those began. With `-a`, `-b`,
      // `+x` from row 10, `row` is 12 by now: `replacesUntil` becomes 12 and `row` 10, so `x`
      // changes `a`. A context line that follows takes row 11 from `b`.
      if (removedFrom !== undefined) [replacesUntil, row, removedFrom] = [row, removedFrom, undefined]
      // Added lines beyond the removed ones have no partner: after `-a`, `+x`, `+y` from row 10,
      // `y` at row 11 is plainly added.
      const previous = row < replacesUntil ? lines.get(row)?.previous : undefined
      lines.set(
        row++,
        previous === undefined ? { current: text, state: 'added' } : { current: text, previous, state: 'changed' },
      )
    } else if (line[0] === ' ') {
      // Context ends the pairing, so added lines after it don't count as replacing earlier removed
      // ones. Git's `\ No newline at end of file` matches no branch and takes no row.
      removedFrom = undefined
      replacesUntil = 0
      lines.set(row++, { current: text, previous: text, state: 'unchanged' })
    }
  }
  return lines
}
