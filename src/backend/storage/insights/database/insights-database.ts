import { LruCache } from '#common/collections/lru-cache.ts'
import { releaseFreePages } from '#backend/storage/free-pages.ts'
import {
  openSqliteDatabase,
  type SqliteConnection,
  type SqliteRow,
  type SqliteStatement,
  type SqliteValue,
} from '#backend/storage/sqlite.ts'
import { insightsMigrations } from './migrations.ts'

/** The file's name in a profile's data folder, where it lies beside the application database. */
export const insightsFileName = 'insights.db'

/**
 * The database of what agents did, in a form that can be counted. `Row` describes the columns of a statement; nothing
 * checks it.
 */
export interface InsightsDatabase {
  all<Row = SqliteRow>(sql: string, parameters?: SqliteValue[]): Row[]
  get<Row = SqliteRow>(sql: string, parameters?: SqliteValue[]): Row | undefined
  run(sql: string, parameters?: SqliteValue[]): { changes: number }
  /** Runs `fn` in a transaction; a nested call joins the outer one. */
  transaction<T>(fn: () => T): T
  /** Runs a script of any number of statements. */
  exec(script: string): void
  /** Gives some of the free pages back to the disk; true when there are more. */
  releaseFreePages(): boolean
  close(): void
}

const journalSizeLimitBytes = 16 * 1024 * 1024
const incrementalVacuum = 2
/**
 * Bounds the cache of prepared statements. Metric queries differ by what is asked for, so there is no limit to their
 * number.
 */
const maxPreparedStatements = 300

export function openInsightsDatabase(path: string): InsightsDatabase {
  const database = openSqliteDatabase({ path, migrations: insightsMigrations, enableForeignKeyConstraints: false })
  const { db } = database
  db.exec(`PRAGMA journal_size_limit = ${journalSizeLimitBytes}`)
  releaseSpaceInSteps(db)

  const statements = new LruCache<string, SqliteStatement<never>>({ maxEntries: maxPreparedStatements })
  function prepare<Row>(sql: string): SqliteStatement<Row> {
    const known = statements.get(sql)
    if (known) return known
    const statement = db.prepare<Row>(sql)
    statements.set(sql, statement as SqliteStatement<never>)
    return statement
  }

  return {
    all: <Row>(sql: string, parameters: SqliteValue[] = []) => prepare<Row>(sql).all(...parameters),
    get: <Row>(sql: string, parameters: SqliteValue[] = []) => prepare<Row>(sql).get(...parameters),
    run: (sql, parameters = []) => ({ changes: Number(prepare(sql).run(...parameters).changes) }),
    transaction: (fn) => database.transaction(fn),
    exec: (script) => db.exec(script),
    releaseFreePages: () => releaseFreePages(db),
    close: () => database.close(),
  }
}

/**
 * Lets the file give its free pages back in steps. A file of an older version must be rewritten for that once, and the
 * start waits for it, so this is only done when much of the file is free.
 */
function releaseSpaceInSteps(db: SqliteConnection): void {
  try {
    const read = (name: string) => Number(Object.values(db.prepare(`PRAGMA ${name}`).get()!)[0])
    const isWorthIt = read('freelist_count') > read('page_count') / 4
    if (read('auto_vacuum') !== incrementalVacuum && isWorthIt) db.exec('PRAGMA auto_vacuum = INCREMENTAL; VACUUM')
  } catch {
    // A full disk, for one. The file works without it, and the next start tries again.
  }
}
