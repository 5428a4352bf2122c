/*
 * Turns the paths of a worktree into flat arrays that describe its folder tree. Paths are first
 * grouped into linked `Folder` objects, then one depth-first walk numbers folders and files, and
 * the arrays are read off those numbers. The returned version goes into the next build, where a
 * folder whose digest stayed the same keeps its earlier `changedAt`.
 */
import { hash } from 'node:crypto'
import { compareSegments, segmentKey } from '#common/text/natural-segments.ts'
import type { PathIndexSnapshot } from './path-index.ts'

/** What a build remembers for the next one of the same worktree, to tell which folders changed. */
export interface PathIndexVersion {
  epoch: string
  generation: number
  levels: ReadonlyMap<string, { digest: string; changedAt: number }>
}

interface Folder {
  /**
   * Empty for the root, otherwise with a slash at the end, as in `src/lib/`.
   */
  path: string
  /**
   * Place in the order of creation, which is also that of `dirPaths`. A missing parent is made
   * after its child: if `a/b/x` comes first, `a/b/` gets 1 and `a/` gets 2.
   */
  compact: number
  children: Folder[]
  /** The positions of a folder's files among the sorted paths, by name. */
  files: Map<string, number>
  number: number
  /**
   * Files from here up to `fileEnd` lie anywhere below the folder, those from `fileStart` on
   * directly in it.
   */
  subtreeStart: number
  fileStart: number
  fileEnd: number
}

export function buildPathIndex(
  paths: Iterable<string>,
  before: PathIndexVersion,
): { snapshot: PathIndexSnapshot; version: PathIndexVersion } {
  const folders = groupByFolder([...new Set(paths)].sort())
  const generation = before.generation + 1
  const levels = new Map<string, { digest: string; changedAt: number }>()
  const ordered: Folder[] = []
  const parents: number[] = []
  const names: string[] = []
  const fileDir: number[] = []
  const fileSortRank: number[] = []

  const visit = (folder: Folder, parent: number) => {
    folder.number = ordered.push(folder) - 1
    parents.push(parent)
    // Taken before the subfolders are visited, while the folder's own files are added after them.
    // That makes each subtree one unbroken run of file numbers.
    folder.subtreeStart = names.length
    folder.children = inNaturalOrder(folder.children, ({ path }) => path.slice(folder.path.length, -1))
    for (const child of folder.children) visit(child, folder.number)
    folder.fileStart = names.length
    for (const [name, sortRank] of inNaturalOrder([...folder.files], ([name]) => name)) {
      names.push(name)
      fileDir.push(folder.number)
      fileSortRank.push(sortRank)
    }
    folder.fileEnd = names.length

    // Needs the children's ranges, so it must come after their visits. A subfolder counts only by
    // its path and number of files: a rename inside `src/lib/` changes the digest of `src/lib/`,
    // but not that of `src/`.
    const counts = folder.children.map(({ path, subtreeStart, fileEnd }) => `${path}${fileEnd - subtreeStart}`)
    const digest = hash('sha1', [...counts, ...folder.files.keys()].join('\0'))
    const known = before.levels.get(folder.path)
    levels.set(folder.path, known?.digest === digest ? known : { digest, changedAt: generation })
  }
  visit(folders.get('')!, -1)

  const foldedFiles = [...names.keys()].filter((file) => needsStoredLowerCase(names[file]!))
  const [dirLowerBytes, dirLowerOffsets] = pack(ordered.map(({ path }) => path.toLowerCase()))
  const [nameBytes, nameOffsets] = pack(names)
  const [foldedNameBytes, foldedNameOffsets] = pack(foldedFiles.map((file) => names[file]!.toLowerCase()))
  const perFolder = (read: (folder: Folder) => number) => Int32Array.from(ordered, read)
  const { epoch } = before
  // `dirPaths` is in the order of `compact`, the other folder arrays in that of `number`;
  // `dirCompact` leads from the second to the first.
  const snapshot: PathIndexSnapshot = {
    id: `${epoch}:${generation}`,
    epoch,
    generation,
    fileCount: names.length,
    dirIndex: new Map(ordered.map(({ path, number }) => [path, number])),
    dirPaths: [...folders.keys()],
    dirCompact: perFolder(({ compact }) => compact),
    dirParent: Int32Array.from(parents),
    dirChildStart: offsetsOf(ordered.map(({ children }) => children.length)),
    dirChildren: Int32Array.from(ordered.flatMap(({ children }) => children.map(({ number }) => number))),
    dirSubtreeStart: perFolder(({ subtreeStart }) => subtreeStart),
    dirFileStart: perFolder(({ fileStart }) => fileStart),
    dirFileEnd: perFolder(({ fileEnd }) => fileEnd),
    dirChangedAt: perFolder(({ path }) => levels.get(path)!.changedAt),
    dirLowerBytes,
    dirLowerOffsets,
    fileDir: Int32Array.from(fileDir),
    nameBytes,
    nameOffsets,
    foldedFiles: Int32Array.from(foldedFiles),
    foldedNameBytes,
    foldedNameOffsets,
    fileSortRank: Int32Array.from(fileSortRank),
  }
  return { snapshot, version: { epoch, generation, levels } }
}

function groupByFolder(sortedPaths: readonly string[]): Map<string, Folder> {
  const folders = new Map<string, Folder>()
  const folderAt = (path: string): Folder => {
    let folder = folders.get(path)
    if (folder) return folder
    folder = {
      path,
      compact: folders.size,
      children: [],
      files: new Map(),
      number: 0,
      subtreeStart: 0,
      fileStart: 0,
      fileEnd: 0,
    }
    folders.set(path, folder)
    // For `src/lib/` the parent is `src/`, for `src/` it is the root, whose empty path ends the
    // recursion.
    if (path) folderAt(path.slice(0, path.slice(0, -1).lastIndexOf('/') + 1)).children.push(folder)
    return folder
  }
  // The walk starts at the root, which must exist even when there are no paths.
  folderAt('')
  sortedPaths.forEach((path, sortRank) => {
    const nameStart = path.lastIndexOf('/') + 1
    folderAt(path.slice(0, nameStart)).files.set(path.slice(nameStart), sortRank)
  })
  return folders
}

const inNaturalOrder = <Item>(items: readonly Item[], nameOf: (item: Item) => string): Item[] =>
  items
    .map((item) => ({ item, key: segmentKey(nameOf(item)) }))
    .sort((a, b) => compareSegments(a.key, b.key))
    .map(({ item }) => item)

/**
 * True for `É.ts`, but not for `Aé.ts`, where lowering the ASCII letters alone gives the same
 * result.
 */
const needsStoredLowerCase = (name: string): boolean =>
  /\P{ASCII}/u.test(name) && name.toLowerCase() !== name.replace(/[A-Z]/g, (letter) => letter.toLowerCase())

/**
 * Has one entry more than there are lengths, so that the last item has an end too: 2, 0, 3 gives
 * 0, 2, 2, 5.
 */
function offsetsOf(lengths: readonly number[]): Int32Array {
  const offsets = new Int32Array(lengths.length + 1)
  lengths.forEach((length, at) => (offsets[at + 1] = offsets[at]! + length))
  return offsets
}

/**
 * Offsets count UTF-8 bytes, not characters: `fé` takes three.
 */
const pack = (texts: readonly string[]): [bytes: Uint8Array, offsets: Int32Array] => [
  new TextEncoder().encode(texts.join('')),
  offsetsOf(texts.map((text) => Buffer.byteLength(text))),
]
