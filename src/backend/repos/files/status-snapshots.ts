import { sequentialize } from '#common/async/sequentialize.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from '../service/parts.ts'
import { createUntrackedFolderCountCache, readUntrackedSnapshot, type UntrackedSnapshot } from './untracked-snapshot.ts'

export interface StatusSnapshot extends UntrackedSnapshot {
  readAt: number
}

/**
 * One status read serves the status, the diff summaries and the search, which pages ask for together. It is held only
 * while it runs, because nothing tells us when a file of an unwatched worktree changes.
 */
export interface StatusSnapshots {
  read(repo: RepositoryHandle, options?: { fresh?: boolean }): Promise<StatusSnapshot>
}

export function createStatusSnapshots({
  lib,
  events,
  onRelease,
}: Pick<GitServiceParts, 'lib' | 'events' | 'onRelease'>): StatusSnapshots {
  const cache = createUntrackedFolderCountCache()
  /** The running reads that began after the last announced change. */
  const held = new Map<string, Promise<StatusSnapshot>>()
  const forgetHeld = () => held.clear()
  events.on('git-changed', forgetHeld)
  onRelease(() => events.off('git-changed', forgetHeld))

  function readNow(path: string): Promise<StatusSnapshot> {
    const readAt = Date.now()
    const read = readUntrackedSnapshot(lib.forRepo(path), { cache })
      .then((snapshot) => ({ ...snapshot, readAt }))
      .finally(() => held.get(path) === read && held.delete(path))
    held.set(path, read)
    return read
  }
  const readInTurn = sequentialize(readNow, { queueKey: (path) => path })

  return { read: ({ path }, { fresh } = {}) => (fresh ? readNow(path) : (held.get(path) ?? readInTurn(path))) }
}
