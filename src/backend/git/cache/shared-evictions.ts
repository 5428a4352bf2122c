import { LruCache } from '#common/collections/lru-cache.ts'
import type { EntryName } from './entries.ts'

/** An entry that is made from others is only fresh again when those went with it. Prerequisites stand first. */
const prerequisites: readonly [EntryName, EntryName[]][] = [
  ['refs', []],
  ['refTips', ['refs']],
  ['sharedBranches', ['refs']],
  ['branches', ['sharedBranches']],
  ['worktrees', ['branches']],
]

/**
 * When each shared entry was last evicted completely, by `performance.now()`. Every watched worktree reports the same
 * change of a ref; what was read again after the first report need not go for the others.
 */
export class SharedEvictions {
  readonly #byCommonPath = new LruCache<string, Map<EntryName, number>>({ maxEntries: 200 })

  get size(): number {
    return this.#byCommonPath.size
  }

  record(commonPath: string, evicted: ReadonlySet<EntryName>): void {
    const complete = new Set<EntryName>()
    for (const [name, needs] of prerequisites) {
      if (evicted.has(name) && needs.every((need) => complete.has(need))) complete.add(name)
    }
    if (complete.size === 0) return
    const times = this.#byCommonPath.get(commonPath) ?? new Map<EntryName, number>()
    for (const name of complete) times.set(name, performance.now())
    this.#byCommonPath.set(commonPath, times)
  }

  wasEvictedAfter(commonPath: string, name: EntryName, time: number | undefined): boolean {
    return time !== undefined && (this.#byCommonPath.get(commonPath)?.get(name) ?? -Infinity) > time
  }

  forget(...paths: string[]): void {
    for (const path of paths) this.#byCommonPath.delete(path)
  }

  clear(): void {
    this.#byCommonPath.clear()
  }
}
