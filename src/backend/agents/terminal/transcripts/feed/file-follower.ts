import { createHash, type Hash } from 'node:crypto'
import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { createLineCursor, forEachLineInRange, type LineCursor } from '#backend/foundation/files/line-cursor.ts'
import { readChunks } from '#backend/foundation/files/read-chunks.ts'

const keptBytes = 512

const identityOf = ({ dev, ino }: Stats) => `${dev}:${ino}`

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}

/** A place in one growing file, and what tells whether the bytes before it are still those that were read. */
export class FileFollower {
  readonly cursor: LineCursor
  /** Of all bytes before the cursor; undefined when the follower began in the middle. */
  readonly #hash: Hash | undefined
  /** The first and the last bytes that were read. */
  #head: Buffer = Buffer.alloc(0)
  #tail: Buffer = Buffer.alloc(0)
  #seen: Stats | undefined

  constructor(position = 0) {
    this.cursor = createLineCursor(position)
    this.#hash = position === 0 ? createHash('sha256') : undefined
  }

  /** Goes on where a checkpoint ends. */
  static async resume(file: FileHandle, status: Stats, position: number): Promise<FileFollower> {
    const follower = new FileFollower(position)
    follower.#head = await readAt(file, 0, Math.min(position, keptBytes))
    follower.#tail = await readAt(file, Math.max(0, position - keptBytes), Math.min(position, keptBytes))
    follower.#seen = status
    return follower
  }

  /** The file need not be opened. */
  isUpToDate(status: Stats): boolean {
    const seen = this.#seen
    const isSameFile = seen !== undefined && identityOf(seen) === identityOf(status)
    return isSameFile && seen.mtimeMs === status.mtimeMs && status.size === this.cursor.position
  }

  /** Cheapest first. The whole file is hashed only when it was written to without growing. */
  async isRewritten(file: FileHandle, status: Stats, shouldStop: () => boolean): Promise<boolean> {
    const { position } = this.cursor
    if (!this.#seen || position === 0) return false
    if (identityOf(this.#seen) !== identityOf(status) || status.size < position) return true
    if (!this.#tail.equals(await readAt(file, position - this.#tail.length, this.#tail.length))) return true
    if (!this.#head.equals(await readAt(file, 0, this.#head.length))) return true
    if (status.size > position || status.mtimeMs === this.#seen.mtimeMs) return false
    return !this.#hash || this.#hash.copy().digest('hex') !== (await hashFile(file, position, shouldStop))
  }

  async readTo(
    file: FileHandle,
    end: number,
    status: Stats,
    onLine: (line: string) => void,
    shouldStop: () => boolean,
  ) {
    this.#seen = status
    const onBytes = (bytes: Buffer, offset: number) => {
      this.#hash?.update(bytes)
      if (offset < keptBytes) this.#head = Buffer.concat([this.#head, bytes.subarray(0, keptBytes - offset)])
      this.#tail = Buffer.concat([this.#tail, bytes.subarray(-keptBytes)]).subarray(-keptBytes)
    }
    return forEachLineInRange(file, this.cursor.position, end, this.cursor, onLine, { onBytes, shouldStop })
  }
}

async function hashFile(file: FileHandle, size: number, shouldStop: () => boolean): Promise<string> {
  const hash = createHash('sha256')
  await readChunks(file, 0, size, { shouldStop }, (bytes) => void hash.update(bytes))
  return hash.digest('hex')
}

const samples = 16
const sampleBytes = 4096

/**
 * Tells the file's content up to `lineEnd` from another without reading it all: by which file it is, by samples from
 * its first to its last bytes, and by when it had which size.
 */
export async function fingerprintOf(file: FileHandle, lineEnd: number): Promise<string> {
  const { ino, size, mtimeMs } = await file.stat()
  const length = Math.min(sampleBytes, lineEnd)
  const count = Math.min(samples, Math.ceil(lineEnd / sampleBytes))
  const hash = createHash('sha256').update(`${ino}:${lineEnd}`)
  for (let sample = 0; sample < count; sample++) {
    hash.update(await readAt(file, Math.floor(((lineEnd - length) * sample) / Math.max(1, count - 1)), length))
  }
  return [hash.digest('hex'), size, mtimeMs].join(':')
}

/** A file that was written to and has not grown was not appended to. */
export function isSameContent(saved: string, found: string): boolean {
  const [[digest, size, time], [foundDigest, foundSize, foundTime]] = [saved.split(':'), found.split(':')]
  return digest === foundDigest && (size !== foundSize || time === foundTime)
}
