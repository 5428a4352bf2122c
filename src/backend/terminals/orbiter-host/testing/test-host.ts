/*
 * Gives tests of the host's functions a real database in a temporary folder, and a context that
 * polls without real pauses. The process identities are settled once, while the module loads. The
 * default records, the altered "dead" identity and the refused reads all build on them. Inserting
 * a record and taking ownership go through the same database that the context holds, so the code
 * under test sees both.
 */
import { randomUUID } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { probeProcessIdentity, type ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import type { NewOrbiterSession, OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { orbiterTiming, type HostContext } from '../host-context.ts'
import type { HostScopeService } from '../host-scope.ts'

const identityOf = async (pid: number) => {
  const probe = await probeProcessIdentity(pid)
  return probe.status === 'found' ? probe.identity : { pid, startIdentity: '' }
}

/**
 * The parent process is running while the module loads. `dead` reuses its pid with another start
 * identity, so a check that compares pids alone would take the two for the same process.
 */
const alive = await identityOf(process.ppid)

/** For tests: processes in each state that can be known. */
export const processes = {
  self: await identityOf(process.pid),
  alive,
  /** The pid belongs to another program by now. */
  dead: { ...alive, startIdentity: alive.startIdentity.replace(/\d+$/, '1') },
  /** Nothing can be found out about the process. */
  unknown: { pid: 4_100_000, startIdentity: 'linux:unreadable' },
} satisfies Record<string, ProcessIdentity>

export interface TestHost extends Disposable {
  folder: string
  db: AppDatabase
  context: HostContext
  /** Stores the record of an Orbiter, by default of one that has ended with its agent. */
  insert(more?: Partial<NewOrbiterSession>): OrbiterSessionRecord
  own(owner: ProcessIdentity): void
}

/** For tests: what the host's functions work with, where no Orbiter runs. */
export function createTestHost(hostScope?: Partial<HostScopeService>): TestHost {
  const folder = temporaryFolder()
  const db = openAppDatabase(join(folder.path, 'app.db'))
  const now = new Date().toISOString()
  const named = { sessionId: 'session', incarnationId: 'incarnation' }
  const refuse = () => Promise.reject(Object.assign(new Error('no'), { code: 'EACCES' }))
  const context: HostContext = {
    db,
    dataDirectoryInstallId: 'install',
    logger: createRecordingLogger().logger,
    timing: { ...orbiterTiming, pollAttempts: 3, pollIntervalMs: 5 },
    sockets: {},
    ...(hostScope && { hostScope: hostScope as HostScopeService }),
    probe: {
      platform: 'linux',
      // Resolves at once, so a poll uses up its attempts without waiting for real time to pass.
      sleep: () => Promise.resolve(),
      // Reading about the `unknown` pid fails with EACCES, which differs from a missing file: it
      // doesn't prove that the process is gone. Other paths reach the real files.
      readTextFile: (path) => (path.includes(`/${processes.unknown.pid}/`) ? refuse() : readFile(path, 'utf8')),
    },
  }
  return {
    folder: folder.path,
    db,
    context,
    insert(more) {
      db.insertOrbiterSession({
        ...named,
        endpoint: join(folder.path, 's'),
        bearerToken: 'token',
        installId: 'install',
        orbiter: processes.dead,
        agent: processes.dead,
        runtimeRefs: [],
        recovery: { version: 3, state: { kept: true } },
        now,
        ...more,
      })
      return db.getOrbiterSession('session')!
    },
    own(owner) {
      // Each call makes a new token, so two calls with the same owner still make two distinct
      // claims.
      db.acquireOrbiterOwnerLease({ ...named, owner: { ...owner, token: randomUUID(), acquiredAt: now } })
    },
    [Symbol.dispose]() {
      // The database file lies in the folder, so it is closed before the folder is removed.
      db.close()
      folder.remove()
    },
  }
}
