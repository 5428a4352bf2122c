/*
 * Reads a conflicting path from the worktree and describes it as a `FileConflict`. The reason
 * given decides how: a deletion by one side becomes a delete-modify conflict without parsing, and
 * other files are searched for markers. Where the marker lines are ambiguous, they are parsed
 * again with the sides' texts from the index. The raw text is returned even if there is no
 * conflict to describe.
 */
import { unlessCancelled } from '#common/async/cancellation.ts'
import { readFileAtRef } from '../model/git-reads.ts'
import { ConflictResolutionError, type ConflictGitPort, type ConflictMarker, type FileConflict } from './conflict.ts'
import { isMarkerLine, markerLength } from './marker-lines.ts'
import { parseConflictMarkers, type SideTexts } from './parse-markers.ts'

interface Reading {
  git: ConflictGitPort
  signal?: AbortSignal
}

/** A text file without marked conflicts answers null. */
export async function readFileConflict(
  path: string,
  { git, signal }: Reading,
  reason: string,
): Promise<{ conflict: FileConflict | null; rawContent: string }> {
  if (reason === 'deleted-by-them' || reason === 'deleted-by-us') {
    // This conflict can be described without the text, so a failed read gives an empty one; for
    // other reasons it throws.
    const rawContent = await git.readFile(path, signal).catch(() => '')
    const deletedBy = reason === 'deleted-by-them' ? 'theirs' : 'ours'
    return { conflict: { filePath: path, type: 'delete-modify', markers: [], rawContent, deletedBy }, rawContent }
  }
  const rawContent = await git.readFile(path, signal)
  // The parser knows only line numbers, so the path is put in front of its message. Other errors
  // pass unchanged.
  const markers = await parseMarkers(path, rawContent, { git, signal }).catch((err: unknown) => {
    if (!(err instanceof ConflictResolutionError)) throw err
    throw new ConflictResolutionError('PARSE_FAILED', `${path}: ${err.message}`, err)
  })
  if (markers.length === 0) return { conflict: null, rawContent }
  return { conflict: { filePath: path, type: 'text', markers, rawContent }, rawContent }
}

/** A heading that is underlined with `=` looks like the line between two sides; then only their texts tell which is which. */
async function parseMarkers(path: string, rawContent: string, reading: Reading): Promise<ConflictMarker[]> {
  const markers = parseConflictMarkers(rawContent)
  const lines = rawContent.split('\n')
  const separators = lines.filter((line) => isMarkerLine('separator', line)).length
  const openings = lines.filter((line) => line.startsWith('<<<<<<<')).length
  // Two blocks with two separator lines are clear. A third such line may be content, and only then
  // are the sides read.
  if (markers.length === 0 || separators <= openings) return markers

  const sides: SideTexts = {}
  // In git's index, stage 1 is the base, 2 ours and 3 theirs. The base is read only if some block
  // seems to have one.
  const stages = { ours: ':2', theirs: ':3', ...(markers.some((marker) => hasBase(lines, marker)) && { base: ':1' }) }
  for (const [side, ref] of Object.entries(stages) as [keyof SideTexts, string][]) {
    const { git, signal } = reading
    const text = await readFileAtRef(git, ref, path, { fullContent: true, signal }).catch(unlessCancelled(signal))
    // A side that is left out here is not held against a split by the second parse.
    if (text !== undefined) sides[side] = text
  }
  return parseConflictMarkers(rawContent, sides)
}

function hasBase(lines: readonly string[], { startLine, endLine }: ConflictMarker): boolean {
  const length = markerLength(lines[startLine]!)
  // Each line is reduced to its first character if its run is as long as the opening marker, and
  // to nothing otherwise.
  const block = lines.slice(startLine + 1, endLine).map((line) => (markerLength(line) === length ? line[0] : ''))
  const separator = block.lastIndexOf('=')
  // The last separator is used, so a base marker before any of them is noticed. A separator at
  // index 0 leaves no room for one.
  return separator > 0 && block.lastIndexOf('|', separator) >= 0
}
