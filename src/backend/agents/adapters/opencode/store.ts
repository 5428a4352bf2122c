import { statSync } from 'node:fs'
import type { DatabaseSync, SQLInputValue } from 'node:sqlite'
import type { JsonRecord } from '#common/json/read.ts'
import { openAgentDatabase } from '../shared/agent-database.ts'

/** One of OpenCode's databases, for the length of a read. Its tables differ from version to version. */
export interface Store {
  /** Whether the table is there, with these columns. */
  has(table: string, ...columns: string[]): boolean
  all(sql: string, ...values: SQLInputValue[]): JsonRecord[]
  /** Answers row by row. A caller who doesn't want all rows has to leave the loop, which ends the query. */
  each(sql: string, ...values: SQLInputValue[]): IteratorObject<JsonRecord>
}

interface Connection {
  db: DatabaseSync
  /** Identifies the database file: it changes once the database was deleted and made anew, or put back from a copy. */
  file: string
  /** The columns of each table that was asked for, as of `schemaVersion`. */
  columns: Map<string, Set<unknown>>
  schemaVersion?: unknown
  isInUse: boolean
  idleTimer?: NodeJS.Timeout
}

const idleMs = 5000

const connections = new Map<string, Connection>()

/** The result of `read`; undefined when the database cannot be used, or the read fails. */
export function readStore<Result>(path: string, read: (store: Store) => Result): Result | undefined {
  let cached = connections.get(path)
  let connection: Connection
  try {
    const { dev, ino } = statSync(path)
    const file = `${dev}:${ino}`
    if (cached && !cached.isInUse && cached.file !== file) {
      close(path, cached)
      cached = undefined
    }
    connection =
      cached && !cached.isInUse ? cached : { db: openAgentDatabase(path), file, columns: new Map(), isInUse: false }
  } catch {
    return undefined
  }
  if (!cached) connections.set(path, connection)
  clearTimeout(connection.idleTimer)
  connection.isInUse = true
  try {
    const result = readIn(connection, read)
    if (connections.get(path) !== connection) close(path, connection)
    else connection.idleTimer = setTimeout(() => close(path, connection), idleMs).unref()
    return result
  } catch {
    close(path, connection)
    return undefined
  } finally {
    connection.isInUse = false
  }
}

function readIn<Result>(connection: Connection, read: (store: Store) => Result): Result {
  const { db, columns } = connection
  const all: Store['all'] = (sql, ...values) => db.prepare(sql).all(...values)
  // All queries of a read see the same moment, also while OpenCode writes.
  db.exec('BEGIN')
  const schemaVersion = all('PRAGMA schema_version')[0]?.schema_version
  if (schemaVersion !== connection.schemaVersion) columns.clear()
  connection.schemaVersion = schemaVersion
  const result = read({
    all,
    each: (sql, ...values) => db.prepare(sql).iterate(...values) as IteratorObject<JsonRecord>,
    has(table, ...wanted) {
      const known =
        columns.get(table) ?? new Set(all('SELECT name FROM pragma_table_info(?)', table).map(({ name }) => name))
      columns.set(table, known)
      return known.size > 0 && wanted.every((column) => known.has(column))
    },
  })
  db.exec('COMMIT')
  return result
}

function close(path: string, connection: Connection): void {
  clearTimeout(connection.idleTimer)
  if (connections.get(path) === connection) connections.delete(path)
  if (connection.db.isOpen) connection.db.close()
}

export function closeStores(): void {
  for (const [path, connection] of connections) close(path, connection)
}
