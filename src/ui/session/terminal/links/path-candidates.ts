import { parseFileLinkUrl, type FileTarget } from './file-link-url.ts'

/** A text in a terminal that may be a file's path. Only the back end can tell whether the file exists. */
export interface PathCandidate extends FileTarget {
  /** How many pieces after the first one belong to the path. */
  lineCount: number
  /** How many characters of each piece belong to the path. */
  coveredLengths: number[]
}

export interface Fragment {
  /** Where a continuing piece begins in its own line. */
  offset: number
  length: number
}

const maxCandidates = 8
const maxFollowingRows = 4

const withoutTrail = (text: string) => text.replace(/[.,;:!?'"`)\]}>]+$/, '')
const looksAbsolute = /^(?:\/|~\/|[a-z]:|\\\\)/i

/** A quoted path with spaces, which the program itself has broken over several rows. */
export interface QuotedPath {
  candidates: string[]
  /** The position at which the quoted text begins. */
  start: number
  lineCount: number
  /** The column after the closing quote, in the last row. */
  endOffset: number
}

export function detectTerminalPaths(
  row: string,
  following: readonly string[],
  endsInSpace: boolean,
): QuotedPath | null {
  const start = /[\s(=:[]"(?!")/.exec(row)?.index
  if (start === undefined) return null
  const first = row.slice(start + 2)
  if (!looksAbsolute.test(first) || first.includes('"')) return null
  const pieces = [first.trimEnd()]
  const hints: boolean[] = []
  let hasSpaceBefore = endsInSpace
  for (const next of following.slice(0, maxFollowingRows)) {
    const text = next.trim()
    if (text === '') return null
    hints.push(hasSpaceBefore)
    hasSpaceBefore = /\s$/.test(next)
    const quote = text.indexOf('"')
    pieces.push(quote === -1 ? text : text.slice(0, quote))
    if (quote === -1) continue
    return {
      candidates: expandWrappedPathCandidates(pieces, hints),
      start,
      lineCount: hints.length,
      endOffset: next.length - next.trimStart().length + quote + 1,
    }
  }
  return null
}

/** Joins the pieces in all possible ways, the likeliest first: each break may have replaced a space or not. */
export function expandWrappedPathCandidates(pieces: readonly string[], hints: readonly boolean[]): string[] {
  const ways = Array.from({ length: 2 ** hints.length }, (_, pattern) => {
    const spaces = hints.map((_hint, index) => (pattern & (1 << index)) !== 0)
    const path = pieces
      .slice(1)
      .reduce((joined, piece, index) => joined + (spaces[index] ? ' ' : '') + piece, pieces[0]!)
    return { path, deviations: spaces.filter((hasSpace, index) => hasSpace !== hints[index]).length }
  })
  const paths = ways.toSorted((a, b) => a.deviations - b.deviations).map(({ path }) => path)
  return [...new Set(paths)].slice(0, maxCandidates)
}

/** The possible paths for a path without spaces that may continue in the next line. */
export function pathCandidatesFromFragments(
  firstToken: string,
  continuation: string,
): { candidates: PathCandidate[]; fragments: Fragment[] } {
  const tokens = [...continuation.matchAll(/\S+/g)]
  const fragments = tokens.map(({ 0: { length }, index }) => ({ offset: index, length }))
  const pieces = [firstToken, ...tokens.map(([text]) => text)]
  const isLink = /^[\w+.-]+:\/\/file\//i.test(firstToken)
  const candidates: PathCandidate[] = []
  for (let count = pieces.length; count > 0 && candidates.length < maxCandidates; count--) {
    const joined = pieces.slice(0, count).join('')
    const found = isLink ? readLink(joined) : readPath(joined)
    if (!found?.target.path) continue
    let rest = found.covered
    const coveredLengths = pieces.slice(0, count).map(({ length }) => {
      const covered = Math.min(length, Math.max(rest, 0))
      rest -= length
      return covered
    })
    const candidate = { ...found.target, lineCount: count - 1, coveredLengths }
    candidates.push(candidate)
    // The output of a diff puts `a/` and `b/` before the paths of its two sides.
    const { path } = candidate
    if (path.length > 2 && /^[ab]\//.test(path)) candidates.push({ ...candidate, path: path.slice(2) })
  }
  return { candidates: candidates.slice(0, maxCandidates), fragments }
}

function readLink(text: string): { target: FileTarget; covered: number } | undefined {
  const link = withoutTrail(text)
  const target = parseFileLinkUrl(link)
  return target ? { target, covered: link.length } : undefined
}

function readPath(text: string): { target: FileTarget; covered: number } {
  const place = /^(?<path>.+?):(?<line>\d+)(?::(?<column>\d+))?(?=\D*$)/.exec(text)
  const { path, line, column } = place?.groups ?? {}
  if (place && path) {
    const target = { path, line: Number(line), ...(column && { column: Number(column) }) }
    return { target, covered: place[0].length }
  }
  const plain = withoutTrail(text)
  return { target: { path: plain }, covered: plain.length }
}
