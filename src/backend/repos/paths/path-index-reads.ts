/*
 * Answers questions about tracked paths from a finished snapshot, without changing it. Files are
 * numbered by their rank in tree order, where a folder's subfolders come before its own files. A
 * folder is therefore one range of ranks, from `dirSubtreeStart` to `dirFileEnd`, and its own
 * files begin at `dirFileStart`. Levels, pages and positions are read from these ranges, while the
 * filter walks the lowercase bytes of folders and names and builds strings only for the paths it
 * returns.
 */
import { normalizeTrackedFilter, type TrackedLevel, type TrackedPaths } from '#common/git/tracked-paths.ts'
import { compareSegments, segmentKey } from '#common/text/natural-segments.ts'
import {
  childFoldersOf,
  fileNameOf,
  filePathOf,
  folderPathOf,
  lowerBound,
  type PathIndexSnapshot,
} from './path-index.ts'

const defaultLimit = 500

/**
 * The ranks from `from` up to but without `to`, and none when `to` is not larger: 3 and 5 give 3
 * and 4.
 */
const ranks = (from: number, to: number): number[] =>
  Array.from({ length: Math.max(0, to - from) }, (_, at) => from + at)

/** `known` is the `snapshot` of an earlier answer. */
export function readTrackedLevel(
  snapshot: PathIndexSnapshot,
  request: { folder: string; known?: string },
): TrackedLevel {
  // Brings the folder into the form of the index keys: `/docs`, `./docs` and `docs/` all become
  // `docs/`, and the root is the empty string.
  const segments = request.folder.split('/').filter((segment) => segment !== '' && segment !== '.')
  const folder = segments.map((segment) => `${segment}/`).join('')
  const dir = snapshot.dirIndex.get(folder)
  if (dir === undefined) return { snapshot: snapshot.id, folder, files: [], folders: [] }

  const [epoch, generationText] = request.known?.split(':') ?? []
  const generation = Number(generationText)
  // Unchanged holds only within one epoch, for a version that is not ahead of this snapshot, and
  // if the folder has not changed since. Under snapshot `e:2`, a known `e:9` or `other:1` is
  // listed in full. A missing or unreadable generation becomes NaN, which fails both comparisons.
  if (epoch === snapshot.epoch && generation <= snapshot.generation && snapshot.dirChangedAt[dir]! <= generation)
    return { snapshot: snapshot.id, folder, unchanged: true }

  // `files` holds the folder's own files alone, whereas `fileCount` of a subfolder includes
  // everything below it.
  return {
    snapshot: snapshot.id,
    folder,
    files: ranks(snapshot.dirFileStart[dir]!, snapshot.dirFileEnd[dir]!).map((file) => fileNameOf(snapshot, file)),
    folders: Array.from(childFoldersOf(snapshot, dir), (child) => ({
      path: folderPathOf(snapshot, child),
      fileCount: snapshot.dirFileEnd[child]! - snapshot.dirSubtreeStart[child]!,
    })),
  }
}

/** `truncated` tells that more follow the page. */
export function readTrackedPage(
  snapshot: PathIndexSnapshot,
  { offset, limit }: { offset: number; limit: number },
): TrackedPaths {
  const total = snapshot.fileCount
  // An offset beyond the end gives an empty page. With 9 files, offset 8 and limit 500 give the
  // last path and nothing truncated.
  const paths = ranks(offset, Math.min(total, offset + limit)).map((file) => filePathOf(snapshot, file))
  return { snapshot: snapshot.id, paths, total, truncated: total > offset + limit }
}

