// What git has built on disk, read from its published formats without starting git.
import type { Dirent } from 'node:fs'
import { readdir, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'

export interface MultiPackIndexProbe {
  present: boolean
  /** Absent when the index exists and cannot be read. */
  packNames: Set<string> | undefined
}

/**
 * A chunk table entry is a 4-byte id followed by an 8-byte big-endian offset.
 */
const chunkEntryBytes = 12
/**
 * Bounds the buffer, because its length is computed from offsets found in the file.
 */
const maxPackNameChunkBytes = 16 * 1024 * 1024
const maxChainFileBytes = 64 * 1024
const looseRefLimit = 10_000
/**
 * A SHA-1 name has 40 hex digits and a SHA-256 name has 64.
 */
const objectId = '(?:[0-9a-f]{40}|[0-9a-f]{64})'
const packIndexName = new RegExp(`^pack-${objectId}\\.idx$`)
const chainLine = new RegExp(`^${objectId}$`)

async function reading<Result>(path: string, read: (file: FileHandle) => Promise<Result>): Promise<Result> {
  const file = await openOutsideFile(path)
  try {
    // The `await` keeps the file open until `read` has settled; without it `finally` would close
    // the file too early.
    return await read(file)
  } finally {
    // A failed close must not replace the result or the error of `read`.
    await file.close().catch(() => {})
  }
}

/** Undefined where the file ends before that. */
async function readExactly(file: FileHandle, position: number, length: number): Promise<Buffer | undefined> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
  return bytesRead === length ? buffer : undefined
}

async function readHeader(file: FileHandle, signature: string, length: number): Promise<Buffer | undefined> {
  const header = await readExactly(file, 0, length)
  return header?.toString('latin1', 0, 4) === signature ? header : undefined
}

/** With the entry that marks the end. */
async function readChunkTable(file: FileHandle, header: Buffer) {
  // Byte 6 holds the number of chunks in both formats. One more entry ends the table, so 3 chunks
  // give 4 entries, or 48 bytes right after the header.
  const length = header.readUInt8(6) + 1
  const table = await readExactly(file, header.length, length * chunkEntryBytes)
  if (!table) return undefined
  return Array.from({ length }, (_, index) => {
    const at = index * chunkEntryBytes
    // An offset above 2^53 loses precision as a number, so whoever seeks by it has to check it
    // first, as the pack-name reader does.
    return { id: table.toString('latin1', at, at + 4), offset: Number(table.readBigUInt64BE(at + 4)) }
  })
}

export const hasBloomFilterChunk = (commitGraphFile: string): Promise<boolean> =>
  reading(commitGraphFile, async (file) => {
    const header = await readHeader(file, 'CGPH', 8)
    const chunks = header && (await readChunkTable(file, header))
    // A file with another signature or a table cut short counts as having no filter. A failure to
    // open or read it still rejects.
    return chunks?.some(({ id }) => id === 'BIDX') ?? false
  })

