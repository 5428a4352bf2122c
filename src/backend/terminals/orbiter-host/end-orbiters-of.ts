import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { acquireBackendDatabaseLock, openAppDatabase } from '#backend/storage/app-database.ts'
import { createRuntimeSettings } from '../runtimes/runtime-settings.ts'
import { createOrbiterInstallation } from './installation.ts'

/**
 * Ends the agents and shells that still run for a data folder without a back end. To be called before the folder is
 * deleted, since nobody could reach them afterwards. Answers how many did not end; those end themselves after a while.
 */
export async function endOrbitersOf(dataDir: string, logger: ScopedLogger): Promise<number> {
  const databasePath = join(dataDir, 'app.db')
  if (!existsSync(databasePath)) return 0
  // Waiting would hold up everything else in this process.
  const lock = acquireBackendDatabaseLock(databasePath, { waitMs: 0 })
  try {
    const db = openAppDatabase(databasePath)
    try {
      const settings = createRuntimeSettings({ sourceFolder: dataDir, dataDir, isSourceRun: true })
      const orbiters = createOrbiterInstallation({ db, settings: { ...settings, terminalPool: false }, logger })
      const sessions = db.listOrbiterSessionOwnerPids()
      const left = await Promise.all(
        sessions.map(({ sessionId }) =>
          orbiters.stopExisting(sessionId).then(
            () => 0,
            (err: unknown) => {
              logger.warn('an agent of a deleted profile did not end', { sessionId, err })
              return 1
            },
          ),
        ),
      )
      return left.reduce<number>((sum, each) => sum + each, 0)
    } finally {
      db.close()
    }
  } finally {
    lock.release()
  }
}
