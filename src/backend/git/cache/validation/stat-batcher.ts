import { stat } from 'node:fs/promises'
import { chunk } from '#common/collections/iterators.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import type { FileSystemGate } from './file-system-gate.ts'

export interface FileReading {
  mtime: number
  size: number
  /** Git replaces a file by renaming a new one over it. */
  ino: number
  isDirectory: boolean
}

export type StatAnswer = FileReading | 'missing' | 'unreadable'

export async function statFile(path: string): Promise<StatAnswer> {
  try {
    const stats = await stat(path)
    return { mtime: stats.mtimeMs, size: stats.size, ino: stats.ino, isDirectory: stats.isDirectory() }
  } catch (err) {
    return codeOf(err) === 'ENOENT' || codeOf(err) === 'ENOTDIR' ? 'missing' : 'unreadable'
  }
}

export interface StatPorts {
  stat(path: string): Promise<StatAnswer>
  statMany(paths: readonly string[]): Promise<StatAnswer[]>
}

/** One after the other, so that a batch holds one thread. */
export const diskStats: StatPorts = { stat: statFile, statMany: (paths) => Array.fromAsync(paths, statFile) }

const chunkSize = 16
const holdAfterFailureMs = 30_000

type Batch = Map<string, PromiseWithResolvers<StatAnswer>>

/** Gathers the status reads of one turn into few gated calls. */
export class StatBatcher {
  readonly #gate: FileSystemGate
  readonly #ports: StatPorts
  readonly #pending = new Map<string, Batch>()
  #failedAt = -Infinity
  #failedBatches = 0

  constructor(gate: FileSystemGate, ports: StatPorts) {
    this.#gate = gate
    this.#ports = ports
  }

  get failedBatches(): number {
    return this.#failedBatches
  }

  read(key: string, path: string): Promise<StatAnswer> {
    if (performance.now() - this.#failedAt < holdAfterFailureMs) return this.#readSingle(key, path)
    const batch = this.#pending.getOrInsertComputed(key, () => {
      queueMicrotask(() => {
        this.#pending.delete(key)
        for (const part of chunk([...batch], chunkSize)) void this.#send(key, new Map(part))
      })
      return new Map()
    })
    return batch.getOrInsertComputed(path, () => Promise.withResolvers()).promise
  }

  async #send(key: string, batch: Batch) {
    try {
      const answers = await this.#gate.run(key, () => this.#ports.statMany([...batch.keys()]))
      if (answers.length !== batch.size) throw new Error(`Expected ${batch.size} stats, got ${answers.length}`)
      batch.values().forEach(({ resolve }, index) => resolve(answers[index]!))
    } catch {
      this.#failedBatches++
      this.#failedAt = performance.now()
      for (const [path, { resolve }] of batch) resolve(this.#readSingle(key, path))
    }
  }

  #readSingle(key: string, path: string): Promise<StatAnswer> {
    return this.#gate.run(key, () => this.#ports.stat(path))
  }
}
