import { hash } from 'node:crypto'
import type { BigIntStats } from 'node:fs'

/** An entry of git's index, with one character for each byte of the path. */
export interface IndexEntry {
  path: string
  /** Where it begins in the file. */
  at: number
  mode: number
  /** 0 unless the path is in conflict. */
  stage: number
  /** It has no file: a sparse checkout leaves it out, or somebody said so. */
  isSkipped: boolean
}

export interface IndexFile {
  bytes: Buffer
  hashLength: number
  entries: IndexEntry[]
}

export const headerLength = 12
/** What `lstat` said of the file: ten numbers of four bytes. */
export const statsLength = 40
const modeAt = 24
const extended = 0x4000
export const assumeUnchanged = 0x8000
const skipWorktree = 0x4000
export const submoduleMode = 0o160000
const folderMode = 0o40000
const second = 1_000_000_000n

/** A missing index is an empty one. */
export function parseIndex(bytes: Buffer, hashLength: number): IndexFile {
  const entries: IndexEntry[] = []
  if (bytes.length === 0) return { bytes, hashLength, entries }
  if (bytes.toString('latin1', 0, 4) !== 'DIRC') throw new Error('The index of git is damaged')
  const version = bytes.readUInt32BE(4)
  const count = bytes.readUInt32BE(8)
  let path = ''
  for (let at = headerLength; entries.length < count;) {
    const flagsAt = at + statsLength + hashLength
    const flags = bytes.readUInt16BE(flagsAt)
    const hasMore = (flags & extended) !== 0
    let from = flagsAt + (hasMore ? 4 : 2)
    if (version >= 4) {
      // A path begins with what it has in common with the one before.
      let dropped = bytes[from]! & 127
      while (bytes[from++]! & 128) dropped = ((dropped + 1) << 7) | (bytes[from]! & 127)
      path = path.slice(0, path.length - dropped)
    } else path = ''
    const end = bytes.indexOf(0, from)
    path += bytes.toString('latin1', from, end)
    entries.push({
      path,
      at,
      mode: bytes.readUInt32BE(at + modeAt),
      stage: (flags >> 12) & 3,
      isSkipped: hasMore && (bytes.readUInt16BE(flagsAt + 2) & skipWorktree) !== 0,
    })
    at = version >= 4 ? end + 1 : at + ((from - at + (end - from) + 8) & ~7)
  }
  return { bytes, hashLength, entries }
}

export interface IndexDifference {
  path: string
  before: IndexEntry | undefined
  next: IndexEntry | undefined
}

/** The paths whose content or mode differ. What is in conflict on either side always does. */
export function compareIndexes(before: IndexFile, next: IndexFile): IndexDifference[] {
  const found: IndexDifference[] = []
  const contentOf = ({ bytes, hashLength }: IndexFile, { at }: IndexEntry) =>
    bytes.subarray(at + statsLength, at + statsLength + hashLength)
  const group = ({ entries }: IndexFile, at: number) => {
    let end = at + 1
    while (entries[end]?.path === entries[at]?.path && end < entries.length) end++
    return end
  }
  for (let old = 0, now = 0; old < before.entries.length || now < next.entries.length;) {
    const [one, other] = [before.entries[old], next.entries[now]]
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
    if (!isNew) old = group(before, old)
    if (!isGone) now = group(next, now)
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
export function dropMarks({ bytes, hashLength, entries }: IndexFile): void {
  for (const { at, mode, isSkipped } of entries) {
    const flagsAt = at + statsLength + hashLength
    bytes.writeUInt16BE(bytes.readUInt16BE(flagsAt) & ~assumeUnchanged, flagsAt)
    // A folder that a sparse checkout leaves out may have a single entry.
    if (isSkipped && mode !== folderMode)
      bytes.writeUInt16BE(bytes.readUInt16BE(flagsAt + 2) & ~skipWorktree, flagsAt + 2)
  }
}

/** Whether a file is as new as the index, by the second: git doesn't trust its times then, and reads it. */
export const isRacy = ({ bytes }: IndexFile, { at, mode, stage, isSkipped }: IndexEntry, indexTime: bigint): boolean =>
  stage === 0 && !isSkipped && mode !== submoduleMode && bytes.readUInt32BE(at + 8) >= Number(indexTime / second)

/** Whether a file is the one that git has seen. If not, it may be edited. */
export function isAsSeen({ bytes }: IndexFile, { at }: IndexEntry, stats: BigIntStats): boolean {
  const times = [stats.ctimeNs, stats.mtimeNs].flatMap((time) => [time / second, time % second])
  // On Windows git has the time at which the file was made.
  const first = process.platform === 'win32' ? 2 : 0
  const holds = (value: bigint, field: number) =>
    bytes.readUInt32BE(at + field * 4) === Number(BigInt.asUintN(32, value))
  return times.every((value, field) => field < first || holds(value, field)) && holds(stats.size, 9)
}

export interface PlacedFile {
  stats: BigIntStats
  /** Its size and time in nanoseconds when git wrote it. */
  written: { size: bigint; time: bigint }
}

/**
 * Tells the index of files that have got their places, or git would read each of them again. Only where git itself has said
 * that the entry is the file: one that has further changes must go on showing them. Git reads a file of which nothing is
 * known.
 */
export function storeStats(
  { bytes, hashLength, entries }: IndexFile,
  files: ReadonlyMap<string, PlacedFile | undefined>,
): void {
  if (files.size === 0) return
  for (const { path, at, stage } of entries) {
    if (stage > 0 || !files.has(path)) continue
    const file = files.get(path)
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
