export const dropStampedEntries = ['currentBranchReference', 'currentUser', 'defaultBranchName'] as const
export type DropStampedEntry = (typeof dropStampedEntries)[number]

const maxStampsPerEntry = 500

/** Tells a reader whether an entry was dropped while it read, so that it stores nothing stale. */
export class DropStamps {
  readonly #droppedAt = new Map(dropStampedEntries.map((name) => [name, { all: 0, byPath: new Map<string, number>() }]))
  #drops = 0

  get current(): number {
    return this.#drops
  }

  /** Without a key, for every path. */
  stamp(name: DropStampedEntry, key: string | undefined): void {
    const stamps = this.#droppedAt.get(name)!
    const stamp = ++this.#drops
    if (key === undefined) {
      stamps.all = stamp
      return stamps.byPath.clear()
    }
    stamps.byPath.delete(key)
    stamps.byPath.set(key, stamp)
    if (stamps.byPath.size <= maxStampsPerEntry) return
    // Counting the oldest for every path can only make readers read again.
    const [oldestKey, oldest] = stamps.byPath.entries().next().value!
    stamps.byPath.delete(oldestKey)
    stamps.all = Math.max(stamps.all, oldest)
  }

  isDroppedSince(name: DropStampedEntry, key: string, stamp: number): boolean {
    const { all, byPath } = this.#droppedAt.get(name)!
    return Math.max(all, byPath.get(key) ?? 0) > stamp
  }

  count(name: DropStampedEntry): number {
    return this.#droppedAt.get(name)!.byPath.size
  }
}
