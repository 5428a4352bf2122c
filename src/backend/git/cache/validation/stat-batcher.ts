import { statSync, type Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { ChunkIterator } from '#common/collections/iterators.ts'
import { LruCache } from '#common/collections/lru-cache.ts'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { isOwnDisk } from '#backend/foundation/files/own-disks.ts'
import type { FileSystemGate } from './file-system-gate.ts'

export interface FileReading {
  mtime: number
  size: number
  /** Git replaces a file by renaming a new one over it. */
  ino: number
  isDirectory: boolean
}

export type StatAnswer = FileReading | 'missing' | 'unreadable'

const toAnswer = (stats: Stats | undefined): StatAnswer =>
  stats ? { mtime: stats.mtimeMs, size: stats.size, ino: stats.ino, isDirectory: stats.isDirectory() } : 'missing'
const toFailure = (err: unknown) => (codeOf(err) === 'ENOENT' || codeOf(err) === 'ENOTDIR' ? 'missing' : 'unreadable')

const statFile = (path: string) => stat(path).then(toAnswer, toFailure)

function statFileNow(path: string): StatAnswer {
  try {
    return toAnswer(statSync(path, { throwIfNoEntry: false }))
  } catch (err) {
    return toFailure(err)
  }
}

export interface StatPorts {
  stat(path: string): Promise<StatAnswer>
  /** Most of the paths lie in `folder`. */
  statMany(paths: readonly string[], folder: string): Promise<StatAnswer[]>
}

const maxBlockingMs = 1
/** Paths outside of a folder that were found on its disk, such as those of its worktrees. */
const neighbours = new LruCache<string, string>({ maxEntries: 10_000 })
/** The device number of each folder's disk. */
const disks = new LruCache<string, number>({ maxEntries: 1000 })

/**
 * One after the other, so that a batch holds one thread. The way to that thread and back costs fifty times what a local
 * read does; so on our own disk, once that has answered, the next reads are made in place, for a millisecond at a time.
 */
async function statMany(paths: readonly string[], folder: string): Promise<StatAnswer[]> {
  const answers: StatAnswer[] = []
  let answeredAt = -Infinity
  let disk = disks.get(folder)
  for (const path of paths) {
    const isInside = path.startsWith(`${folder}/`)
    const isNear = isInside || neighbours.get(path) === folder
    if (isNear && performance.now() - answeredAt < maxBlockingMs) answers.push(statFileNow(path))
    else {
      const found = await stat(path).catch(toFailure)
      if (typeof found === 'string') answers.push(found)
      else {
        answers.push(toAnswer(found))
        if (isInside) disks.set(folder, (disk = found.dev))
        else if (found.dev === disk) neighbours.set(path, folder)
      }
      if (isNear && disk !== undefined && isOwnDisk(disk)) answeredAt = performance.now()
    }
  }
  return answers
}

export const diskStats: StatPorts = { stat: statFile, statMany }

const chunkSize = 256
const holdAfterFailureMs = 30_000

type Batch = Map<string, PromiseWithResolvers<StatAnswer>>

/** Gathers the status reads of one turn into few gated calls. A key is the folder that its paths belong to. */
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
        for (const part of new ChunkIterator([...batch], chunkSize)) void this.#send(key, new Map(part))
      })
      return new Map()
    })
    return batch.getOrInsertComputed(path, () => Promise.withResolvers()).promise
  }

  async #send(key: string, batch: Batch) {
    try {
      const answers = await this.#gate.run(key, () => this.#ports.statMany([...batch.keys()], key))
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
