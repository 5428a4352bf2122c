import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { findRepositoriesWithin } from '#backend/repos/files/repositories-within.ts'
import type { Trash } from '#backend/repos/files/trash.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { PendingFsRemoval } from '#backend/storage/tables/pending-fs-removals.ts'

/**
 * Deletes files and folders that are noted in the database for removal, and nothing else. A task's folder goes to the
 * trash where there is one. Never fails: what remains is tried again.
 */
export interface RecordedRemovals {
  removeNow(path: string): Promise<void>
  /** Finishes removals of an earlier run. */
  sweep(): Promise<void>
}

interface RecordedRemovalsParts {
  db: AppDatabase
  logger: ScopedLogger
  trash: Trash | undefined
}

export function createRecordedRemovals({ db, logger, trash }: RecordedRemovalsParts): RecordedRemovals {
  /**
   * Whether a path must not be deleted. An agent may have cloned a repository into its task's folder, in which the
   * person works now.
   */
  async function isNeeded({ path, ownerKind, ownerId }: PendingFsRemoval): Promise<boolean> {
    if (db.pendingFsRemovalOwnerExists(ownerKind, ownerId)) return true
    if (!existsSync(path)) return false
    const held = db.listPathsHeldByCatalog(path)
    if (held.some((each) => holdsPath(path, each) && existsSync(each))) return true
    return !trash && ownerKind === 'task' && (await findRepositoriesWithin(path)).length > 0
  }

  async function remove({ path, ownerKind }: PendingFsRemoval): Promise<void> {
    const isWorthKeeping = ownerKind === 'task' && (await readdir(path).catch(() => [])).length > 0
    if (!trash || !isWorthKeeping) return removeWhenFree(path)
    const { moved, failure } = await trash([path])
    if (moved === 0) throw new Error(`The trash refused it: ${failure}`)
  }

  async function removeNow(path: string): Promise<void> {
    try {
      const removal = db.getPendingFsRemoval(path)
      if (!removal) return
      if (await isNeeded(removal)) logger.info('a folder that was to be removed is still in use', { path })
      else await remove(removal)
      db.clearPendingFsRemoval(path)
    } catch (err) {
      logger.warn('a recorded removal failed', { path, err })
    }
  }

  return {
    removeNow,
    async sweep() {
      for (const { path } of db.listPendingFsRemovals()) if (!db.isClosed()) await removeNow(path)
    },
  }
}
