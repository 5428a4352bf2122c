import type { ResolvedHunk } from '#common/git/branch-sync.ts'

/** Where a decided conflict stands in the final file: its first line, from 1, and how many it has. */
export interface HunkPlacement {
  start: number
  length: number
}

type Hunk = Pick<ResolvedHunk, 'startLine' | 'blockLength' | 'result'>

/** Lines to either side of where a hunk should be. Other conflicts may have moved it. */
const searchWindow = 200

const linesOf = (text: string): string[] => (text === '' ? [] : text.split('\n'))

/** How many unchanged lines lie between two conflicts. */
const gapBetween = (one: Hunk, next: Hunk): number => next.startLine - one.startLine - one.blockLength

/** One that is found nowhere, or in several places, is left out rather than guessed. */
export function placeHunks(finalText: string, hunks: readonly Hunk[]): (HunkPlacement | undefined)[] {
  const lines = finalText.split('\n')
  let [shift, cursor] = [0, 1]
  const placed = hunks.map(({ startLine, blockLength, result }): HunkPlacement | undefined => {
    const wanted = linesOf(result)
    const expected = startLine - shift
    shift += blockLength - wanted.length
    if (wanted.length === 0) return undefined
    const last = Math.min(lines.length - wanted.length + 1, expected + searchWindow)
    const starts: number[] = []
    for (let start = Math.max(cursor, expected - searchWindow); start <= last && starts.length < 2; start++) {
      if (wanted.every((line, index) => lines[start - 1 + index] === line)) starts.push(start)
    }
    const [start] = starts
    if (start === undefined || starts.length > 1) return undefined
    cursor = start + wanted.length
    return { start, length: wanted.length }
  })
  for (const [index, hunk] of hunks.entries()) {
    if (hunk.result === '') placed[index] = placeEmptyHunk(hunks, placed, index)
  }
  return placed
}

/** Nothing is left of it, so only its neighbours tell where it was. Both must agree. */
function placeEmptyHunk(
  hunks: readonly Hunk[],
  placed: readonly (HunkPlacement | undefined)[],
  index: number,
): HunkPlacement | undefined {
  const [hunk, previous, next] = [hunks[index]!, hunks[index - 1], hunks[index + 1]]
  const [before, after] = [placed[index - 1], placed[index + 1]]
  if (!next || !after || (previous && !before)) return undefined
  const start = previous && before ? before.start + before.length + gapBetween(previous, hunk) : hunk.startLine
  return start === after.start - gapBetween(hunk, next) ? { start, length: 0 } : undefined
}

/** The part of the final file that a hunk's view may show. Both ends belong to it. */
export interface HunkSource {
  lines: readonly string[]
  range: HunkPlacement
  first: number
  last: number
}

/** Nothing for a hunk without a place. */
export function hunkSources(finalText: string, hunks: readonly Hunk[]): (HunkSource | undefined)[] {
  const lines = finalText.split('\n')
  const placed = placeHunks(finalText, hunks)
  return placed.map((range, index) => {
    if (!range) return undefined
    const hunk = hunks[index]!
    const [previous, next] = [hunks[index - 1], hunks[index + 1]]
    const before = placed.slice(0, index).findLast((placement) => placement !== undefined)
    const after = placed.slice(index + 1).find((placement) => placement !== undefined)
    const end = range.start + range.length - 1
    return {
      lines,
      range,
      first: Math.max(
        before ? before.start + before.length : 1,
        previous ? range.start - gapBetween(previous, hunk) : 1,
      ),
      last: Math.min(after ? after.start - 1 : lines.length, next ? end + gapBetween(hunk, next) : lines.length),
    }
  })
}
