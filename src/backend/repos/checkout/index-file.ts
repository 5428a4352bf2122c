import { hash } from 'node:crypto'
import type { BigIntStats } from 'node:fs'
import { once } from '#common/collections/once.ts'

/** An entry of git's index, with one character for each byte of the path. */
export interface IndexEntry {
  path: string
  /** Where it begins in the file. */
  at: number
  mode: number
  /** 0 unless the path is in conflict. */
  stage: number
  /** The entry has no file: a sparse checkout leaves it out, or somebody said so. */
  isSkipped: boolean
}

/** Most work is about few of many thousand entries, so that they are read one by one. */
export interface IndexFile {
  bytes: Buffer
  hashLength: number
  /** Where each entry begins, and where the last one ends. */
  starts: Uint32Array
  /** In order. */
  readonly entries: IndexEntry[]
  readEntry: (number: number) => IndexEntry
  /** Some paths have several entries. */
  hasConflicts: boolean
  /** Some paths were announced by `git add --intent-to-add`, and have no content yet. */
  hasAnnounced: boolean
  /** An entry has only what its path hasn't in common with the one before. */
  hasSharedPaths: boolean
}

const headerLength = 12
/** What `lstat` said of the file: ten numbers of four bytes. */
export const statsLength = 40
export const modeAt = 24
const damagedText = 'The index of git is damaged'
export const lengthMask = 0xfff
const stageMask = 0x3000
export const extended = 0x4000
export const assumeUnchanged = 0x8000
export const skipWorktree = 0x4000
const intentToAdd = 0x2000
export const submoduleMode = 0o160000
export const folderMode = 0o40000
const second = 1_000_000_000n

/** A missing index is an empty one. */
export function parseIndex(bytes: Buffer, hashLength: number): IndexFile {
  const isEmpty = bytes.length === 0
  const [version, count] = isEmpty ? [2, 0] : [bytes.readUInt32BE(4), bytes.readUInt32BE(8)]
  const isWhole = isEmpty || (bytes.toString('latin1', 0, 4) === 'DIRC' && count * statsLength < bytes.length)
  if (!isWhole) throw new Error(damagedText)
  const starts = new Uint32Array(count + 1)
  /** Only of an index with shared ones: they are read in turn. */
  const paths: string[] = []
  let hasConflicts = false
  let hasAnnounced = false
  let at = headerLength
  for (let number = 0; number < count; number++) {
    starts[number] = at
    const flagsAt = at + statsLength + hashLength
    // Much sooner than `readUInt16BE` in a loop that runs once.
    const flags = (bytes[flagsAt]! << 8) | bytes[flagsAt + 1]!
    hasConflicts ||= (flags & stageMask) !== 0
    hasAnnounced ||= (flags & extended) !== 0 && (bytes[flagsAt + 2]! & (intentToAdd >> 8)) !== 0
    let from = flagsAt + (flags & extended ? 4 : 2)
    if (version >= 4) {
      let dropped = bytes[from]! & 127
      while (bytes[from++]! & 128) dropped = ((dropped + 1) << 7) | (bytes[from]! & 127)
      const last = paths.at(-1) ?? ''
      const end = bytes.indexOf(0, from)
      paths.push(last.slice(0, last.length - dropped) + bytes.toString('latin1', from, end))
      at = end + 1
    } else {
      const length = flags & lengthMask
      const end = length < lengthMask ? from + length : bytes.indexOf(0, from)
      at += (end - at + 8) & ~7
    }
  }
  starts[count] = at
  if (at > bytes.length && !isEmpty) throw new Error(damagedText)

  const readEntry = (number: number): IndexEntry => {
    const start = starts[number]!
    const flagsAt = start + statsLength + hashLength
    const flags = bytes.readUInt16BE(flagsAt)
    const hasMore = (flags & extended) !== 0
    const from = flagsAt + (hasMore ? 4 : 2)
    return {
      path: paths[number] ?? bytes.toString('latin1', from, bytes.indexOf(0, from)),
      at: start,
      mode: bytes.readUInt32BE(start + modeAt),
      stage: (flags >> 12) & 3,
      isSkipped: hasMore && (bytes.readUInt16BE(flagsAt + 2) & skipWorktree) !== 0,
    }
  }
  const listEntries = once(() => Array.from({ length: count }, (_, number) => readEntry(number)))
  return {
    bytes,
    hashLength,
    starts,
    hasConflicts,
    hasAnnounced,
    hasSharedPaths: version >= 4,
    readEntry,
    get entries() {
      return listEntries()
    },
  }
}

