import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import type { RequestHandlers } from '#contract/requests/calls.ts'
import { acquireBackendDatabaseLock, openAppDatabase } from '#backend/storage/app-database.ts'
import { buildApiHandlers } from './handlers/bind.ts'
import { createServices, type BackendHost, type BackendServices } from './services.ts'

/**
 * The back end of one data folder. The desktop program and the server without windows build one each, and hand it to
 * whatever brings requests: see `services.ts` to add a service and `handlers/handler-sets.ts` to answer requests.
 */
export interface BackendRoot extends BackendServices {
  handlers: RequestHandlers
  shutdown(): Promise<void>
}

/** Throws `BackendDatabaseOwnedError` when another back end works in this data folder. */
export function openBackendRoot(host: BackendHost): BackendRoot {
  const { dataDir, logger } = host
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  const databasePath = join(dataDir, 'orvane.db')
  const lock = acquireBackendDatabaseLock(databasePath)
  const db = openAppDatabase(databasePath, { warn: (message) => logger.child('database').warn(message) })
  const background = new AbortController()
  const releases: (() => unknown)[] = [() => lock.release(), () => db.close()]

  const services = createServices({
    ...host,
    db,
    background: background.signal,
    onRelease: (release) => void releases.push(release),
  })

  return {
    ...services,
    handlers: buildApiHandlers(services),
    async shutdown() {
      background.abort()
      for (const release of releases.splice(0).toReversed()) await release()
    },
  }
}
