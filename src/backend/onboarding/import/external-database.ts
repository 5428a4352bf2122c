import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync, type SQLInputValue } from 'node:sqlite'
import { pathToFileURL } from 'node:url'
import { codeOf } from '#backend/foundation/files/error-codes.ts'
import { sqliteResultCode } from '#backend/storage/sqlite.ts'

const failureTexts = {
  busy: 'The app is still using its data. Close it, then retry.',
  unreadable: 'The app data could not be read.',
}

/** Why another program's database can't be read. The message is for the person. */
export class ExternalDatabaseError extends Error {
  override name = 'ExternalDatabaseError'
  readonly kind: keyof typeof failureTexts

  constructor(kind: keyof typeof failureTexts, cause: unknown) {
    super(failureTexts[kind], { cause })
    this.kind = kind
  }
}

export type StoredValue = null | number | string | Uint8Array
export type StoredRow = Record<string, StoredValue>

/** The database of another program. Its statements only read. */
export interface ExternalDatabase extends Disposable {
  /** Rows of a query. Integers that don't fit into a number are rounded. */
  rows(sql: string, ...values: SQLInputValue[]): StoredRow[]
  /** The columns of a table; none when there is no such table. */
  columnsOf(table: string): ReadonlySet<string>
}

/**
 * Opens another program's database; nothing when there is no such file. It never waits while the owner holds it locked,
 * since that would block the event loop.
 */
export function openExternalDatabase(path: string): ExternalDatabase | undefined {
  const found = statSync(path, { throwIfNoEntry: false })
  if (!found) return undefined
  // Opening a pipe would wait for its other end.
  if (!found.isFile()) throw new ExternalDatabaseError('unreadable', new Error(`${path} is not a regular file`))
  try {
    return probe(path)
  } catch (err) {
    // A read-only connection leaves an empty log behind, so only one with content tells of an owner. A journal with
    // content holds what a half-written file lacks.
    if (hasContent(`${path}-wal`) || hasContent(`${path}-journal`)) throw new ExternalDatabaseError('busy', err)
  }
  const address = pathToFileURL(path)
  address.search = '?immutable=1'
  try {
    return probe(address)
  } catch (err) {
    throw new ExternalDatabaseError('unreadable', err)
  }
}

/** Closes the database also when the read fails. */
export function readExternalDatabase<T>(path: string, read: (database: ExternalDatabase) => T): T | undefined {
  using database = openExternalDatabase(path)
  return database && read(database)
}

const hasContent = (path: string) => (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 0

function probe(path: string | URL): ExternalDatabase {
  const db = new DatabaseSync(path, { readOnly: true, timeout: 0, readBigInts: true })
  try {
    db.prepare('SELECT count(*) FROM sqlite_master').get()
  } catch (err) {
    db.close()
    throw err
  }
  const rows: ExternalDatabase['rows'] = (sql, ...values) =>
    db
      .prepare(sql)
      .all(...values)
      .map((row) =>
        Object.fromEntries(
          Object.entries(row).map(([name, value]) => [name, typeof value === 'bigint' ? Number(value) : value]),
        ),
      )
  return {
    rows,
    columnsOf: (table) => new Set(rows('SELECT name FROM pragma_table_info(?)', table).map(({ name }) => String(name))),
    [Symbol.dispose]: () => db.close(),
  }
}

const isDatabaseName = (name: string) => /\.(?:db|sqlite3?)$/i.test(name)

/** The files of a folder that look like databases by their name. None when the folder can't be read. */
export function listDatabaseFiles(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter(isDatabaseName)
      .toSorted()
      .map((name) => join(folder, name))
  } catch {
    return []
  }
}

/**
 * The first database of the folder that has one of the tables; else the first of all. Other programs rename their files
 * more often than their tables.
 */
export function findDatabaseWith(folder: string, tables: readonly string[]): string | undefined {
  const files = listDatabaseFiles(folder)
  if (files.length < 2) return files[0]
  let failure: unknown
  for (const path of files) {
    try {
      if (readExternalDatabase(path, (db) => tables.some((table) => db.columnsOf(table).size > 0))) return path
    } catch (err) {
      failure ??= err
    }
  }
  if (failure) throw failure
  return files[0]
}

export type ExternalFailure = 'locked' | 'schema' | 'unreadable' | 'other'

const unreadableFileCodes = new Set(['EACCES', 'EPERM', 'EIO', 'EISDIR', 'ENOTDIR', 'ENOENT'])
const sqlite = { error: 1, permission: 3, busy: 5, locked: 6, io: 10, corrupt: 11, cannotOpen: 14, notDatabase: 26 }
const unreadableResults = new Set([sqlite.permission, sqlite.io, sqlite.corrupt, sqlite.cannotOpen, sqlite.notDatabase])

/** Why a read of another program's data failed, by the error and all of its causes. */
export function classifyExternalDatabaseError(err: unknown): ExternalFailure {
  const chain: unknown[] = []
  for (
    let each = err;
    each !== undefined && !chain.includes(each);
    each = each instanceof Error ? each.cause : undefined
  )
    chain.push(each)
  const some = (test: (error: unknown) => boolean) => chain.some(test)
  const says = (pattern: RegExp) => some((error) => error instanceof Error && pattern.test(error.message))
  const isOfKind = (kind: string) => some((error) => error instanceof ExternalDatabaseError && error.kind === kind)
  const results = chain.map((error) => sqliteResultCode(error))

  const isLocked = results.some((code) => code === sqlite.busy || code === sqlite.locked)
  if (isOfKind('busy') || isLocked || says(/database (?:table )?is locked/i)) return 'locked'
  const isSchema = some((error) => error instanceof SyntaxError) || results.includes(sqlite.error)
  if (isSchema || says(/no such (?:table|column)|has no column named/i)) return 'schema'
  const isUnreadable =
    results.some((code) => code !== null && unreadableResults.has(code)) ||
    some((error) => unreadableFileCodes.has(codeOf(error) ?? ''))
  if (isUnreadable || isOfKind('unreadable') || says(/unable to open|not a database|malformed|corrupt/i))
    return 'unreadable'
  return 'other'
}
