import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { parseJson, recordsOf } from '#common/json/read.ts'
import type { RepoCommand } from '#common/repositories/commands.ts'
import type { SeededRepo } from '#common/settings/profile-seed.ts'
import type { RequestHandlers } from '#contract/requests/calls.ts'
import { repeat } from '#backend/agents/sessions/manager/stopping/sweep.ts'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { migrateAgentDefaultStrategy } from '#backend/foundation/utilities/agent-default-strategy.ts'
import { providerLinkRules } from '#backend/providers/link-rules.ts'
import {
  acquireBackendDatabaseLock,
  BackendDatabaseOwnedError,
  openAppDatabase,
} from '#backend/storage/app-database.ts'
import { claimData } from '#backend/storage/data-stamp.ts'
import { insightsFileName } from '#backend/storage/insights/database/insights-database.ts'
import { transcriptIndexFileName } from '#backend/storage/search/index/index-database.ts'
import { DataFolderError, explainOpenFailure } from '#backend/storage/storage-failures.ts'
import { buildApiHandlers } from './handlers/bind.ts'
import { sweepChildProcesses } from './lifecycle/child-sweep.ts'
import type { ServerRuntimeOptions } from './lifecycle/runtime-options.ts'
import { shutDown, type ShutdownOptions } from './lifecycle/shutdown.ts'
import { applyProfileSeedSettings, registerProfileSeedRepos } from './profile-seed/apply-profile-seed.ts'
import { createServices, type BackendServices } from './services.ts'

const strategiesMigratedKey = 'migrations.agentStrategies'
/**
 * How often to look for free space after deletions, and how long to wait between two steps of giving it back to the
 * disk.
 */
const [spaceCheckMs, spacePauseMs] = [10 * 60_000, 50]

/**
 * The back end of one data folder. The desktop program and the server without windows each build one, and connect it
 * with whatever brings requests. See `services.ts` to add a service, and `handlers/handler-sets.ts` to answer requests.
 */
export interface BackendRoot extends BackendServices {
  handlers: RequestHandlers
  /**
   * Ends the back end. Agents continue and are found again by the next start, unless the options or the machine don't
   * allow that.
   */
  shutdown(options?: ShutdownOptions): Promise<void>
}

/**
 * Throws `BackendDatabaseOwnedError` when another back end works in this data folder, and `DataFolderError` when the folder
 * or its database can't be used.
 */
export function openBackendRoot(options: ServerRuntimeOptions): BackendRoot {
  const { dataDir } = options
  const databasePath = join(dataDir, 'app.db')
  try {
    return composeBackendRoot(options, databasePath)
  } catch (err) {
    throw explainOpenFailure(err, { dataDir, databasePath })
  }
}

/** Whether a start has failed for a reason that the person can remove. The message says how. */
export const isStartRefusal = (err: unknown): err is Error =>
  err instanceof BackendDatabaseOwnedError || err instanceof DataFolderError

function composeBackendRoot(options: ServerRuntimeOptions, databasePath: string): BackendRoot {
  const { dataDir, logger } = options
  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  const lock = acquireBackendDatabaseLock(databasePath)
  const releases: (() => unknown)[] = [() => lock.release(), protectOwnFiles(listDatabaseFiles(dataDir))]
  const ends: (() => Promise<unknown>)[] = []
  const background = new AbortController()
  const started = Promise.withResolvers<void>()
  void options.afterStart().then(started.resolve)

  const release = async () => {
    for (const step of releases.splice(0).toReversed()) {
      try {
        await step()
      } catch (err) {
        logger.warn('shutdown step failed; continuing', { step: 'release', err })
      }
    }
  }

  try {
    claimData(dataDir, { version: options.telemetry.appInfo.version, exePath: process.execPath })
    const db = openAppDatabase(databasePath, {
      linkRules: providerLinkRules,
      warn: (message) => logger.child('database').warn(message),
    })
    releases.push(() => db.close())
    const releaseSpace = async () => {
      while (!db.isClosed() && db.releaseFreePages()) await sleep(spacePauseMs)
    }
    releases.push(
      repeat(spaceCheckMs, releaseSpace, (err) => logger.warn('the space of deleted tasks stays taken', { err })),
    )
    // Once: what a person sets for single agents afterwards is meant for them alone.
    if (db.getSetting(strategiesMigratedKey) === undefined) {
      migrateAgentDefaultStrategy(db, db.transaction)
      db.setSetting(strategiesMigratedKey, 'true')
    }
    const seed = applyProfileSeedSettings({ dataDir, db, log: logger })
    const services = createServices({
      ...options,
      db,
      started: started.promise,
      background: background.signal,
      onShutdown: (end) => void ends.push(end),
      onRelease: (step) => void releases.push(step),
    })
    if (seed) {
      const registerRepo = async ({ commands, ...repo }: SeededRepo) => {
        const { id } = await services.catalog.registerRepo(repo)
        // Whoever reads them leaves out what is none.
        const copied = recordsOf(parseJson(commands ?? '')) as unknown as RepoCommand[]
        if (copied.length > 0 && db.listRepoCommands(id).length === 0) db.setRepoCommands(id, copied)
      }
      void registerProfileSeedRepos({ dataDir, seed, registerRepo, log: logger })
    }
    return {
      ...services,
      handlers: buildApiHandlers(services),
      shutdown: (shutdownOptions) =>
        shutDown(
          services,
          {
            cancelStart: started.resolve,
            abortBackground: () => background.abort(),
            endServices: () => Promise.all(ends.splice(0).map((end) => end())),
            sweepChildren: () => sweepChildProcesses(db),
            finishGitWrites: () => services.lib.provider.git.whenWritten(),
            release,
          },
          shutdownOptions,
        ),
    }
  } catch (err) {
    started.resolve()
    void release()
    throw err
  }
}

const listDatabaseFiles = (dataDir: string) =>
  ['app.db', insightsFileName, transcriptIndexFileName].flatMap((name) =>
    ['', '-wal', '-shm', '-journal'].map((ending) => join(dataDir, name + ending)),
  )
