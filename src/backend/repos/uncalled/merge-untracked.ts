import { filePathOf, lowerBound, type PathIndexSnapshot } from '../paths/path-index.ts'

/** The snapshot in the order of full paths sorted as plain text. */
interface SortRankTables {
  fileAtRank: Int32Array
  /** Per folder, the first sorted position of its subtree; `noFile` when it is empty. */
  dirMinRank: Int32Array
  /** Per file, its index in `foldedFiles`, or -1. */
  foldedIndex: Int32Array
  dirAscii: boolean[]
  hasBackslash: boolean
}

interface UntrackedMerge {
  snapshot: PathIndexSnapshot
  order: SortRankTables
  untrackedSource: readonly string[]
  /** Without those that are tracked after all. */
  untracked: string[]
  untrackedLowered: string[]
  untrackedSet: Set<string>
  /** Per untracked path, the sorted position before which it goes. */
  insertAt: number[]
  /** Per tracked folder, its first position in the merged order. */
  anchor: number[]
  /** The same for folders without any tracked file. */
  untrackedFolders: Map<string, number>
  /** Two spellings may name one file. */
  needsKeys: boolean
}

const noFile = 2 ** 31 - 1
const backslash = 0x5c
const tables = new WeakMap<PathIndexSnapshot, SortRankTables>()

export function sortRankTables(snapshot: PathIndexSnapshot): SortRankTables {
  const known = tables.get(snapshot)
  if (known) return known
  const { fileCount, fileSortRank, fileDir, dirParent, dirLowerBytes, dirLowerOffsets } = snapshot
  const fileAtRank = new Int32Array(fileCount)
  const dirMinRank = new Int32Array(dirParent.length).fill(noFile)
  const lower = (dir: number, rank: number) => (dirMinRank[dir] = Math.min(dirMinRank[dir]!, rank))
  fileSortRank.forEach((rank, file) => {
    fileAtRank[rank] = file
    lower(fileDir[file]!, rank)
  })
  for (let dir = dirParent.length - 1; dir > 0; dir--) lower(dirParent[dir]!, dirMinRank[dir]!)
  const foldedIndex = new Int32Array(fileCount).fill(-1)
  snapshot.foldedFiles.forEach((file, index) => (foldedIndex[file] = index))
  const dirAscii = Array.from(dirParent, (_, dir) =>
    dirLowerBytes.subarray(dirLowerOffsets[dir], dirLowerOffsets[dir + 1]).every((byte) => byte < 0x80),
  )
  const hasBackslash = dirLowerBytes.includes(backslash) || snapshot.nameBytes.includes(backslash)
  const built = { fileAtRank, dirMinRank, foldedIndex, dirAscii, hasBackslash }
  tables.set(snapshot, built)
  return built
}

/** `untrackedSource` must be sorted as plain text. */
export function mergeUntracked(
  root: string,
  snapshot: PathIndexSnapshot,
  untrackedSource: readonly string[],
): UntrackedMerge {
  const order = sortRankTables(snapshot)
  const pathAt = (rank: number) => filePathOf(snapshot, order.fileAtRank[rank]!)
  const untracked: string[] = []
  const insertAt: number[] = []
  let bound = 0
  for (const path of untrackedSource) {
    bound = lowerBound(bound, snapshot.fileCount, (rank) => pathAt(rank) < path)
    if (bound < snapshot.fileCount && pathAt(bound) === path) continue
    untracked.push(path)
    insertAt.push(bound)
  }

  const anchor = Array.from(order.dirMinRank, (rank) =>
    rank === noFile ? Infinity : rank + lowerBound(0, insertAt.length, (at) => insertAt[at]! <= rank),
  )
  const untrackedFolders = new Map<string, number>()
  untracked.forEach((path, index) => {
    const position = insertAt[index]! + index
    anchor[0] = Math.min(anchor[0]!, position)
    for (let slash = path.indexOf('/'); slash >= 0; slash = path.indexOf('/', slash + 1)) {
      const folder = path.slice(0, slash + 1)
      const dir = snapshot.dirIndex.get(folder)
      if (dir !== undefined) anchor[dir] = Math.min(anchor[dir]!, position)
      else if (!untrackedFolders.has(folder)) untrackedFolders.set(folder, position)
    }
  })

  return {
    snapshot,
    order,
    untrackedSource,
    untracked,
    untrackedLowered: untracked.map((path) => path.toLowerCase()),
    untrackedSet: new Set(untracked),
    insertAt,
    anchor,
    untrackedFolders,
    needsKeys: /^[a-z]:/i.test(root) || order.hasBackslash || untracked.some((path) => path.includes('\\')),
  }
}

/** Tracked and untracked paths together, sorted as plain text. */
export function listMergedPaths({ snapshot, order, untracked, insertAt }: UntrackedMerge): string[] {
  const paths: string[] = []
  let next = 0
  for (let rank = 0; rank <= snapshot.fileCount; rank++) {
    while (insertAt[next] === rank) paths.push(untracked[next++]!)
    if (rank < snapshot.fileCount) paths.push(filePathOf(snapshot, order.fileAtRank[rank]!))
  }
  return paths
}
