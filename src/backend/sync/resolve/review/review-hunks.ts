/*
 * Prepares the conflicts of a file for review, each with both sides and the text that replaced it.
 * If the chunks still tell the whole result, they are turned into hunks one by one. If a fix has
 * edited the file, the decided text is rebuilt from pieces and compared with the final one, and
 * changes that touch a conflict or each other are joined into one hunk. Two counts of lines run
 * through this: places in the conflicted file, which a hunk reports, and places in the decided
 * text, where the comparison happens.
 */
import { diffArrays } from 'diff'
import type { ResolvedHunk } from '#common/git/branch-sync.ts'
import { resolvedText } from '../conflicts/build-resolution.ts'
import type { ChunkResolution, ConflictMarker, FileConflict, FileResolution } from '../conflicts/conflict.ts'

/** Beyond it, the reviewer reads the files themselves. */
const maxHunkBytes = 512 * 1024

/** What took the place of each conflict, to the letter. */
export function reviewHunks(
  chunks: readonly ChunkResolution[],
  markers: readonly ConflictMarker[],
): ResolvedHunk[] | undefined {
  // Sorted into a copy by place in the file. Cutting the file into pieces depends on this order.
  const hunks = chunks
    .toSorted((a, b) => a.markerIndex - b.markerIndex)
    .flatMap((chunk): ResolvedHunk[] => {
      const marker = markers[chunk.markerIndex]
      if (!marker) return []
      // Marker lines count from 0 with the end included, and hunks count from 1. A marker from 9
      // to 15 gives startLine 10 and blockLength 7.
      const { startLine, endLine, ours, theirs, base } = marker
      const { strategy, confidence, reason } = chunk
      return [
        {
          startLine: startLine + 1,
          blockLength: endLine - startLine + 1,
          ours,
          theirs,
          ...(base !== null && { base }),
          choice: strategy,
          result: resolvedText(marker, chunk),
          ...(confidence !== undefined && { confidence }),
          ...(reason && { reason }),
        },
      ]
    })
  return withinLimit(hunks)
}

function withinLimit(hunks: ResolvedHunk[]): ResolvedHunk[] | undefined {
  const texts = hunks.flatMap(({ ours, theirs, base = '', result }) => [ours, theirs, base, result])
  const bytes = texts.reduce((total, text) => total + Buffer.byteLength(text), 0)
  // The limit holds for all hunks of a file together: they are kept or dropped as a whole. An
  // empty list also becomes undefined, so callers have one case for "nothing to show".
  return hunks.length === 0 || bytes > maxHunkBytes ? undefined : hunks
}

/** Divides a file that a fix has changed since into hunks, together with what that changed elsewhere in the file. */
export function reviewFixedHunks(
  { rawContent, markers }: FileConflict,
  { chunks, content }: Pick<FileResolution, 'chunks' | 'content'>,
): ResolvedHunk[] | undefined {
  const pieces = splitIntoPieces(rawContent.split('\n'), reviewHunks(chunks, markers) ?? [])
  // The file as it was decided before the fix, with each conflict replaced by its result.
  const before = pieces.flatMap(({ lines }) => lines)
  // Each decided conflict is a region even if the fix left it alone, so it is still shown.
  const regions: Region[] = [
    ...pieces.flatMap(({ hunk, from, lines }) => (hunk ? { from, to: from + lines.length } : [])),
    ...findChanges(before, content.split('\n')),
  ]
  const groups: Region[][] = []
  let end = -1
  for (const region of regions.toSorted((a, b) => a.from - b.from)) {
    // Regions that merely touch are joined as well. After one from 3 to 5, a region starting at 5
    // joins it, and one starting at 6 opens a new group.
    if (region.from <= end) groups.at(-1)!.push(region)
    else groups.push([region])
    // A region can lie inside an earlier, longer one, so the end must not move back.
    end = Math.max(end, region.to)
  }
  return withinLimit(groups.map((group) => toHunk(group, pieces, before)))
}

/** A run of the text as it was decided. Without a hunk, git merged it. */
interface Piece {
  hunk?: ResolvedHunk
  /** The hunk's first line in the conflicted file, from 1. */
  startLine: number
  /** The hunk's first line in the decided text, from 0. */
  from: number
  /**
   * For a hunk these are the lines of its result, otherwise the lines of the conflicted file as
   * they are.
   */
  lines: string[]
}

