import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** What a service gets from the root that builds it. */
export interface ServiceContext {
  dataDir: string
  logger: ScopedLogger
  db: AppDatabase
  /** Aborted when the back end shuts down: for jobs that run beside requests. */
  background: AbortSignal
  /** Runs when the back end ends, the latest first. */
  onRelease(release: () => unknown): void
}

/**
 * Every service of the back end, built once per data folder, each after those that it uses. Handlers ask for them by
 * these names.
 *
 * To add one, write `createNAME({ db, events, … })` in the folder that owns it, build it here, and name it in the record
 * at the end. What it started (timers, watchers, files) ends through `onRelease`.
 */
export function createServices({ dataDir, logger, db }: ServiceContext) {
  const events = new BackendEventEmitter({ logger: logger.child('events') })

  return { dataDir, logger, db, events }
}

export type BackendServices = ReturnType<typeof createServices>
