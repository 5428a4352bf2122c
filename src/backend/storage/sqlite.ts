import { chmodSync, closeSync, mkdirSync, openSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/**
 * The one door to SQLite: opens connections, applies migrations, runs transactions.
 *
 * A database file and its lock file must never be opened with `fs` while this process has a connection on them:
 * closing that handle silently drops the locks that SQLite holds on the file.
 */

export type SqliteValue = null | number | bigint | string | Uint8Array
export type SqliteRow = Record<string, SqliteValue>
/** Values for `?` in order, or one record for `:name`. */
export type SqliteParameters = SqliteValue[] | [named: Record<string, SqliteValue>]

export interface SqliteStatement<Row = SqliteRow> {
  get(...parameters: SqliteParameters): Row | undefined
  all(...parameters: SqliteParameters): Row[]
  iterate(...parameters: SqliteParameters): IterableIterator<Row>
  run(...parameters: SqliteParameters): { changes: number; lastInsertRowid: number }
  /**
   * Makes the statement answer rows as lists of values. Naming the members of a wide row costs more than finding the
   * row.
   */
  setReturnArrays(enabled: boolean): void
}

export interface SqliteConnection {
  readonly isOpen: boolean
  readonly isTransaction: boolean
  /** Runs a script of any number of statements. */
  exec(script: string): void
  /** Prepares a statement. `Row` describes its columns; nothing checks it at run time. */
  prepare<Row = SqliteRow>(sql: string): SqliteStatement<Row>
  /** Makes `fn` callable from SQL on this connection. */
  function(name: string, fn: (...args: SqliteValue[]) => SqliteValue): void
  serialize(): Uint8Array
  close(): void
}

export interface SqliteConnectionOptions {
  /** How long a statement waits for another connection's lock. */
  busyTimeoutMs?: number
  enableForeignKeyConstraints?: boolean
  readOnly?: boolean
}

export interface SqliteMigration {
  name: string
  sql: string
  /** When this query gives a row, the script is skipped and still counts as applied. */
  skipIf?: string
}

export interface TransactionOptions {
  /** Takes the write lock at the start, not at the first write. */
  immediate?: boolean
}

/** Runs a synchronous function in one transaction; a nested call joins the outer one. */
export type Transaction = <T>(fn: () => T, options?: TransactionOptions) => T

export interface SqliteDatabase {
  db: SqliteConnection
  transaction: Transaction
  close: () => void
}

export interface SqliteDatabaseOptions {
  path: string
  /** The migrations, applied in order, each exactly once in the life of the file. */
  migrations: readonly SqliteMigration[]
  enableForeignKeyConstraints: boolean
  /** The bytes of a serialized database, with which a `:memory:` database starts. */
  image?: Uint8Array
}

const defaultBusyTimeoutMs = 2000
/**
 * How often the sizes of tables are updated. SQLite plans queries by them: a table that was small when it was counted
 * would be searched row by row after it has grown.
 */
const countTablesEveryMs = 60 * 60_000
/** Analyses all tables, and not only those that this connection has read. */
const countAllTables = 'PRAGMA optimize = 0x10002'
/** Selects the tables in which full-text indexes keep their data. */
const ofTextIndexes = "SELECT name FROM pragma_table_list WHERE type = 'shadow'"

export function openSqliteConnection(path: string, options: SqliteConnectionOptions = {}): SqliteConnection {
  if (!options.readOnly && !isInMemory(path)) keepToOwner(path)
  const { busyTimeoutMs = defaultBusyTimeoutMs, enableForeignKeyConstraints = false, readOnly = false } = options
  // The time-out must stand before the first statement, or a reader elsewhere makes that statement fail at once.
  const db = new DatabaseSync(path, { timeout: busyTimeoutMs, enableForeignKeyConstraints, readOnly })
  return db as unknown as SqliteConnection
}

export function openSqliteDatabase(options: SqliteDatabaseOptions): SqliteDatabase {
  const { path, migrations, enableForeignKeyConstraints, image } = options
  const db = image ? openImage(image, options) : openSqliteConnection(path, { enableForeignKeyConstraints })
  try {
    // Only a file that is still empty takes the first: it can then give free pages back to the disk.
    if (!isInMemory(path)) {
      db.exec('PRAGMA auto_vacuum = INCREMENTAL; PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
    }
    const transaction = createTransaction(db)
    migrate(db, transaction, migrations)
    const counting = keepTablesCounted(db)
    const close = () => {
      clearInterval(counting)
      closeDatabase(db)
    }
    return { db, transaction, close }
  } catch (err) {
    db.close()
    throw err
  }
}

/** The primary SQLite result code of a failure, or null when SQLite did not raise it. */
export function sqliteResultCode(err: unknown): number | null {
  if (!(err instanceof Error) || !('errcode' in err) || typeof err.errcode !== 'number') return null
  return err.errcode & 0xff
}

export function isInMemory(path: string): boolean {
  return path === '' || path === ':memory:'
}

function openImage(image: Uint8Array, { path, enableForeignKeyConstraints }: SqliteDatabaseOptions): SqliteConnection {
  if (!isInMemory(path)) throw new Error(`A database image cannot stand in for the file ${path}`)
  const db = new DatabaseSync(path, { enableForeignKeyConstraints, timeout: defaultBusyTimeoutMs })
  db.deserialize(image)
  return db as unknown as SqliteConnection
}

/**
 * Makes a file readable for its owner only, because databases hold tokens and conversations. SQLite gives its journal
 * files the same mode.
 */
function keepToOwner(path: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found) createPrivateFile(path)
  else if (found.mode & 0o077 && process.platform !== 'win32') chmodSync(path, 0o600)
}

function createPrivateFile(path: string): void {
  try {
    // Exclusive creation: a file that appeared meanwhile may be in use by this process and must not be opened here.
    closeSync(openSync(path, 'wx', 0o600))
  } catch (err) {
    if ((err as NodeJS.ErrnoException).code !== 'EEXIST') throw err
  }
}

function createTransaction(db: SqliteConnection): Transaction {
  let running = false

  return (fn, options) => {
    if (running) {
      if (!db.isTransaction) throw new Error('transaction was rolled back by the database')
      return fn()
    }
    if (db.isTransaction) return fn()

    db.exec(options?.immediate ? 'BEGIN IMMEDIATE' : 'BEGIN')
    running = true
    try {
      const result = fn()
      if (db.isTransaction) db.exec('COMMIT')
      return result
    } catch (err) {
      rollBack(db)
      throw err
    } finally {
      running = false
    }
  }
}

function rollBack(db: SqliteConnection): void {
  try {
    if (db.isTransaction) db.exec('ROLLBACK')
  } catch {
    // The failure that led here is the one worth reporting.
  }
}

function migrate(db: SqliteConnection, transaction: Transaction, migrations: readonly SqliteMigration[]): void {
  db.exec(`CREATE TABLE IF NOT EXISTS migrations (
    id INTEGER PRIMARY KEY,
    name TEXT NOT NULL,
    applied_at TEXT NOT NULL DEFAULT (datetime('now'))
  )`)
  const findApplied = db.prepare('SELECT 1 FROM migrations WHERE name = ?')
  const noteApplied = db.prepare('INSERT INTO migrations (name) VALUES (?)')

  for (const { name, sql, skipIf } of migrations) {
    if (findApplied.get(name)) continue
    transaction(() => {
      if (!skipIf || !db.prepare(skipIf).get()) db.exec(sql)
      noteApplied.run(name)
    })
  }
}

function closeDatabase(db: SqliteConnection): void {
  if (!db.isOpen) return
  countTables(db)
  forgetCounts(db)
  db.close()
}

/**
 * Keeps SQLite's statistics about tables up to date, except in a database with full-text indexes. Such an index may be
 * small at one moment and huge at the next, and a connection that has counted it as small would go through all of it at
 * each change.
 */
function keepTablesCounted(db: SqliteConnection): NodeJS.Timeout | undefined {
  if (db.prepare(ofTextIndexes).get()) return undefined
  countTables(db, countAllTables)
  return setInterval(() => countTables(db), countTablesEveryMs).unref()
}

function forgetCounts(db: SqliteConnection): void {
  try {
    db.exec(`DELETE FROM sqlite_stat1 WHERE tbl IN (${ofTextIndexes})`)
  } catch {
    // No table was counted yet, or another connection holds the file.
  }
}

/** Updates SQLite's statistics about the tables that have changed much. They decide how tables are searched. */
function countTables(db: SqliteConnection, command = 'PRAGMA optimize'): void {
  try {
    if (db.isOpen) db.exec(command)
  } catch {
    // Another connection may hold the file. The next time will do.
  }
}
