/*
 * Opens the app's database on a file in a temporary folder, with a second connection to the same
 * file, so that a test can act through one and check or plant rows through the other.
 */
import { join } from 'node:path'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openAppDatabase, type AppDatabase, type AppDatabaseOptions } from '#backend/storage/app-database.ts'
import { openSqliteConnection, type SqliteRow, type SqliteValue } from '#backend/storage/sqlite.ts'

/** A database file for one test. A second connection sees what is stored, and can store anything. */
export interface TestDatabase extends Disposable {
  database: AppDatabase
  warnings: string[]
  sql: (statement: string, ...values: SqliteValue[]) => SqliteRow[]
  addTasks(...ids: string[]): void
  addSessions(...ids: string[]): void
  /** The number of rows of each table that has some. */
  countRows(): Record<string, number>
}

/**
 * Added tasks share this time, so lists sorted by created_at and then id come out in id order.
 */
const at = '2026-01-01T00:00:00.000Z'

export function openTestDatabase({ linkRules }: Pick<AppDatabaseOptions, 'linkRules'> = {}): TestDatabase {
  const folder = temporaryFolder()
  const path = join(folder.path, 'app.db')
  const warnings: string[] = []
  const database = openAppDatabase(path, { warn: (message) => warnings.push(message), linkRules })
  // SQLite enforces foreign keys per connection, so this one has to ask for it too.
  const connection = openSqliteConnection(path, { enableForeignKeyConstraints: true })
  const sql = (statement: string, ...values: SqliteValue[]) => connection.prepare(statement).all(...values)

  return {
    database,
    warnings,
    sql,
    addTasks(...ids) {
      for (const id of ids)
        sql('INSERT INTO tasks (id, name, created_at, updated_at) VALUES (?, ?, ?, ?)', id, id, at, at)
    },
    addSessions(...ids) {
      for (const id of ids)
        database.saveSessionMetadata({ id, adapterId: 'agent', createdAt: at, lastActiveAt: at, label: id })
    },
    countRows() {
      const tables = sql(`SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite_%'`)
      // A table name can't be a bound parameter, so it is quoted into the statement.
      const counts = tables.map(({ name }) => [name, sql(`SELECT count(*) AS rows FROM "${String(name)}"`)[0]!.rows])
      const fixed = ['migrations', 'profile_stamp']
      // Counts of tasks 2, links 0 and migrations 5 give { tasks: 2 }.
      return Object.fromEntries(counts.filter(([name, rows]) => rows !== 0 && !fixed.includes(String(name))))
    },
    [Symbol.dispose]() {
      // Windows refuses to delete open files, so both connections close before the folder is
      // disposed of.
      connection.close()
      database.close()
      folder[Symbol.dispose]()
    },
  }
}