export interface IndexDifference {
  path: string
  before: IndexEntry | undefined
  next: IndexEntry | undefined
}

/** Entries that are compared at once: nearly all are the same. */
const blockSize = 64

/** How many entries from here on are the same to the byte, of those that are compared at once. */
function countSame(before: IndexFile, old: number, next: IndexFile, now: number): number {
  for (const size of [blockSize, 1]) {
    const [start, end] = [before.starts[old], before.starts[old + size]]
    const [from, to] = [next.starts[now], next.starts[now + size]]
    if (end === undefined || to === undefined || end - start! !== to - from!) continue
    if (before.bytes.compare(next.bytes, from, to, start, end) === 0) return size
  }
  return 0
}

/** The paths whose content or mode differ. What is in conflict on either side always does. */
export function compareIndexes(before: IndexFile, next: IndexFile): IndexDifference[] {
  const found: IndexDifference[] = []
  const [oldCount, nowCount] = [before, next].map(({ starts }) => starts.length - 1) as [number, number]
  const canSkip = ![before, next].some(({ hasConflicts, hasSharedPaths }) => hasConflicts || hasSharedPaths)
  const contentOf = ({ bytes, hashLength }: IndexFile, { at }: IndexEntry) =>
    bytes.subarray(at + statsLength, at + statsLength + hashLength)
  const group = (index: IndexFile, at: number, path: string) => {
    let end = at + 1
    while (index.hasConflicts && end < index.starts.length - 1 && index.readEntry(end).path === path) end++
    return end
  }
  for (let old = 0, now = 0; old < oldCount || now < nowCount;) {
    const same = canSkip ? countSame(before, old, next, now) : 0
    if (same > 0) {
      old += same
      now += same
      continue
    }
    const one = old < oldCount ? before.readEntry(old) : undefined
    const other = now < nowCount ? next.readEntry(now) : undefined
    const isSame = one?.path === other?.path
    const isGone = !isSame && one !== undefined && (other === undefined || one.path < other.path)
    const isNew = !isSame && !isGone
    if (
      !isSame ||
      one!.stage + other!.stage > 0 ||
      one!.mode !== other!.mode ||
      one!.isSkipped !== other!.isSkipped ||
      !contentOf(before, one!).equals(contentOf(next, other!))
    )
      found.push({
        path: (isNew ? other : one)!.path,
        before: isNew ? undefined : one,
        next: isGone ? undefined : other,
      })
    if (!isNew) old = group(before, old, one!.path)
    if (!isGone) now = group(next, now, other!.path)
  }
  return found
}

/**
 * A commit that had read the index before it changed may write it back as it was, and then fail. Answers what brings the
 * change in again, for `update-index --index-info`; nothing unless all of it is gone.
 */
export function findTakenBack(before: IndexFile, changed: IndexFile, now: IndexFile): string[] {
  const differences = compareIndexes(before, changed)
  const present = new Map(now.entries.map((entry) => [entry.path, entry]))
  const contentOf = ({ bytes, hashLength }: IndexFile, { at, mode }: IndexEntry) =>
    `${mode.toString(8)} ${bytes.toString('hex', at + statsLength, at + statsLength + hashLength)}`
  const isBack = differences.every(({ path, before: old }) => {
    const found = present.get(path)
    return old && found ? contentOf(before, old) === contentOf(now, found) : !old && !found
  })
  if (!isBack) return []
  return differences.map(({ path, next }) =>
    next ? `${contentOf(changed, next)}\t${path}` : `0 ${'0'.repeat(changed.hashLength * 2)}\t${path}`,
  )
}

/** For a copy that `storeStats` completes: with the marks, git would overlook what somebody edited. */
export function dropMarks({ bytes, hashLength, starts }: IndexFile): void {
  for (const at of starts.subarray(0, -1)) {
    const flagsAt = at + statsLength + hashLength
    bytes[flagsAt]! &= ~(assumeUnchanged >> 8)
    // A folder that a sparse checkout leaves out may have a single entry.
    if ((bytes[flagsAt]! & (extended >> 8)) !== 0 && bytes.readUInt32BE(at + modeAt) !== folderMode)
      bytes[flagsAt + 2]! &= ~(skipWorktree >> 8)
  }
}

