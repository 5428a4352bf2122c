import { createHash, randomUUID, type Hash } from 'node:crypto'
import type { Stats } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { readChunks } from '#backend/foundation/files/read-chunks.ts'

const keptBytes = 512
const headBytes = 4096

/**
 * The thread that has read a file. Proofs from an earlier thread are checked by the beginning of the file: a
 * conversation may have ended that thread.
 */
const threadId = randomUUID()

const identityOf = ({ dev, ino }: Stats) => `${dev}:${ino}`

async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}

/** Remembers what was read of a growing file, to tell whether the file still begins with it. */
export class FileContent {
  /** Identifies the known content: it changes as soon as the file was rewritten. */
  #revision: string = randomUUID()
  /** The place before which the content is known. */
  #end = 0
  /** The hash of all bytes before the end; undefined when the first read began in the middle. */
  #hash: Hash | undefined = createHash('sha256')
  /** The first of the known bytes; `#tail` has the last ones. */
  #head: Buffer = Buffer.alloc(0)
  #tail: Buffer = Buffer.alloc(0)
  #seen: Stats | undefined

  proofAt(place: number): string {
    const head = this.#head.subarray(0, place)
    return [threadId, this.#revision, createHash('sha256').update(head).digest('hex')].join('/')
  }

  /** Whether the file still holds what was proven; undefined for a proof from before this thread. */
  isProvenBy(proof: string): boolean | undefined {
    const [of, revision] = proof.split('/')
    return of === threadId ? revision === this.#revision : undefined
  }

  async check(file: FileHandle, status: Stats): Promise<void> {
    if (!(await this.#isRewritten(file, status))) {
      // With the new status, the file need not be compared again.
      if (this.#seen) this.#seen = status
      return
    }
    this.#revision = randomUUID()
    this.#end = 0
    this.#hash = createHash('sha256')
    this.#head = this.#tail = Buffer.alloc(0)
    this.#seen = undefined
  }

  /** Begins to follow the file at a place. What lies before it was read in another life of the back end. */
  async startAt(file: FileHandle, status: Stats, place: number): Promise<void> {
    if (this.#end >= place) return
    this.#head = await readAt(file, 0, Math.min(place, keptBytes))
    this.#tail = await readAt(file, Math.max(0, place - keptBytes), Math.min(place, keptBytes))
    this.#hash = undefined
    this.#end = place
    this.#seen = status
  }

  note(status: Stats, bytes: Buffer, offset: number): void {
    this.#seen = status
    if (offset > this.#end || offset + bytes.length <= this.#end) return
    const fresh = bytes.subarray(this.#end - offset)
    this.#hash?.update(fresh)
    if (this.#end < keptBytes) this.#head = Buffer.concat([this.#head, fresh.subarray(0, keptBytes - this.#end)])
    this.#tail = Buffer.concat([this.#tail, fresh.subarray(-keptBytes)]).subarray(-keptBytes)
    this.#end += fresh.length
  }

  /**
   * Whether the known content was replaced. The cheapest tests come first; the whole file is hashed only when it was
   * written to without growing.
   */
  async #isRewritten(file: FileHandle, status: Stats): Promise<boolean> {
    const end = this.#end
    if (!this.#seen || end === 0) return false
    if (identityOf(this.#seen) !== identityOf(status) || status.size < end) return true
    if (!this.#tail.equals(await readAt(file, end - this.#tail.length, this.#tail.length))) return true
    if (!this.#head.equals(await readAt(file, 0, this.#head.length))) return true
    if (status.size > end || status.mtimeMs === this.#seen.mtimeMs) return false
    return !this.#hash || this.#hash.copy().digest('hex') !== (await hashFile(file, end))
  }
}

async function hashFile(file: FileHandle, size: number): Promise<string> {
  const hash = createHash('sha256')
  await readChunks(file, 0, size, {}, (bytes) => void hash.update(bytes))
  return hash.digest('hex')
}

/** A digest of the first bytes, at most up to the place. A file that grows keeps it, one that is rewritten does not. */
export async function digestHead(file: FileHandle, place: number, length = headBytes): Promise<string> {
  const bytes = await readAt(file, 0, Math.min(length, place))
  return createHash('sha256').update(bytes).digest('hex')
}

const samples = 16
const sampleBytes = 4096

/**
 * A text that stands for the file's content up to `lineEnd` without reading it all: which file it is, samples from its
 * first to its last bytes, and when it had which size.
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

/** Whether the file still holds what was proven by a thread that has ended, or by an earlier back end. */
export async function isStillProven(file: FileHandle, proof: string, place: number): Promise<boolean> {
  if (proof.includes(':')) return isSameContent(proof, await fingerprintOf(file, place))
  const ofThread = proof.split('/').at(2)
  return ofThread ? ofThread === (await digestHead(file, place, keptBytes)) : proof === (await digestHead(file, place))
}

/**
 * Whether two fingerprints are of the same content. A file that was written to and has not grown was not appended to.
 */
function isSameContent(saved: string, found: string): boolean {
  const [[digest, size, time], [foundDigest, foundSize, foundTime]] = [saved.split(':'), found.split(':')]
  return digest === foundDigest && (size !== foundSize || time === foundTime)
}
