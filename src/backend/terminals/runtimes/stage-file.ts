import { createHash } from 'node:crypto'
import { constants } from 'node:fs'
import { chmod, copyFile, mkdir, open, type FileHandle } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { createBrotliDecompress } from 'node:zlib'
import { unpackFile } from '#backend/foundation/files/packed-file.ts'
import { requireEntryPath } from './entry-path.ts'
import { RuntimeSourceMismatchError } from './errors.ts'
import { openRegularFile, requireRealFolders } from './files.ts'
import type { RuntimeEntry } from './manifest.ts'

const chunkBytes = 1024 * 1024
/** The largest file that a runtime may hold; an executable has some 150 MB. */
const inflateLimitBytes = 1024 * 1024 * 1024

/** A file that the application brings compressed. */
export interface PackedSource {
  /**
   * How the file is compressed. `br` is Brotli. `node` was made by `packFile`, and resembles the Node.js that runs us.
   */
  encoding: string
  source: string
}

/**
 * Copies a file in one step, or answers false where that isn't possible. The copy must not change with the source: see
 * `cloneFile`.
 */
export type ClonePolicy = (source: string, destination: string) => Promise<boolean>

export interface StageFileOptions {
  sourceRoot: string
  stagingFolder: string
  entry: RuntimeEntry
  /** The compressed files, by entry path. */
  packed?: ReadonlyMap<string, PackedSource>
  clone?: ClonePolicy
  maxInflatedBytes?: number
}

/** Puts one file of a runtime in its place and fails unless its content is the one that the manifest names. */
export async function stageFile(options: StageFileOptions): Promise<void> {
  const { sourceRoot, stagingFolder, entry, packed, clone = cloneFile, maxInflatedBytes = inflateLimitBytes } = options
  const { path } = entry
  const destination = join(stagingFolder, path)
  const packedSource = packed?.get(path)
  const sourcePath = packedSource ? packedPath(path, packedSource) : path
  await requireRealFolders(sourceRoot, sourcePath)
  await mkdir(dirname(destination), { recursive: true, mode: 0o700 })

  const source = join(sourceRoot, sourcePath)
  const file = await openRegularFile(source, () => `runtime source is not a regular file: ${sourcePath}`)
  try {
    if (!packedSource && (await clone(source, destination))) return await adoptClone(destination, entry)
    const chunks = file.createReadStream({ autoClose: false, highWaterMark: chunkBytes })
    const write = (content: AsyncIterable<Buffer>) => writeEntry(destination, entry, content)
    if (!packedSource) return await pipeline(chunks, write)
    const limit = (content: AsyncIterable<Buffer>) => limitBytes(content, maxInflatedBytes, path)
    if (packedSource.encoding === 'node') return await pipeline(unpackFile(file, process.execPath), limit, write)
    await pipeline(chunks, createBrotliDecompress({ chunkSize: chunkBytes }), limit, write)
  } finally {
    await file.close()
  }
}

function packedPath(path: string, { encoding, source }: PackedSource): string {
  if (encoding !== 'br' && encoding !== 'node') throw new Error(`unsupported packed runtime encoding for ${path}`)
  return requireEntryPath(source, 0)
}

/**
 * Makes a copy that shares its blocks with the source, on file systems that copy on write. It is never a hard link,
 * because an update of the application would then change the published file, too.
 */
const cloneFile: ClonePolicy = async (source, destination) => {
  const { COPYFILE_EXCL, COPYFILE_FICLONE_FORCE } = constants
  try {
    await copyFile(source, destination, COPYFILE_EXCL | COPYFILE_FICLONE_FORCE)
    return true
  } catch (err) {
    // Any other refusal comes again from the copy, if it matters.
    if ((err as NodeJS.ErrnoException).code === 'EEXIST') throw err
    return false
  }
}

async function adoptClone(destination: string, entry: RuntimeEntry): Promise<void> {
  const { sha256 } = await hashFile(destination, entry.path)
  requireDigest(sha256, entry)
  // It came with the source's own mode, which may not let us open it.
  await chmod(destination, 0o600)
  const file = await open(destination, 'r+')
  try {
    await finish(file, entry)
  } finally {
    await file.close()
  }
}

async function finish(file: FileHandle, entry: RuntimeEntry): Promise<void> {
  await file.chmod(parseInt(entry.mode, 8))
  await file.sync()
}

async function* limitBytes(chunks: AsyncIterable<Buffer>, limit: number, path: string): AsyncGenerator<Buffer> {
  let bytes = 0
  for await (const chunk of chunks) {
    bytes += chunk.length
    if (bytes > limit) throw new Error(`packed runtime source for ${path} inflates past ${limit} bytes`)
    yield chunk
  }
}

async function writeEntry(destination: string, entry: RuntimeEntry, chunks: AsyncIterable<Buffer>): Promise<void> {
  const hash = createHash('sha256')
  const file = await open(destination, 'wx', parseInt(entry.mode, 8))
  try {
    for await (const chunk of chunks) {
      hash.update(chunk)
      await writeWhole(file, chunk, entry.path)
    }
    requireDigest(hash.digest('hex'), entry)
    await finish(file, entry)
  } finally {
    await file.close()
  }
}

async function writeWhole(file: FileHandle, chunk: Buffer, path: string): Promise<void> {
  for (let start = 0; start < chunk.length;) {
    const { bytesWritten } = await file.write(chunk, start)
    if (bytesWritten === 0) throw new Error(`short write while staging ${path}`)
    start += bytesWritten
  }
}

function requireDigest(sha256: string, entry: RuntimeEntry): void {
  if (sha256 !== entry.sha256) throw new RuntimeSourceMismatchError(`runtime source hash mismatch for ${entry.path}`)
}

export async function hashFile(path: string, label: string): Promise<{ sha256: string; mode: number }> {
  const file = await openRegularFile(path, () => `${label} is not a regular file`)
  try {
    const { mode } = await file.stat()
    const hash = createHash('sha256')
    for await (const chunk of file.createReadStream({ autoClose: false, highWaterMark: chunkBytes })) {
      hash.update(chunk as Buffer)
    }
    return { sha256: hash.digest('hex'), mode: mode & 0o777 }
  } finally {
    await file.close()
  }
}