/** A substring of the full path, in any case. Walks bytes, and looks at a folder's path once. */
export function filterTrackedPaths(
  snapshot: PathIndexSnapshot,
  request: { filter: string; limit?: number },
): TrackedPaths {
  const limit = Math.max(0, request.limit ?? defaultLimit)
  const filter = Buffer.from(normalizeTrackedFilter(request.filter))
  if (filter.length === 0) return readTrackedPage(snapshot, { offset: 0, limit })

  const { dirLowerBytes, dirLowerOffsets, fileDir, foldedFiles } = snapshot
  const paths: string[] = []
  let total = 0
  let nextFolded = 0
  // No folder has this number, so the first file already loads its folder.
  let dir = -1
  let folderMatches = false
  /** The lengths of the filter's starts with which the folder's path ends. */
  let splits: number[] = []

  for (let file = 0; file < snapshot.fileCount; file++) {
    // The files of a folder follow each other, so its path is examined once for all of them.
    if (fileDir[file] !== dir) {
      dir = fileDir[file]!
      const [start, end] = [dirLowerOffsets[dir]!, dirLowerOffsets[dir + 1]!]
      folderMatches = contains(dirLowerBytes, start, end, filter)
      splits = []
      // A match may begin in the folder's path and end in the file name. For `rc/file1` the path
      // `src/` ends with `rc/`, so 3 is noted, and a name then matches if it begins with `file1`.
      // A filter that lies wholly in the path needs no splits, as every file of the folder
      // matches.
      for (let split = 1; !folderMatches && split < filter.length && split <= end - start; split++) {
        if (equalsAt(dirLowerBytes, end - split, end, filter, 0, split)) splits.push(split)
      }
    }
    // `foldedFiles` lists, in ascending order, the files whose lowercase names are stored
    // separately. The cursor has to move on at each of them, even when the folder has matched
    // already, or all later ones would be missed.
    const isFolded = foldedFiles[nextFolded] === file
    const bytes = isFolded ? snapshot.foldedNameBytes : snapshot.nameBytes
    const offsets = isFolded ? snapshot.foldedNameOffsets : snapshot.nameOffsets
    const at = isFolded ? nextFolded++ : file
    const start = offsets[at]!
    const end = offsets[at + 1]!
    const matches =
      folderMatches ||
      contains(bytes, start, end, filter) ||
      splits.some((split) => equalsAt(bytes, start, end, filter, split, filter.length))
    // Counts every match but builds paths only up to the limit: with six matches and a limit of 2,
    // `total` is 6 and two paths are returned.
    if (matches && total++ < limit) paths.push(filePathOf(snapshot, file))
  }
  return { snapshot: snapshot.id, paths, total, truncated: total > paths.length }
}

const [capitalA, capitalZ, toLowerCase] = [0x41, 0x5a, 0x20]

/** Whether the bytes from `start` begin with the filter's bytes `from` up to `to`, ASCII letters folded. */
function equalsAt(
  bytes: Uint8Array,
  start: number,
  end: number,
  filter: Uint8Array,
  from: number,
  to: number,
): boolean {
  // Names lie next to each other in the buffer, so a longer comparison would run into the
  // following name. The filter's own bytes are not folded here and have to arrive in lower case.
  if (end - start < to - from) return false
  for (let at = from; at < to; at++) {
    const byte = bytes[start + at - from]!
    if ((byte >= capitalA && byte <= capitalZ ? byte + toLowerCase : byte) !== filter[at]) return false
  }
  return true
}

function contains(bytes: Uint8Array, start: number, end: number, filter: Uint8Array): boolean {
  for (let at = start; at + filter.length <= end; at++)
    if (equalsAt(bytes, at, end, filter, 0, filter.length)) return true
  return false
}

/** The rank in tree order at which the path is, or would be inserted. */
export function locateTrackedPath(snapshot: PathIndexSnapshot, path: string): { rank: number; tracked: boolean } {
  let dir = 0
  let nameStart = 0
  for (let slash = path.indexOf('/'); slash >= 0; slash = path.indexOf('/', nameStart)) {
    const known = snapshot.dirIndex.get(path.slice(0, slash + 1))
    if (known === undefined) {
      // The folder is not in the index, so its place is before the first sibling that sorts after
      // it, or else before the parent's own files. With `docs/` and `src/` in the root, `lib/x`
      // gets the first rank of `src/`, and `zoo/x` that of the first file in the root.
      const unknown = segmentKey(path.slice(nameStart, slash))
      const after = childFoldersOf(snapshot, dir).find(
        (child) => compareSegments(segmentKey(folderPathOf(snapshot, child).slice(nameStart, -1)), unknown) > 0,
      )
      return {
        rank: after === undefined ? snapshot.dirFileStart[dir]! : snapshot.dirSubtreeStart[after]!,
        tracked: false,
      }
    }
    dir = known
    nameStart = slash + 1
  }
  // A path that ends with a slash, or an empty one, names a folder and gets the rank at which its
  // contents begin.
  if (nameStart === path.length) return { rank: snapshot.dirSubtreeStart[dir]!, tracked: false }

  const name = segmentKey(path.slice(nameStart))
  const end = snapshot.dirFileEnd[dir]!
  const rank = lowerBound(
    snapshot.dirFileStart[dir]!,
    end,
    (file) => compareSegments(segmentKey(fileNameOf(snapshot, file)), name) < 0,
  )
  // At `end` the rank already belongs to a file outside the folder, which could happen to have the
  // same name.
  return { rank, tracked: rank < end && fileNameOf(snapshot, rank) === name.text }
}
