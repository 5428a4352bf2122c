// The tracked-snapshot worker: sorting the paths of a large repository would stop the event loop.
import { hash, randomBytes } from 'node:crypto'
import { parentPort } from 'node:worker_threads'
import { LruCache } from '#common/collections/lru-cache.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { buildPathIndex, type PathIndexVersion } from './build-path-index.ts'
import type { TrackedSnapshotReply, TrackedSnapshotRequest } from './snapshot-messages.ts'

/** A worktree that is forgotten here starts a new epoch. */
const versions = new LruCache<string, PathIndexVersion>({ maxEntries: 16 })

/**
 * Turns whatever is thrown into a `failed` reply, so that the sender isn't left waiting for this
 * `id`.
 */
function answer({ id, worktreePath, listing, heldDigest }: TrackedSnapshotRequest): TrackedSnapshotReply {
  try {
    const digest = hash('sha1', listing)
    // An index file can change while its list of paths stays the same; then nothing is sorted or
    // sent again.
    if (digest === heldDigest) return { type: 'same', id }
    const before = versions.get(worktreePath) ?? {
      epoch: randomBytes(6).toString('hex'),
      generation: 0,
      levels: new Map(),
    }
    // Each path ends in a NUL, so `a\0b\0` splits into `a`, `b` and an empty string, which the
    // filter removes.
    const { snapshot, version } = buildPathIndex(Buffer.from(listing).toString().split('\0').filter(Boolean), before)
    // Stored only after the build succeeded: a failed one leaves the earlier version to build on.
    versions.set(worktreePath, version)
    return { type: 'built', id, snapshot, digest }
  } catch (err) {
    return { type: 'failed', id, message: errorMessage(err) }
  }
}

parentPort?.on('message', (request: TrackedSnapshotRequest) => parentPort?.postMessage(answer(request), []))