/** The files that are as new as the index, by the second: git doesn't trust their times then, and reads them. */
export function findRacy({ bytes, starts, readEntry }: IndexFile, indexTime: bigint): string[] {
  const found: string[] = []
  const time = Number(indexTime / second)
  for (let number = 0; number < starts.length - 1; number++) {
    if (bytes.readUInt32BE(starts[number]! + 8) < time) continue
    const { path, mode, stage, isSkipped } = readEntry(number)
    if (stage === 0 && !isSkipped && mode !== submoduleMode) found.push(path)
  }
  return found
}

/** Whether a file is the one that git has seen. If not, it may be edited. */
export function isAsSeen({ bytes }: IndexFile, { at }: IndexEntry, stats: BigIntStats): boolean {
  const times = [stats.ctimeNs, stats.mtimeNs].flatMap((time) => [time / second, time % second])
  // On Windows git has the time at which the file was made.
  const first = process.platform === 'win32' ? 2 : 0
  const holds = (value: bigint, field: number) =>
    bytes.readUInt32BE(at + field * 4) === Number(BigInt.asUintN(32, value))
  return times.every((value, field) => field < first || holds(value, field)) && holds(stats.size, 9)
}

/** The first entry whose path doesn't come before this one. */
export function findPlace({ starts, readEntry }: IndexFile, path: string): number {
  let [from, to] = [0, starts.length - 1]
  while (from < to) {
    const middle = (from + to) >> 1
    if (readEntry(middle).path < path) from = middle + 1
    else to = middle
  }
  return from
}

export interface PlacedFile {
  stats: BigIntStats
  /** The index's size, and its time in nanoseconds, when git wrote it. */
  written: { size: bigint; time: bigint }
}

/**
 * Tells the index of files that have got their places, or git would read each of them again. Only where git itself has said
 * that the entry is the file: one that has further changes must go on showing them. Git reads a file of which nothing is
 * known.
 */
export function storeStats(index: IndexFile, files: ReadonlyMap<string, PlacedFile | undefined>): void {
  if (files.size === 0) return
  const { bytes, hashLength, starts, readEntry } = index
  const isAt = (number: number, path: string) => number < starts.length - 1 && readEntry(number).path === path
  let next = 0
  for (const [path, file] of files) {
    // Nearly all are given in the order of the index.
    const number = isAt(next, path) ? next : findPlace(index, path)
    if (!isAt(number, path)) continue
    next = number + 1
    const { at, stage } = readEntry(number)
    if (stage > 0) continue
    if (!file) {
      bytes.fill(0, at, at + modeAt).fill(0, at + modeAt + 4, at + statsLength)
      continue
    }
    const { stats: found, written } = file
    const [seconds, size] = [bytes.readUInt32BE(at + 8), bytes.readUInt32BE(at + 36)]
    const nanoseconds = bytes.readUInt32BE(at + 12)
    const isSame =
      size === Number(BigInt.asUintN(32, written.size)) &&
      seconds === Number(BigInt.asUintN(32, written.time / second)) &&
      // Some gits count in seconds.
      (nanoseconds === 0 || nanoseconds === Number(written.time % second))
    if (!isSame) continue
    const numbers = [
      found.ctimeNs / second,
      found.ctimeNs % second,
      found.mtimeNs / second,
      found.mtimeNs % second,
      // Git for Windows leaves these four out.
      ...(process.platform === 'win32' ? [0n, 0n] : [found.dev, found.ino]),
      undefined,
      ...(process.platform === 'win32' ? [0n, 0n] : [found.uid, found.gid]),
      found.size,
    ]
    numbers.forEach((value, index) => {
      if (value !== undefined) bytes.writeUInt32BE(Number(BigInt.asUintN(32, value)), at + index * 4)
    })
  }
  sign(bytes, hashLength)
}

/** The file ends with its own hash, unless it was told to do without. */
function sign(bytes: Buffer, hashLength: number): void {
  const end = bytes.length - hashLength
  if (bytes.subarray(end).every((byte) => byte === 0)) return
  hash(hashLength === 32 ? 'sha256' : 'sha1', bytes.subarray(0, end), 'buffer').copy(bytes, end)
}