/** Lines of the decided text that are to be shown. A change has what stands there now. */
interface Region {
  from: number
  /**
   * The first line no longer in the region. It equals from where lines were only inserted.
   */
  to: number
  changedTo?: string[]
}

/**
 * Splitting an empty string would give one empty line, but an empty result takes up no line at
 * all.
 */
const linesOf = (text: string) => (text === '' ? [] : text.split('\n'))

function splitIntoPieces(lines: readonly string[], hunks: readonly ResolvedHunk[]): Piece[] {
  const pieces: Piece[] = []
  // The first counts lines of the conflicted file from 1, the second lines of the decided text
  // from 0.
  let [startLine, from] = [1, 0]
  const add = (piece: Pick<Piece, 'hunk' | 'lines'>, length: number) => {
    pieces.push({ ...piece, startLine, from })
    startLine += length
    from += piece.lines.length
  }
  for (const hunk of hunks) {
    add({ lines: lines.slice(startLine - 1, hunk.startLine - 1) }, hunk.startLine - startLine)
    add({ hunk, lines: linesOf(hunk.result) }, hunk.blockLength)
  }
  add({ lines: lines.slice(startLine - 1) }, 0)
  return pieces
}

function findChanges(before: string[], after: string[]): Region[] {
  const changes: Required<Region>[] = []
  let position = 0
  let change: Required<Region> | undefined
  for (const { added, removed, value } of diffArrays(before, after)) {
    // Unchanged lines close the current change, so removed and added lines that follow each other
    // directly become one region.
    if (!added && !removed) change = undefined
    else if (!change) changes.push((change = { from: position, to: position, changedTo: [] }))
    // Positions refer to the text before the fix, so added lines don't move them. From a, b, c to
    // a, x, c the change is from 1 to 2 with x as its new text.
    if (added) change?.changedTo.push(...value)
    else position += value.length
    if (removed && change) change.to = position
  }
  return changes
}

function toHunk(regions: readonly Region[], pieces: readonly Piece[], before: readonly string[]): ResolvedHunk {
  const from = Math.min(...regions.map((region) => region.from))
  const to = Math.max(...regions.map((region) => region.to))
  const covered = pieces.flatMap((piece): (Piece & { length: number })[] => {
    const { hunk, lines } = piece
    const [first, last] = [Math.max(from, piece.from), Math.min(to, piece.from + lines.length)]
    // Touching is enough for a hunk, since one with an empty result has no lines and could not
    // overlap anything. Plain text between hunks needs a real overlap.
    if (hunk) return first <= last ? [{ ...piece, length: hunk.blockLength }] : []
    if (first >= last) return []
    const own = lines.slice(first - piece.from, last - piece.from)
    // Only the overlapping part of plain text is taken, and its startLine moves by as many lines
    // as were cut from the front.
    return [{ startLine: piece.startLine + first - piece.from, from: first, lines: own, length: own.length }]
  })
  const changes = regions.filter((region) => region.changedTo)
  const [only, ...others] = covered
  // A conflict that the fix didn't touch keeps its own hunk, with its choice and confidence.
  if (changes.length === 0 && only?.hunk && others.length === 0) return only.hunk

  const result: string[] = []
  let position = from
  // Copies the decided lines up to each change, puts in the new ones and goes on after those
  // replaced. The changes have to be in ascending order for this, which the sorting of the regions
  // gives.
  for (const { from: start, to: end, changedTo = [] } of changes) {
    result.push(...before.slice(position, start), ...changedTo)
    position = end
  }
  result.push(...before.slice(position, to))
  // Lines outside the conflicts are the same in the text of each side, so only the hunks differ
  // here. A hunk without a base adds no lines to it.
  const sideText = (side: 'ours' | 'theirs' | 'base') =>
    covered.flatMap(({ hunk, lines }) => (hunk ? linesOf(hunk[side] ?? '') : lines)).join('\n')
  const holder = pieces.findLast((piece) => piece.from <= from)!
  const reasons = covered.flatMap(({ hunk }) => hunk?.reason ?? [])
  return {
    startLine: only?.startLine ?? holder.startLine + from - holder.from,
    blockLength: covered.reduce((total, { length }) => total + length, 0),
    ours: sideText('ours'),
    theirs: sideText('theirs'),
    ...(covered.some(({ hunk }) => hunk?.base !== undefined) && { base: sideText('base') }),
    choice: 'merged',
    result: result.join('\n'),
    ...(reasons.length > 0 && { reason: reasons.join(' ') }),
  }
}
