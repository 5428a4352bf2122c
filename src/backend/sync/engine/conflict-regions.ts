/*
 * Turns the lines of a file with git's conflict markers into regions of two sides each, in one
 * pass with a shared cursor and for at most 50 regions.
 */
import type { ConflictRegion } from '#common/git/branch-sync.ts'

const maxRegions = 50

const opens = (line: string) => line.startsWith('<<<<<<< ')
const separates = (line: string) => line === '======='

/** The conflicts that git marked in a file. A block that isn't whole is left out. */
export function parseConflictRegions(lines: readonly string[]): ConflictRegion[] {
  const regions: ConflictRegion[] = []
  let at = 0
  const takeUntil = (isEnd: (line: string) => boolean): string[] => {
    const start = at
    while (at < lines.length && !isEnd(lines[at]!)) at++
    return lines.slice(start, at)
  }
  while (regions.length < maxRegions) {
    takeUntil(opens)
    if (at >= lines.length) break
    // Steps past the marker and counts from one: a marker at index 4 gives 5, its own line number.
    const startLine = ++at
    const ours = takeUntil((line) => separates(line) || opens(line) || line.startsWith('|||||||'))
    if (lines[at]?.startsWith('|||||||')) takeUntil((line) => separates(line) || opens(line))
    // The cursor stays on a second opening marker, so the next turn begins a new block there.
    if (at >= lines.length || !separates(lines[at]!)) continue
    at++
    const theirs = takeUntil((line) => line.startsWith('>>>>>>> '))
    if (at >= lines.length) break
    at++
    regions.push({ startLine, ours, theirs })
  }
  return regions
}
