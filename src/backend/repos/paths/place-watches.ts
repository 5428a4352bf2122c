import { existsSync } from 'node:fs'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import { readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import type { FileEvent, Watcher, WatchingProvider } from '../watch/watching-provider.ts'
import type { ReadPlace } from './file-finder.ts'

/** Remembers what changes in worktrees that were searched, so that the next search need not ask the disk for each folder. */
export interface PlaceWatches {
  /** Whether `take` tells all that has happened until now. */
  settle(): Promise<boolean>
  /**
   * Where names came or went since it was taken last. Nothing when something may have gone unseen: then the place must be
   * read whole, after this call.
   */
  take(root: string): string[] | undefined
  /** Whether its changes are seen now. */
  isWatched(root: string): boolean
  /** Goes on watching what was read, as far as the system has watches to spare. */
  watch(places: readonly Watchable[]): void
  /** Until places are watched again. */
  stop(): void
}

type Watchable = Omit<ReadPlace, 'repository'>

interface PlaceWatch {
  watcher?: Watcher
  folders: number
  ignored: readonly string[]
  isStarted: boolean
  /** All that changed since the last `take` is in `changed`. */
  isComplete: boolean
  changed: Set<string>
}

/** Nobody waits for a watcher that is busy. */
const settleMs = 250
/** Where more happens, a watch costs more than it saves. */
const maxChanges = 5000
/** Each takes a stream of events of the system, and on Windows a buffer. */
const maxPlaces = 128

export function createPlaceWatches({
  watchingProvider,
  maxFolders = readMaxFolders(),
  onStarted,
}: {
  watchingProvider: WatchingProvider
  maxFolders?: number
  /** From now on, changes of the place are seen. */
  onStarted: (root: string) => void
}): PlaceWatches {
  const watches = new Map<string, PlaceWatch>()
  /** One after the other, so that the watcher can still tell what happened in the others. */
  let queue: Watchable[] = []
  /** The system has no more to give, or its watcher died of it. */
  let isExhausted = false

  function drop(root: string) {
    watches.get(root)?.watcher?.dispose()
    watches.delete(root)
  }

  function beginNext() {
    if (watches.values().some(({ isStarted }) => !isStarted)) return
    const watched = watches.values().reduce((sum, { folders }) => sum + folders, 0)
    const next = queue.find(({ root, folders }) => !watches.has(root) && watched + folders <= maxFolders)
    if (!next || isExhausted || watches.size >= maxPlaces) return void (queue = [])
    queue = queue.filter((place) => place !== next)
    begin(next)
  }

  function note(root: string, watch: PlaceWatch, { path, reason }: FileEvent) {
    if (reason === 'overflow') watch.isComplete = false
    if (!watch.isComplete) return
    watch.changed.add(path.slice(root.length + 1))
    if (watch.changed.size > maxChanges) drop(root)
  }

  function begin({ root, folders, ignored }: Watchable) {
    const watch: PlaceWatch = { folders, ignored, isStarted: false, isComplete: false, changed: new Set() }
    watches.set(root, watch)
    watch.watcher = watchingProvider.createWatcher(root, '**', (event) => note(root, watch, event), {
      // By its `.git`, a folder tells what it belongs to.
      excludes: ['**/.git/*', ...ignored],
      namesOnly: true,
      onDidStart() {
        watch.isStarted = true
        onStarted(root)
        beginNext()
      },
      onDidChangeReliability(reliability) {
        if (reliability === 'reliable' || watches.get(root) !== watch) return
        isExhausted ||= !watch.isStarted && existsSync(root)
        drop(root)
      },
    })
    // It may have said so at once.
    if (watches.get(root) !== watch) watch.watcher.dispose()
  }

  return {
    async settle() {
      if (!watches.values().some(({ isStarted }) => isStarted)) return true
      const told = watchingProvider.whenTold().then(() => true)
      return (await waitWithTimeout(told, settleMs)) ?? false
    },

    isWatched: (root) => watches.get(root)?.isStarted ?? false,

    take(root) {
      const watch = watches.get(root)
      if (!watch?.isStarted) return undefined
      const changed = watch.isComplete ? [...watch.changed] : undefined
      watch.changed.clear()
      watch.isComplete = true
      return changed
    },

    watch(places) {
      for (const place of places) {
        const known = watches.get(place.root)
        if (!known) continue
        known.folders = place.folders
        // What was ignored then may be searched now.
        if (!known.ignored.every((folder) => place.ignored.includes(folder))) drop(place.root)
      }
      queue = places.filter(({ root }) => !watches.has(root))
      beginNext()
    },

    stop() {
      queue = []
      for (const root of watches.keys()) drop(root)
      isExhausted = false
    },
  }
}

/** On Linux each folder takes one of the system's watches, and the person's other programs need some, too. */
function readMaxFolders(): number {
  if (process.platform !== 'linux') return Infinity
  try {
    return Number(readOutsideTextSync('/proc/sys/fs/inotify/max_user_watches')) / 2
  } catch {
    return 0
  }
}
