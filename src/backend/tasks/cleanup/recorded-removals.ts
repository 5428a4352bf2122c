import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** Removes from the disk what the database has given up, and nothing else. Never fails: what is left is tried again. */
export interface RecordedRemovals {
  removeNow(path: string): Promise<void>
  /** Finishes the removals that an earlier run left. */
  sweep(): Promise<void>
}

export function createRecordedRemovals({ db, logger }: { db: AppDatabase; logger: ScopedLogger }): RecordedRemovals {
  async function removeNow(path: string): Promise<void> {
    try {
      const removal = db.getPendingFsRemoval(path)
      if (!removal) return
      // An agent may have cloned a repository into its task's folder, which the person has come to work in.
      const isNeeded =
        db.pendingFsRemovalOwnerExists(removal.ownerKind, removal.ownerId) ||
        db.listPathsHeldByCatalog().some((held) => holdsPath(path, held) && existsSync(held))
      if (isNeeded) logger.info('a folder that was to be removed is still in use', { path })
      else await rm(path, { recursive: true, force: true, maxRetries: 3 })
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