export const readMultiPackIndexPackNames = (path: string): Promise<Set<string>> =>
  reading(path, async (file) => {
    const header = await readHeader(file, 'MIDX', 12)
    if (!header) throw new Error('Invalid multi-pack-index header')
    const chunks = await readChunkTable(file, header)
    if (!chunks) throw new Error('Invalid multi-pack-index chunk table')
    const offsets = chunks.map(({ offset }) => offset)
    if (!offsets.every(Number.isSafeInteger)) throw new Error('Invalid multi-pack-index chunk offset')
    const start = chunks.find(({ id }) => id === 'PNAM')?.offset
    if (start === undefined) throw new Error('Multi-pack-index is missing its pack-name chunk')
    // The table gives no lengths, so the chunk ends at the nearest greater offset, whatever the
    // order of entries. With `PNAM` at 100 and others at 220 and 900, it is 120 bytes long. With
    // no greater offset the minimum is Infinity, which the size limit then rejects.
    const length = Math.min(...offsets.filter((offset) => offset > start)) - start
    if (length > maxPackNameChunkBytes) throw new Error('Invalid multi-pack-index pack-name chunk')
    const chunk = await readExactly(file, start, length)
    if (!chunk) throw new Error('Short multi-pack-index pack-name chunk')

    // Names end in a zero byte and the chunk may be padded with more of them; the filter drops the
    // empty pieces this leaves.
    const indexNames = chunk
      .toString('latin1')
      .split('\0')
      .filter((name) => packIndexName.test(name))
    const packNames = new Set(indexNames.map((name) => name.replace(/\.idx$/, '.pack')))
    // Bytes 8 to 11 of the header hold the pack count. Comparing it with the list finds names that
    // the filter dropped, and comparing the set finds duplicates.
    if (indexNames.length !== header.readUInt32BE(8) || packNames.size !== indexNames.length)
      throw new Error('Multi-pack-index pack-name count does not match its header')
    return packNames
  })

/** Never fails. */
export async function probeMultiPackIndex(packFolder: string): Promise<MultiPackIndexProbe> {
  const unreadable = { present: true, packNames: undefined }
  try {
    return { present: true, packNames: await readMultiPackIndexPackNames(join(packFolder, 'multi-pack-index')) }
  } catch (err) {
    // Only a missing single index leads on to the chain; one that is damaged or may not be read
    // ends the probe here.
    if (codeOf(err) !== 'ENOENT') return unreadable
  }

  const layersFolder = join(packFolder, 'multi-pack-index.d')
  let chain: string
  try {
    // An oversized chain file is read as empty, which the check on `hashes` turns into unreadable.
    chain = await reading(join(layersFolder, 'multi-pack-index-chain'), async (file) =>
      (await file.stat()).size > maxChainFileBytes ? '' : file.readFile('utf8'),
    )
  } catch (err) {
    // With neither form on disk the empty set is a definite answer: no pack is covered.
    return codeOf(err) === 'ENOENT' ? { present: false, packNames: new Set() } : unreadable
  }
  const hashes = chain.split('\n').flatMap((line) => line.trim() || [])
  if (hashes.length === 0 || !hashes.every((hash) => chainLine.test(hash))) return unreadable
  // The layers add up to one index, so a single layer that fails, even by being missing, makes the
  // whole unreadable rather than giving a partial set.
  const reads = hashes.map((hash) => readMultiPackIndexPackNames(join(layersFolder, `multi-pack-index-${hash}.midx`)))
  return Promise.all(reads).then(
    (layers) => ({ present: true, packNames: new Set(layers.flatMap((names) => [...names])) }),
    () => unreadable,
  )
}

/** Stops counting at a limit, and says so. */
export async function probeLooseRefs(
  refsFolder: string,
  readFolder: (path: string) => Promise<Dirent[]> = (path) => readdir(path, { withFileTypes: true }),
): Promise<{ count: number; exact: boolean }> {
  const folders = [refsFolder]
  let count = 0
  // The folders still to visit are kept on a stack, so deep nesting doesn't deepen the call stack.
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    const isBelowStart = folder !== refsFolder
    const entries = await readFolder(folder).catch((err: unknown) => {
      // Git may remove a folder, or put a file in its place, during the walk; such a folder counts
      // as empty. The start folder may be missing too, but if it is a file the error passes on.
      if (codeOf(err) === 'ENOENT' || (isBelowStart && codeOf(err) === 'ENOTDIR')) return []
      throw err
    })
    // Lock files are skipped as they aren't refs. Reaching the limit returns at once, so exactly
    // 10,000 refs are also reported as inexact.
    for (const entry of entries) {
      if (entry.isDirectory()) folders.push(join(folder, entry.name))
      else if (!entry.name.endsWith('.lock') && ++count >= looseRefLimit) return { count, exact: false }
    }
  }
  return { count, exact: true }
}
