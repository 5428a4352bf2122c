import { compareSegments, segmentKey, type SegmentKey } from '#common/text/natural-segments.ts'

const keys = new Map<string, SegmentKey>()
const mostKeys = 200_000

/** Names recur in every sort, and to take one apart costs more than to compare it. */
export function nameKey(name: string): SegmentKey {
  const known = keys.get(name)
  if (known) return known
  if (keys.size >= mostKeys) keys.clear()
  const key = segmentKey(name)
  keys.set(name, key)
  return key
}

export const compareNames = (one: string, other: string): number => compareSegments(nameKey(one), nameKey(other))

/** As the tree shows them: a folder's sub-folders, then its own files. A folder's path ends in a slash. */
export function comparePaths(one: string, other: string): number {
  let at = 0
  for (;;) {
    const [ends, otherEnds] = [one.indexOf('/', at), other.indexOf('/', at)]
    if (ends < 0 || otherEnds < 0) {
      if (ends !== otherEnds) return ends < 0 ? 1 : -1
      return compareNames(one.slice(at), other.slice(at))
    }
    const [name, otherName] = [one.slice(at, ends), other.slice(at, otherEnds)]
    if (name !== otherName) return compareNames(name, otherName)
    at = ends + 1
  }
}

/** The last name of a file's or folder's path. */
export const nameOfPath = (path: string): string => path.slice(path.lastIndexOf('/', path.length - 2) + 1)

/** The folders that hold a path, outermost first, each with its slash. */
export function foldersAbove(path: string): string[] {
  const folders: string[] = []
  for (let at = path.indexOf('/'); at >= 0 && at < path.length - 1; at = path.indexOf('/', at + 1)) {
    folders.push(path.slice(0, at + 1))
  }
  return folders
}
