import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { acquireBackendDatabaseLock, openAppDatabase } from '#backend/storage/app-database.ts'
import { createServices, type BackendServices } from './services.ts'

/**
 * The back end of one data folder. The desktop program and the server without windows build one each, and hand it to
 * whatever brings requests: see `services.ts` to add a service and `handlers/handler-sets.ts` to answer requests.
 */
export interface BackendRoot extends BackendServices {
  shutdown(): Promise<void>
}

export interface BackendRootOptions {
  dataDir: string
  logger: ScopedLogger
}

/** Throws `BackendDatabaseOwnedError` when another back end works in this data folder. */
export function openBackendRoot({ dataDir, logger }: BackendRootOptions): BackendRoot {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  const databasePath = join(dataDir, 'orvane.db')
  const lock = acquireBackendDatabaseLock(databasePath)
  const db = openAppDatabase(databasePath, { warn: (message) => logger.child('database').warn(message) })
  const background = new AbortController()
  const releases: (() => unknown)[] = [() => lock.release(), () => db.close()]

  const services = createServices({
    dataDir,
    logger,
    db,
    background: background.signal,
    onRelease: (release) => void releases.push(release),
  })

  return {
    ...services,
    async shutdown() {
      background.abort()
      for (const release of releases.splice(0).toReversed()) await release()
    },
  }
}
