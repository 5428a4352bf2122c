import { lstatSync, readdirSync, readFileSync, watch, type FSWatcher } from 'node:fs'
import { basename } from 'node:path'
import type { HostFileEvent } from '#common/git/watch-host-messages.ts'
import { matcherOf, type SubscribeToFolder, type SubscriptionListener } from './subscription.ts'

export const batchMs = 10
/** The folder vanished, or is not ours to read; git can't read it either. */
const passingErrors = new Set(['ENOENT', 'ENOTDIR', 'EACCES', 'EPERM', 'ELOOP', 'ENAMETOOLONG'])
const isPassing = (err: unknown) => passingErrors.has((err as NodeJS.ErrnoException).code ?? '')

interface Folder {
  watcher: FSWatcher
  children: Map<string, Folder>
}

/**
 * Watches folders on Linux, each by a watch of its own. A new folder is watched first and listed then, so that nothing
 * made in between is missed. All watches share one queue of the kernel, whose overflow Node.js does not report: a turn
 * that brings about as many events as the queue holds is taken for one.
 */
export function createFolderWatches(queueSize = readQueueSize()): SubscribeToFolder {
  const trees = new Set<WatchedTree>()
  let eventsInTurn = 0

  function countEvent() {
    if (eventsInTurn++ > 0) return
    setImmediate(() => {
      // Events of watches that were closed meanwhile took their places in the queue, too.
      const overflowed = eventsInTurn >= queueSize / 2
      eventsInTurn = 0
      if (overflowed) for (const tree of trees) tree.walkAgain()
    })
  }

  return async (folder, excludes, listener) => {
    const tree: WatchedTree = new WatchedTree(folder, matcherOf(excludes), listener, countEvent, () =>
      trees.delete(tree),
    )
    tree.walk()
    trees.add(tree)
    return () => tree.close()
  }
}

function readQueueSize(): number {
  try {
    return Number(readFileSync('/proc/sys/fs/inotify/max_queued_events', 'utf8')) || 16_384
  } catch {
    return 16_384
  }
}

class WatchedTree {
  readonly #path: string
  readonly #isExcluded: (path: string) => boolean
  readonly #listener: SubscriptionListener
  readonly #countEvent: () => void
  readonly #onClosed: () => void
  /** The watched folders by relative path; the root is the empty one. */
  readonly #folders = new Map<string, Folder>()
  /** Relative path to whether it came, went or moved, rather than only changed. */
  readonly #pending = new Map<string, boolean>()
  #timer: NodeJS.Timeout | undefined

  constructor(
    path: string,
    isExcluded: (path: string) => boolean,
    listener: SubscriptionListener,
    countEvent: () => void,
    onClosed: () => void,
  ) {
    this.#path = path
    this.#isExcluded = isExcluded
    this.#listener = listener
    this.#countEvent = countEvent
    this.#onClosed = onClosed
  }

  walk(): void {
    try {
      this.#add('')
    } catch (err) {
      this.#unwatchAll()
      throw err
    }
  }

  walkAgain(): void {
    if (this.#listener.endsWhenLost) {
      this.close()
      return this.#listener.onRemoved()
    }
    this.#guarded(() => {
      this.#unwatchAll()
      this.walk()
      this.#listener.onOverflow()
    })
  }

  close(): void {
    this.#unwatchAll()
    this.#onClosed()
  }

  #unwatchAll() {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#pending.clear()
    for (const { watcher } of this.#folders.values()) watcher.close()
    this.#folders.clear()
  }

  /** Below the root, the errors that get here say that the system has no more watches to give. */
  #guarded(work: () => void) {
    try {
      work()
    } catch (err) {
      this.close()
      if (isPassing(err)) this.#listener.onRemoved()
      else this.#listener.onFailed(err)
    }
  }

  #add(path: string, found?: HostFileEvent[]) {
    const absolute = `${this.#path}/${path}`.replace(/\/$/, '')
    const watcher = watch(absolute, (type, name) => this.#note(path, name, type === 'rename'))
    watcher.on('error', () => this.walkAgain())
    const folder: Folder = { watcher, children: new Map() }
    this.#folders.set(path, folder)
    if (path) this.#folders.get(parentOf(path))?.children.set(path, folder)

    for (const entry of readdirSync(absolute, { withFileTypes: true })) {
      const child = path ? `${path}/${entry.name}` : entry.name
      if (this.#isExcluded(child)) continue
      found?.push({ path: child, reason: 'create' })
      if (entry.isDirectory()) this.#addIfThere(child, found)
    }
  }

  #addIfThere(path: string, found?: HostFileEvent[]) {
    try {
      this.#add(path, found)
    } catch (err) {
      if (!isPassing(err)) throw err
    }
  }

  #remove(path: string) {
    const folder = this.#folders.get(path)
    if (!folder) return
    folder.watcher.close()
    for (const child of folder.children.keys()) this.#remove(child)
    this.#folders.delete(path)
    this.#folders.get(parentOf(path))?.children.delete(path)
  }

  /** Only notes an event, so that the kernel's queue empties fast. */
  #note(folder: string, name: string | null, renamed: boolean) {
    this.#countEvent()
    if (!name) return
    const path = folder ? `${folder}/${name}` : name
    this.#pending.set(path, renamed || (this.#pending.get(path) ?? false))
    this.#timer ??= setTimeout(() => this.#guarded(() => this.#flush()), batchMs)
  }

  #flush() {
    this.#timer = undefined
    const pending = [...this.#pending]
    this.#pending.clear()
    const events: HostFileEvent[] = []
    let rootMayBeGone = false

    for (const [path, renamed] of pending) {
      if (this.#isExcluded(path)) continue
      const kind = renamed ? this.#kindOf(path) : 'file'
      // What happens to a watched folder itself comes under the folder's own name, as if it lay inside.
      const parent = parentOf(path)
      if (!kind && basename(path) === basename(parent || this.#path)) {
        rootMayBeGone ||= parent === ''
        if (parent === '' || !this.#kindOf(parent)) continue
      }
      events.push({ path, reason: !kind ? 'delete' : renamed ? 'create' : 'change' })
      if (!renamed) continue
      // A folder of the same name may be another folder, and may even have the old one's inode.
      this.#remove(path)
      if (kind === 'folder') this.#addIfThere(path, events)
    }
    if (events.length > 0) this.#listener.onEvents(events)
    if (rootMayBeGone) this.walkAgain()
  }

  #kindOf(path: string): 'folder' | 'file' | undefined {
    try {
      const stats = lstatSync(`${this.#path}/${path}`, { throwIfNoEntry: false })
      return stats && (stats.isDirectory() ? 'folder' : 'file')
    } catch {
      return undefined
    }
  }
}

const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))
