import { closeSync, ftruncateSync, openSync, readSync, rmSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { log } from '../log.ts'

export type Direction = 'rx' | 'tx'

export interface JournalLine {
  dir: Direction
  seq: number
  line: string
}

interface Entry {
  dir: Direction
  seq: number
  bytes: number
  /** The text itself, or where it lies in the file. */
  held: Uint8Array | number
}

const maxBytesInMemory = 4 * 1024 * 1024

/**
 * The lines between back end and agent, in the order in which they came, until a back end has stored them. An agent may
 * write for days while none is there, so that most of what it writes then lies in a file.
 */
export class Journal {
  readonly last = { rx: 0, tx: 0 }
  readonly #file: SpillFile
  #entries: Entry[] = []
  #start = 0
  #bytes = 0
  #bytesInMemory = 0

  constructor(folder: string) {
    this.#file = new SpillFile(join(folder, 'unstored-lines'))
  }

  /** The size of all lines that wait to be stored. */
  get bytes(): number {
    return this.#bytes
  }

  /** The places of the first line that is held and of the next one to come, counted since the beginning. */
  get start(): number {
    return this.#start
  }

  get end(): number {
    return this.#start + this.#entries.length
  }

  push(dir: Direction, line: Uint8Array): void {
    this.last[dir] += 1
    // What is sent to an agent may be what a person typed to sign in: it is never written down here.
    const isSpilled = dir === 'rx' && this.#bytesInMemory + line.length > maxBytesInMemory
    const held = (isSpilled && this.#file.append(line)) || line
    if (typeof held !== 'number') this.#bytesInMemory += line.length
    this.#bytes += line.length
    this.#entries.push({ dir, seq: this.last[dir], bytes: line.length, held })
  }

  read(place: number): JournalLine | undefined {
    const entry = this.#entries[place - this.#start]
    if (!entry) return undefined
    const { dir, seq, bytes, held } = entry
    const text = typeof held === 'number' ? this.#file.read(held, bytes) : held
    return { dir, seq, line: Buffer.from(text.buffer, text.byteOffset, text.length).toString() }
  }

  /** Lets go of what is stored up to these numbers. A line that isn't keeps the later ones too, for a while. */
  forget(through: Record<Direction, number>): void {
    const firstKept = this.#entries.findIndex(({ dir, seq }) => seq > through[dir])
    const forgotten = this.#entries.splice(0, firstKept === -1 ? this.#entries.length : firstKept)
    this.#start += forgotten.length
    for (const { bytes, held } of forgotten) {
      this.#bytes -= bytes
      if (typeof held !== 'number') this.#bytesInMemory -= bytes
    }
    if (this.#entries.length === 0) this.#file.clear()
  }
}

/** Lies in the file system without a name, so that it goes with the process however that ends. */
class SpillFile {
  readonly #path: string
  #file: number | null = null
  /** The first byte is left out: a place is never 0. */
  #end = 1

  constructor(path: string) {
    this.#path = path
  }

  /** Answers where the bytes lie, or nothing when the disk doesn't take them. */
  append(bytes: Uint8Array): number | undefined {
    try {
      this.#file ??= this.#open()
      let written = 0
      while (written < bytes.length) {
        written += writeSync(this.#file, bytes, written, bytes.length - written, this.#end + written)
      }
    } catch (err) {
      log('keeps a line in memory, since the disk refuses it', err)
      return undefined
    }
    const place = this.#end
    this.#end += bytes.length
    return place
  }

  read(place: number, length: number): Buffer {
    const bytes = Buffer.allocUnsafe(length)
    let read = 0
    while (read < length) {
      const count = readSync(this.#file!, bytes, read, length - read, place + read)
      if (count === 0) throw new Error('Lines of the agent are missing on the disk')
      read += count
    }
    return bytes
  }

  clear(): void {
    if (this.#file === null || this.#end === 1) return
    ftruncateSync(this.#file)
    this.#end = 1
  }

  #open(): number {
    rmSync(this.#path, { force: true })
    const file = openSync(this.#path, 'wx+', 0o600)
    try {
      rmSync(this.#path)
    } catch (err) {
      closeSync(file)
      throw err
    }
    return file
  }
}
