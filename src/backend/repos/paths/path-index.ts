import { isRecord } from '#common/json/read.ts'

const numberTables = [
  /** Per folder: the index of its path in `dirPaths`. */
  'dirCompact',
  /** Below 0 for the root. A parent comes before its children. */
  'dirParent',
  /** A folder's children are `dirChildren` from its own start up to the next folder's. */
  'dirChildStart',
  'dirChildren',
  /** A folder's subtree has the ranks from `dirSubtreeStart` up to `dirFileEnd`, its own files those from `dirFileStart`. */
  'dirSubtreeStart',
  'dirFileStart',
  'dirFileEnd',
  /** The generation at which the folder's own level last changed. */
  'dirChangedAt',
  'dirLowerOffsets',
  'fileDir',
  'nameOffsets',
  /** The files whose lower-case name takes more than folding ASCII letters, by rising rank. */
  'foldedFiles',
  'foldedNameOffsets',
  /** A file's position among the full paths, sorted as plain text. */
  'fileSortRank',
] as const

const byteTables = ['dirLowerBytes', 'nameBytes', 'foldedNameBytes'] as const

/**
 * The tracked paths of a worktree as flat tables, which cross from the worker without a string per file. Folder 0 is the
 * root. A file's number is its rank in tree order: a folder's subfolders first, then its own files, in natural order.
 */
export interface PathIndexSnapshot
  extends
    Readonly<Record<(typeof numberTables)[number], Int32Array>>,
    Readonly<Record<(typeof byteTables)[number], Uint8Array>> {
  readonly id: string
  /** Generations can be compared only within one epoch. */
  readonly epoch: string
  readonly generation: number
  readonly fileCount: number
  /** The numbers of the folders by path, which ends in a slash and is empty for the root. */
  readonly dirIndex: ReadonlyMap<string, number>
  readonly dirPaths: readonly string[]
}

export function isPathIndexSnapshot(value: unknown): value is PathIndexSnapshot {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    typeof value.epoch === 'string' &&
    typeof value.generation === 'number' &&
    value.dirIndex instanceof Map &&
    Array.isArray(value.dirPaths) &&
    numberTables.every((name) => value[name] instanceof Int32Array) &&
    byteTables.every((name) => value[name] instanceof Uint8Array) &&
    (value.fileDir as Int32Array).length === value.fileCount
  )
}

// A name may begin with U+FEFF, which the decoder would drop.
const decoder = new TextDecoder('utf-8', { ignoreBOM: true })

export const folderPathOf = (snapshot: PathIndexSnapshot, dir: number): string =>
  snapshot.dirPaths[snapshot.dirCompact[dir]!]!

export const fileNameOf = ({ nameBytes, nameOffsets }: PathIndexSnapshot, file: number): string =>
  decoder.decode(nameBytes.subarray(nameOffsets[file], nameOffsets[file + 1]))

export const filePathOf = (snapshot: PathIndexSnapshot, file: number): string =>
  folderPathOf(snapshot, snapshot.fileDir[file]!) + fileNameOf(snapshot, file)

export const childFoldersOf = ({ dirChildren, dirChildStart }: PathIndexSnapshot, dir: number): Int32Array =>
  dirChildren.subarray(dirChildStart[dir], dirChildStart[dir + 1])

/** The first position from `low` up to `high` at which `isBefore` is false. */
export function lowerBound(low: number, high: number, isBefore: (at: number) => boolean): number {
  while (low < high) {
    const middle = (low + high) >>> 1
    if (isBefore(middle)) low = middle + 1
    else high = middle
  }
  return low
}
