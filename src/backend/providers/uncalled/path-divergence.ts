import { decodeSegment, isRefusedSegment, rawSegments } from '#common/providers/addresses/base-urls.ts'

const isIdentifier = (segment: string) => /^[\w-]+$/.test(segment)
const leadingRun = (segment: string) => /^[\w-]*/.exec(segment)?.[0].toLowerCase() ?? ''

/** Whether two paths certainly lie apart: no server, however it reads paths, could take `b` to lie below `a`. */
export function pathsDiverge(a: readonly string[], b: readonly string[]): boolean {
  if ([...a, ...b].some(isRefusedSegment)) return false
  for (const [index, segment] of a.entries()) {
    const other = b[index]
    if (other === undefined) return true
    const [run, otherRun] = [leadingRun(segment), leadingRun(other)]
    if (!isIdentifier(segment) || !isIdentifier(other)) return !run.startsWith(otherRun) && !otherRun.startsWith(run)
    if (run !== otherRun) return true
  }
  return false
}

/** The decoded segments of a path. One that can't be decoded counts as a refused one. */
const segmentsOf = (url: URL) => rawSegments(url.pathname).map((segment) => decodeSegment(segment) ?? '..')

/**
 * For each candidate that may lie below the address, the segment that leads to it; empty where that isn't certain.
 * Other installations lie there, which must not get this one's token.
 */
export function childSegmentsBelow(address: string, candidates: readonly string[]): string[] {
  const url = URL.parse(address)
  if (!url) return []
  const own = segmentsOf(url)
  return candidates.flatMap((candidate) => {
    const other = URL.parse(candidate)
    if (other?.origin !== url.origin) return []
    const segments = segmentsOf(other)
    if (JSON.stringify(segments) === JSON.stringify(own) || pathsDiverge(own, segments)) return []
    const isClear =
      ![...own, ...segments].some(isRefusedSegment) &&
      own.every((segment, index) => segment.toLowerCase() === segments[index]?.toLowerCase())
    return (isClear && segments[own.length]) || ''
  })
}
