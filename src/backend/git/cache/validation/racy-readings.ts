import { LruCache } from '#common/collections/lru-cache.ts'
import type { FileReading } from './stat-batcher.ts'

/** The coarsest file systems count time in steps of two seconds. */
const racyWindowMs = 2500

/** Where times are whole seconds, a file that just changed can change again and look the same. */
export class RacyReadings {
  readonly #records = new LruCache<string, { mtime: number; size: number; firstSeen: number }>({ maxEntries: 1000 })
  readonly #now: () => number

  constructor(now: () => number = Date.now) {
    this.#now = now
  }

  isRacy({ mtime, size }: Pick<FileReading, 'mtime' | 'size'>, key: string): boolean {
    const now = this.#now()
    if (mtime % 1000 !== 0 || now - mtime >= racyWindowMs) {
      this.#records.delete(key)
      return false
    }
    // Counted from when we first saw it: a file server's clock may be ahead of ours.
    const known = this.#records.get(key)
    const firstSeen = known?.mtime === mtime && known.size === size ? Math.min(known.firstSeen, now) : now
    this.#records.set(key, { mtime, size, firstSeen })
    return now - firstSeen < racyWindowMs
  }
}
