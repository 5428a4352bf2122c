/*
 * Builds a working installation on a throwaway data folder and cleans up the processes that tests
 * leave behind. Opening is separate from creating: a second back end can open the same folder and
 * shares the database file and the runtime root with the first. Leases are read from disk on
 * request, so they also show what other processes wrote. Disposal relies on those lease files to
 * find Orbiters that are still running.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { createRecordingLogger, type RecordedLine } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import { endProcessesNaming } from '#test/kit/processes.ts'
import { leaseIndexOf } from '#backend/terminals/runtimes/lease-files.ts'
import type { RuntimeLease } from '#backend/terminals/runtimes/lease.ts'
import { digestOfManifest } from '#backend/terminals/runtimes/manifest.ts'
import { createRuntimeSettings, type RuntimeSettings } from '#backend/terminals/runtimes/runtime-settings.ts'
import { createTestRuntime, type TestRuntime } from '#backend/terminals/runtimes/testing/test-runtime.ts'
import {
  createOrbiterInstallation,
  type OrbiterInstallation,
  type OrbiterInstallationOptions,
} from '../installation.ts'
import type { OrbiterLaunch } from '../orbiter-lifecycle.ts'

/**
 * For tests: a data folder whose Orbiters start from source. They end with the scope, together with all that they host.
 */
export interface TestInstallation extends AsyncDisposable {
  runtime: TestRuntime
  db: AppDatabase
  installation: OrbiterInstallation
  lines: RecordedLine[]
  /** A program to launch. This installation ends its processes. */
  launchOf: (...argv: [string, ...string[]]) => OrbiterLaunch
  leases: () => RuntimeLease[]
  /** The program from which the Orbiters start. */
  publishedOrbiter: () => { digest: string; path: string }
}

type TestInstallationOptions = Partial<OrbiterInstallationOptions> & Partial<Pick<RuntimeSettings, 'terminalPool'>>

export function createTestInstallation(options: TestInstallationOptions = {}): TestInstallation {
  const runtime = createTestRuntime()
  const { path } = runtime.folder
  const { logger, lines } = createRecordingLogger()
  const { db, installation } = openTestInstallation(path, { logger, ...options })
  // Reads the index anew on each call. Before anything has created the index folder there are no
  // leases, so a missing folder gives an empty list instead of an error.
  const leases = () => {
    const index = leaseIndexOf(runtime.runtimeRoot)
    const names = existsSync(index) ? readdirSync(index) : []
    return names
      .filter((name) => name.endsWith('.json'))
      .map((name) => JSON.parse(readFileSync(join(index, name), 'utf8')) as RuntimeLease)
  }
  return {
    runtime,
    db,
    installation,
    lines,
    // FOLDER puts the folder's path into the program's environment. Disposal passes the same path
    // to `endProcessesNaming`, which is how launched programs are found again.
    launchOf: (command, ...args) => ({
      command,
      args,
      env: { PATH: process.env.PATH ?? '', FOLDER: path },
      cwd: '/',
    }),
    leases,
    publishedOrbiter() {
      const digest = digestOfManifest(runtime.manifest)
      return { digest, path: join(runtime.runtimeRoot, digest, runtime.index.orbiter) }
    },
    // The order matters. The pool goes first, then the Orbiters named by leases are killed, then
    // whatever else names the folder. The lease files lie inside the folder, so they must be read
    // before it is removed, and the database is closed before its file goes.
    async [Symbol.asyncDispose]() {
      await installation.disposeTerminalPool()
      for (const { holder, owner } of leases()) if (holder === 'orbiter') kill(owner.pid)
      endProcessesNaming(path)
      db.close()
      runtime.folder.remove()
    },
  }
}

/** Another back end of the same folder, without the lock that keeps real ones apart. */
export function openTestInstallation(
  folder: string,
  { terminalPool = false, ...options }: TestInstallationOptions & Pick<OrbiterInstallationOptions, 'logger'>,
): { db: AppDatabase; installation: OrbiterInstallation } {
  const db = openAppDatabase(join(folder, 'app.db'))
  const settings = createRuntimeSettings({
    sourceFolder: join(folder, 'source'),
    dataDir: folder,
    isSourceRun: true,
    env: { ORVANE_ORBITER_RUNTIME_ROOT: join(folder, 'runtimes') },
  })
  // A passed option replaces its default whole, as the spread comes last: a `timing` without
  // `pollIntervalMs` loses the 10 ms set here.
  const installation = createOrbiterInstallation({
    db,
    settings: { ...settings, terminalPool },
    alternativeRoots: [],
    sockets: { candidates: [folder] },
    timing: { pollIntervalMs: 10 },
    ...options,
  })
  return { db, installation }
}

/**
 * Signalling a pid that no longer exists throws. A lease can outlast its process, so that must not
 * stop the rest of the disposal.
 */
function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended.
  }
}
