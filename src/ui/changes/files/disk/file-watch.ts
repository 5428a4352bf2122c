import { pageVisibility } from '#ui/foundation/cache/page-visibility.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'

/** The files that the page shows, whose changes the back end announces as `file-changed`. */
export interface FileWatchRegistry {
  /**
   * Answers the release. `onWatched` is called when changes are announced from then on: what was read before may be old
   * already.
   */
  acquire: (path: string, onWatched: () => void) => () => void
}

type WatchClient = Pick<BackendClient, 'app' | 'events'>

/** A lease ends after this, until the back end has said how long it lasts. */
const assumedLeaseMs = 60_000

export function createFileWatchRegistry({ app, events }: WatchClient): FileWatchRegistry {
  const leaseId = crypto.randomUUID()
  const holders = new Map<string, Set<() => void>>()
  /** The paths whose changes the back end announces. */
  const covered = new Set<string>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let renewal: ReturnType<typeof setTimeout> | undefined

  async function declare() {
    timer = undefined
    clearTimeout(renewal)
    const paths = [...holders.keys()]
    if (paths.length > 0) renewal = setTimeout(renew, assumedLeaseMs / 3)
    const { leaseMs } = await app.setFileWatch(leaseId, paths)
    for (const path of covered) if (!paths.includes(path)) covered.delete(path)
    const added = paths.filter((path) => !covered.has(path))
    for (const path of added) covered.add(path)
    for (const path of added) holders.get(path)?.forEach((onWatched) => onWatched())
    if (holders.size === 0) return
    clearTimeout(renewal)
    renewal = setTimeout(renew, leaseMs / 3)
  }
  const schedule = () => void (timer ??= setTimeout(() => logFailure('watching the files that are shown', declare())))
  /** The lease of a page that nobody sees runs out. */
  function renew() {
    if (holders.size > 0 && pageVisibility.isVisible()) schedule()
  }
  /** Nobody knows what has changed meanwhile. */
  function declareAgain() {
    covered.clear()
    renew()
  }

  pageVisibility.onVisible(declareAgain)
  events.onReconnect?.(declareAgain)

  return {
    acquire(path, onWatched) {
      const listeners = holders.get(path) ?? new Set()
      if (listeners.size === 0) schedule()
      else if (covered.has(path)) onWatched()
      // A function of its own: two views may pass the same one.
      const listener = () => onWatched()
      holders.set(path, listeners.add(listener))
      return () => {
        if (!listeners.delete(listener) || listeners.size > 0) return
        holders.delete(path)
        schedule()
      }
    },
  }
}

const registries = new WeakMap<WatchClient, FileWatchRegistry>()

/** The page's one registry. */
export const watchFilesOf = (client: WatchClient): FileWatchRegistry =>
  registries.getOrInsertComputed(client, () => createFileWatchRegistry(client))
