/*
 * Keeps the latest snapshot of each recently read worktree and has a worker thread build new ones.
 * A read compares the stamp of the index with the one held; when they differ, it lists the tracked
 * files and sends them to the worker with the digest of the earlier snapshot. The worker starts
 * with the first build and ends after five minutes without a request.
 */
import { Worker } from 'node:worker_threads'
import { LruCache } from '#common/collections/lru-cache.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import type { PathIndexSnapshot } from './path-index.ts'
import {
  parseTrackedSnapshotReply,
  type TrackedSnapshotReply,
  type TrackedSnapshotRequest,
} from './snapshot-messages.ts'

/** The snapshots of the worktrees that were asked about last. One is built again only when its index file changed. */
export interface TrackedSnapshots {
  read(worktreePath: string): Promise<PathIndexSnapshot>
  dispose(): void
}

interface Built {
  snapshot: PathIndexSnapshot
  digest: string
}

const maxHeldSnapshots = 16
const workerIdleMs = 5 * 60_000

export function createTrackedSnapshots({
  indexStamp,
  listTrackedFiles,
}: {
  indexStamp: (worktreePath: string) => Promise<string>
  listTrackedFiles: (worktreePath: string) => Promise<Uint8Array>
}): TrackedSnapshots {
  // Holds the promise, not the result, so that reads with the same stamp share one build, even
  // while it is running.
  const held = new LruCache<string, { stamp: string; built: Promise<Built> }>({ maxEntries: maxHeldSnapshots })
  const waiting = new Map<number, (reply: TrackedSnapshotReply) => void>()
  let running: { worker: Worker; idle: NodeJS.Timeout } | undefined
  let lastId = 0

  // Fails whatever is still waiting. `running` is cleared at once, so the exit that follows
  // `terminate` isn't taken for the end of a newer worker.
  function stop(message = 'The tracked snapshot worker ended'): void {
    clearTimeout(running?.idle)
    void running?.worker.terminate()
    running = undefined
    for (const [id, settle] of waiting) settle({ type: 'failed', id, message })
  }

  function start() {
    const worker = new Worker(entryFile('tracked-snapshot'))
    worker.on('message', (message) => {
      const reply = parseTrackedSnapshotReply(message)
      if (reply) waiting.get(reply.id)?.(reply)
    })
    worker.on('error', (err) => running?.worker === worker && stop(errorMessage(err)))
    worker.on('exit', () => running?.worker === worker && stop())
    // Neither the worker nor its idle timer keeps the process alive.
    worker.unref()
    return { worker, idle: setTimeout(stop, workerIdleMs).unref() }
  }

  async function build(worktreePath: string, previous: Promise<Built> | undefined): Promise<Built> {
    // An earlier build that failed counts as none: no digest is sent then, so the worker can't
    // answer `same`, and `before` is there whenever it does.
    const [listing, before] = await Promise.all([listTrackedFiles(worktreePath), previous?.catch(() => undefined)])
    const id = ++lastId
    running ??= start()
    running.idle.refresh()
    running.worker.postMessage(
      { id, worktreePath, listing, heldDigest: before?.digest } satisfies TrackedSnapshotRequest,
      [],
    )
    // Registering after the post is early enough: a reply arrives as an event, which can't run
    // before this synchronous stretch ends.
    const reply = await new Promise<TrackedSnapshotReply>((resolve) => waiting.set(id, resolve))
    waiting.delete(id)
    if (reply.type === 'failed') throw new Error(reply.message)
    return reply.type === 'same' ? before! : reply
  }

  return {
    async read(worktreePath) {
      // Taken before the listing: an index that changes between the two is read again next time.
      const stamp = await indexStamp(worktreePath)
      let entry = held.get(worktreePath)
      if (entry?.stamp !== stamp) held.set(worktreePath, (entry = { stamp, built: build(worktreePath, entry?.built) }))
      try {
        return (await entry.built).snapshot
      } catch (err) {
        // A failure isn't kept, so the next read tries again. By now a read with a newer stamp may
        // have put its own entry here, which must stay.
        if (held.get(worktreePath) === entry) held.delete(worktreePath)
        throw err
      }
    },
    dispose: () => stop(),
  }
}
