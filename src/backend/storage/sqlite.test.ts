/*
 * Checks what opening a database does to a file and its statistics, and how nested, failed and
 * foreign transactions end. Several tests open the same path twice, with the first connection
 * leaving a state that the second must repair or respect. The `open` helper turns foreign keys on
 * and by default passes no migrations, so such a second opening adds no tables of its own.
 */
import { chmodSync, mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { openSqliteConnection, openSqliteDatabase, type SqliteDatabase, type SqliteMigration } from './sqlite.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-sqlite-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

const open = (path: string, migrations: SqliteMigration[] = []) =>
  openSqliteDatabase({ path, migrations, enableForeignKeyConstraints: true })

const pragma = ({ db }: SqliteDatabase, name: string) => Object.values(db.prepare(`PRAGMA ${name}`).get() ?? {})[0]

describe('opening', () => {
  test('a file gets a write-ahead journal, memory keeps its own; both wait for locks', () => {
    const file = open(join(folder, 'a.db'))
    expect(['journal_mode', 'synchronous', 'foreign_keys'].map((name) => pragma(file, name))).toEqual(['wal', 1, 1])
    expect(pragma(file, 'busy_timeout')).toBeGreaterThan(0)
    const memory = open(':memory:')
    expect(pragma(memory, 'journal_mode')).toBe('memory')
    expect(pragma(memory, 'busy_timeout')).toBeGreaterThan(0)
    file.close()
    memory.close()
  })

  test.skipIf(process.platform === 'win32')('nobody but the owner can read the files', () => {
    const path = join(folder, 'new', 'a.db')
    open(path, [{ name: 'one', sql: 'CREATE TABLE t (a)' }]).close()
    // Loosens the mode so that the next opening has something to narrow. That must happen before
    // SQLite creates the journal, which copies the mode of the main file.
    chmodSync(path, 0o644)
    const database = open(path)
    database.db.exec('INSERT INTO t VALUES (1)')
    // Read while the connection is open, since closing the last one removes the `-wal` file. The
    // mask leaves only the permission bits.
    const modes = ['', '/a.db', '/a.db-wal'].map((name) => statSync(join(folder, 'new') + name).mode & 0o777)
    expect(modes).toEqual([0o700, 0o600, 0o600])
    database.close()
  })

  test('tables that have grown since they were counted are counted anew, also after a kill', () => {
    const path = join(folder, 'a.db')
    // ANALYZE runs while the table has a single row, so the stored statistics are out of date once
    // the next statement adds 999 more.
    const { db } = open(path, [
      { name: 'one', sql: 'CREATE TABLE t (a); CREATE INDEX i ON t (a); INSERT INTO t VALUES (1); ANALYZE' },
    ])
    db.exec(
      'WITH RECURSIVE n (a) AS (SELECT 2 UNION ALL SELECT a + 1 FROM n WHERE a < 1000) INSERT INTO t SELECT a FROM n',
    )
    // Closes the bare connection, not the `SqliteDatabase`, whose `close` would count the tables
    // first. The new count must therefore come from the next opening.
    db.close()
    const database = open(path)
    // 1000 rows in the index, with one row on average for each distinct value.
    expect(database.db.prepare("SELECT stat FROM sqlite_stat1 WHERE tbl = 't'").get()).toEqual({ stat: '1000 1' })
    database.close()
  })

  test('the tables of a text index are not counted, as it would go through all of them once they are large', () => {
    const path = join(folder, 'a.db')
    const database = open(path, [
      { name: 'one', sql: 'CREATE TABLE t (a); CREATE VIRTUAL TABLE f USING fts5 (b); ANALYZE' },
    ])
    database.db.exec("INSERT INTO t VALUES (1); INSERT INTO f VALUES ('word'); ANALYZE")
    // This `close` deletes the counts of the index's own tables, which the explicit ANALYZE has
    // just made. The next opening finds a text index and counts nothing, so only the ordinary
    // tables remain listed.
    database.close()
    const { db } = open(path)
    expect(db.prepare('SELECT tbl FROM sqlite_stat1').all()).toEqual([{ tbl: 't' }, { tbl: 'migrations' }])
    db.close()
  })

  test('each migration runs once, a skipped one never, and a failing one leaves those before it', () => {
    const path = join(folder, 'a.db')
    const migrations = [
      { name: 'one', sql: 'CREATE TABLE t (a); INSERT INTO t VALUES (1)' },
      { name: 'two', sql: 'INSERT INTO t VALUES (2)', skipIf: 'SELECT 1 FROM t' },
    ]
    open(path, migrations).close()
    // The insert of 3 succeeds before the script fails, so its absence below shows that script and
    // note are rolled back together.
    expect(() => open(path, [...migrations, { name: 'three', sql: 'INSERT INTO t VALUES (3); nonsense' }])).toThrow(
      'nonsense',
    )
    // Without `skipIf`, `two` would now insert its row if skipping had not recorded it as applied.
    const database = open(
      path,
      migrations.map((one) => ({ ...one, skipIf: undefined })),
    )
    expect(database.db.prepare('SELECT a FROM t').all()).toEqual([{ a: 1 }])
    expect(database.db.prepare('SELECT name FROM migrations').all()).toEqual([{ name: 'one' }, { name: 'two' }])
    database.close()
  })

  test('a database in memory can start as a copy of another', () => {
    const original = open(':memory:', [{ name: 'one', sql: 'CREATE TABLE t (a); INSERT INTO t VALUES (1)' }])
    const copy = openSqliteDatabase({
      path: ':memory:',
      migrations: [],
      enableForeignKeyConstraints: true,
      image: original.db.serialize(),
    })
    expect(copy.db.prepare('SELECT a FROM t').get()).toEqual({ a: 1 })
  })
})

describe('transaction', () => {
  let database: SqliteDatabase
  const values = () =>
    database.db
      .prepare<{ a: number }>('SELECT a FROM t ORDER BY a')
      .all()
      .map(({ a }) => a)
  const insert = (a: number) => database.db.prepare('INSERT INTO t VALUES (?)').run(a)
  beforeEach(() => {
    // UNIQUE also lets `child` below refer to this column, as a foreign key needs a unique parent.
    database = open(join(folder, 'a.db'), [{ name: 'one', sql: 'CREATE TABLE t (a UNIQUE)' }])
  })
  afterEach(() => database.close())

  test('a nested failure undoes all unless the outer function catches it', () => {
    const { transaction } = database
    const nested = () =>
      transaction(() => {
        insert(2)
        throw new Error('no')
      })
    expect(() =>
      transaction(() => {
        insert(1)
        nested()
      }),
    ).toThrow('no')
    expect(values()).toEqual([])
    transaction(() => {
      insert(1)
      // A nested call has no savepoint. Once its error is caught here, the outer function returns
      // normally and commits the 2 that was inserted before the throw.
      expect(nested).toThrow('no')
    })
    expect(values()).toEqual([1, 2])
  })

  test('a commit that fails leaves no transaction open', () => {
    const { db, transaction } = database
    // A deferred constraint is checked at COMMIT, so the insert passes and the commit itself
    // throws. SQLite keeps the transaction open after that, and the wrapper has to roll it back.
    db.exec('CREATE TABLE child (a REFERENCES t (a) DEFERRABLE INITIALLY DEFERRED)')
    expect(() => transaction(() => db.exec('INSERT INTO child VALUES (99)'))).toThrow(/FOREIGN KEY/)
    expect(db.isTransaction).toBe(false)
  })

  test('a transaction that the database ended is not taken up again', () => {
    const { db, transaction } = database
    const result = transaction(() => {
      db.exec('ROLLBACK')
      // Run without this check, the insert would be committed on its own, outside any transaction.
      expect(() => transaction(() => insert(1))).toThrow('transaction was rolled back by the database')
      return 'done'
    })
    expect(result).toBe('done')
    expect(values()).toEqual([])
  })

  test('it joins a transaction that something else began', () => {
    // Begun past the wrapper, which then neither commits nor rolls back, so the ROLLBACK below
    // still undoes the insert.
    database.db.exec('BEGIN')
    database.transaction(() => insert(1))
    database.db.exec('ROLLBACK')
    expect(values()).toEqual([])
  })

  test('an immediate one keeps other writers out from its start', () => {
    const other = openSqliteConnection(join(folder, 'a.db'), { busyTimeoutMs: 1 })
    // The function writes nothing, so only the immediate start can hold the lock. The short
    // time-out makes the other connection give up at once.
    database.transaction(() => expect(() => other.exec('BEGIN IMMEDIATE')).toThrow(/locked/), { immediate: true })
    other.close()
  })
})
