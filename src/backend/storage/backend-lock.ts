import { existsSync, readlinkSync, realpathSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { isInMemory, openSqliteConnection, sqliteResultCode } from './sqlite.ts'
import { DataFolderError } from './storage-failures.ts'

/**
 * One back end per database. The lock is an exclusive transaction that stays open on a file beside the database, so
 * the operating system ends it with the process, however that dies.
 */
export interface BackendDatabaseLock {
  held: boolean
  release(): void
}

export class BackendDatabaseOwnedError extends Error {
  readonly databasePath: string

  constructor(databasePath: string) {
    super(`Another Orvane back end is using ${databasePath}. Close it and try again.`)
    this.name = 'BackendDatabaseOwnedError'
    this.databasePath = databasePath
  }
}

/** Connections that hold a lock. Node closes a connection that nobody refers to any more, which would end its lock. */
const heldConnections = new Set<object>()

const sqliteBusy = 5
const sqliteLocked = 6
const sqliteNotADatabase = 26

export function acquireBackendDatabaseLock(
  databasePath: string,
  { waitMs = 5000 }: { waitMs?: number } = {},
): BackendDatabaseLock {
  if (isInMemory(databasePath)) return { held: false, release: () => {} }

  const resolvedPath = resolveDatabasePath(databasePath)
  const lockPath = `${resolvedPath}.backend-lock`
  const connection = openSqliteConnection(lockPath, { busyTimeoutMs: waitMs })
  try {
    connection.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE')
  } catch (err) {
    connection.close()
    const code = sqliteResultCode(err)
    if (code === sqliteBusy || code === sqliteLocked) throw new BackendDatabaseOwnedError(resolvedPath)
    // Whoever takes this for damage to the database itself would throw good data away.
    if (code === sqliteNotADatabase) {
      throw new DataFolderError(`${lockPath} is damaged. It holds no data: delete it, and start again.`, { cause: err })
    }
    throw err
  }
  heldConnections.add(connection)
  const unprotect = protectOwnFiles([lockPath])
  return {
    held: true,
    release() {
      if (connection.isOpen) connection.close()
      heldConnections.delete(connection)
      unprotect()
    },
  }
}

/**
 * Whether a back end uses the database. It only looks, and never keeps others from taking the lock. A folder that is
 * just being deleted counts as unused.
 */
export function isBackendDatabaseLocked(databasePath: string): boolean {
  const lockPath = `${resolveDatabasePath(databasePath)}.backend-lock`
  if (!existsSync(lockPath)) return false
  let connection: ReturnType<typeof openSqliteConnection> | undefined
  try {
    connection = openSqliteConnection(lockPath, { busyTimeoutMs: 0, readOnly: true })
    connection.prepare('SELECT 1 FROM sqlite_schema').get()
    return false
  } catch (err) {
    return sqliteResultCode(err) === sqliteBusy
  } finally {
    connection?.close()
  }
}

/** The real path of a database file, which may not exist yet: the same for every way to name it. */
function resolveDatabasePath(path: string): string {
  const absolute = resolve(path)
  const real = ifPresent(() => realpathSync(absolute))
  if (real) return real
  const linkTarget = ifPresent(() => readlinkSync(absolute))
  if (linkTarget) return resolveDatabasePath(resolve(dirname(absolute), linkTarget))
  const folder = dirname(absolute)
  return join(ifPresent(() => realpathSync(folder)) ?? folder, basename(absolute))
}

function ifPresent(read: () => string): string | null {
  try {
    return read()
  } catch (err) {
    const { code } = err as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'EINVAL') return null
    throw err
  }
}
