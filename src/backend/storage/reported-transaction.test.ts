/*
 * Runs changes against an in-memory SQLite database and compares what the two collectors report
 * about them. The listeners of the setup all push into `heard`, so one array shows content and
 * order together: a Set is a report of catalog families, a plain array one of changed tasks, `{
 * folded }` one of folds. Each test starts with fresh tables, in which the tasks 'a' and 'b' share
 * link 1.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { createReportedTransaction, type ReportedTransaction } from './reported-transaction.ts'
import { openSqliteDatabase, type SqliteConnection } from './sqlite.ts'

let db: SqliteConnection
let reported: ReportedTransaction
let heard: unknown[]
let warnings: string[]

beforeEach(() => {
  const database = openSqliteDatabase({
    path: ':memory:',
    enableForeignKeyConstraints: true,
    migrations: [
      {
        name: 'tables',
        sql: `CREATE TABLE tasks (id TEXT PRIMARY KEY, name TEXT, seen INTEGER);
              CREATE TABLE links (id INTEGER PRIMARY KEY, state TEXT);
              CREATE TABLE task_links (task_id TEXT, link_id INTEGER, hidden INTEGER NOT NULL DEFAULT 0);
              INSERT INTO tasks VALUES ('a', NULL, 0), ('b', 'B', 0);
              INSERT INTO links VALUES (1, 'open');
              INSERT INTO task_links VALUES ('a', 1, 0), ('b', 1, 0);`,
      },
    ],
  })
  db = database.db
  heard = []
  warnings = []
  reported = createReportedTransaction(database, (message) => warnings.push(message))
  const { catalog, taskRows } = reported
  taskRows.watch({ table: 'tasks', ignored: ['seen'], taskIds: (row) => `SELECT ${row}.id` })
  // One link can belong to several tasks, so they are looked up in `task_links`: a new state of
  // link 1 yields 'a' and 'b'.
  taskRows.watch({
    table: 'links',
    watched: ['state'],
    updatesOnly: true,
    taskIds: (row) => `SELECT task_id FROM task_links WHERE link_id = ${row}.id`,
  })
  // A row with `hidden` = 1 counts as not there, so inserting one changes no task.
  taskRows.watch({
    table: 'task_links',
    taskIds: (row) => `SELECT ${row}.task_id`,
    presentWhen: (row) => `${row}.hidden = 0`,
  })
  catalog.setListener((families) => heard.push(families))
  taskRows.setListener((taskIds) => heard.push(taskIds))
  taskRows.setFoldListener((taskIds) => heard.push({ folded: taskIds }))
})

describe('after a commit', () => {
  test('catalog families come first, then the callbacks, then the tasks; each once', () => {
    const { transaction, catalog } = reported
    transaction(() => {
      db.exec(`UPDATE tasks SET name = 'A' WHERE id = 'a'`)
      // The inner call joins the outer transaction, so what it marks waits for the outer commit,
      // and 'repos', marked twice, is reported once.
      transaction(() => {
        catalog.mark('repos')
        catalog.afterCommit(() => heard.push('first'))
      })
      catalog.mark('projects')
      catalog.mark('repos')
      catalog.afterCommit(() => heard.push('second'))
      expect(heard).toEqual([])
    })
    expect(heard).toEqual([new Set(['repos', 'projects']), 'first', 'second', ['a']])
  })

  test('a failing listener or callback neither fails the transaction nor stops the others', () => {
    const { transaction, catalog, taskRows } = reported
    const fail = () => {
      throw new Error('no')
    }
    catalog.setListener(fail)
    taskRows.setListener(fail)
    const result = transaction(() => {
      catalog.mark('repos')
      catalog.afterCommit(fail)
      catalog.afterCommit(() => heard.push('still'))
      db.exec(`UPDATE tasks SET name = 'A'`)
      return 'kept'
    })
    // The three warnings come from the catalog listener, the failing callback and the task
    // listener.
    expect([result, heard, warnings.length]).toEqual(['kept', ['still'], 3])
  })

  test('a callback whose own transaction fails leaves the reports of the first', () => {
    const { transaction, catalog } = reported
    transaction(() => {
      db.exec(`UPDATE tasks SET name = 'A' WHERE id = 'a'`)
      // This runs after the outer commit. Its failure discards what its own transaction collected,
      // so 'b' must not show up, while the report for 'a' was set aside before any callback ran.
      catalog.afterCommit(() =>
        transaction(() => {
          db.exec(`UPDATE tasks SET name = 'X' WHERE id = 'b'`)
          throw new Error('no')
        }),
      )
    })
    expect(heard).toEqual([['a']])
  })
})

test('a transaction that failed reports nothing, also not with the next one', () => {
  const { transaction, catalog } = reported
  // Each kind of report is waiting when the throw comes: a family, a callback and a changed task.
  // Leftovers would show up in the report of the next transaction, which must hold 'projects'
  // alone.
  const failing = () => {
    catalog.mark('repos')
    catalog.afterCommit(() => heard.push('never'))
    db.exec(`UPDATE tasks SET name = 'A' WHERE id = 'a'`)
    throw new Error('no')
  }
  expect(() => transaction(failing)).toThrow('no')
  transaction(() => catalog.mark('projects'))
  expect(heard).toEqual([new Set(['projects'])])
})

test('outside of a transaction a callback runs and a mark is reported at once, a changed task right after', async () => {
  const { catalog } = reported
  catalog.afterCommit(() => heard.push('now'))
  catalog.mark('repos')
  db.exec(`UPDATE tasks SET name = 'A' WHERE id = 'a'`)
  expect(heard).toEqual(['now', new Set(['repos'])])
  // There is no commit to hang the task report on, so it comes a microtask later; one awaited
  // promise is enough to see it.
  await Promise.resolve()
  expect(heard.at(-1)).toEqual(['a'])
})

// `changed` lists the tasks of the one expected report; an empty list means no report at all. A
// moved row counts for its old and its new task: when both links are set to 'b', the row of 'a'
// brings in 'a' and 'b', and the row of 'b' changes nothing.
test.each([
  { name: 'a column set to what it held', sql: `UPDATE tasks SET name = NULL WHERE id = 'a'`, changed: [] },
  { name: 'an ignored column', sql: 'UPDATE tasks SET seen = 1', changed: [] },
  { name: 'a watched column of a row that tasks share', sql: `UPDATE links SET state = 'closed'`, changed: ['a', 'b'] },
  {
    name: 'an inserted row of a table watched for updates only',
    sql: `INSERT INTO links VALUES (2, 'x')`,
    changed: [],
  },
  { name: 'a row that moves between tasks', sql: `UPDATE task_links SET task_id = 'b'`, changed: ['a', 'b'] },
  {
    name: 'an upsert',
    sql: `INSERT INTO tasks VALUES ('b', 'x', 0) ON CONFLICT DO UPDATE SET name = 'x'`,
    changed: ['b'],
  },
  {
    name: 'inserted rows that do not count',
    sql: `INSERT INTO task_links VALUES ('a', 1, 1), ('b', 1, 0)`,
    changed: ['b'],
  },
  { name: 'a deleted row', sql: `DELETE FROM tasks WHERE id = 'b'`, changed: ['b'] },
])('changed tasks: $name', ({ sql, changed }) => {
  reported.transaction(() => db.exec(sql))
  expect(heard).toEqual(changed.length > 0 ? [changed] : [])
})

describe('held and quiet changes', () => {
  test('a deferral gives one report at its end, also when its work fails', async () => {
    const { transaction, taskRows } = reported
    const rename = (id: string) =>
      transaction(() => db.prepare('UPDATE tasks SET name = ? WHERE id = ?').run(`${id}!`, id))
    // Both renames commit on their own while the deferral is open, the second after an await, and
    // still nothing is heard until the work ends.
    const work = taskRows.defer(async () => {
      rename('a')
      await Promise.resolve()
      rename('b')
      expect(heard).toEqual([])
      throw new Error('no')
    })
    await expect(work).rejects.toThrow('no')
    expect(heard).toEqual([['a', 'b']])
  })

  test('a flush lets out what is held so far', async () => {
    const { transaction, taskRows } = reported
    await taskRows.defer(async (held) => {
      transaction(() => db.exec(`UPDATE tasks SET name = 'A' WHERE id = 'a'`))
      // What is let out here is not repeated at the end, where the list is still the same.
      held.flush()
      expect(heard).toEqual([['a']])
    })
    expect(heard).toEqual([['a']])
  })

  test('a fold is reported unless the resources of its task were announced meanwhile', async () => {
    const { transaction, taskRows } = reported
    await taskRows.defer(async () => {
      // Folds of both tasks are recorded first; the announcement for 'a' then makes its fold
      // needless, and 'b' alone is left.
      transaction(() => ['a', 'b'].forEach(taskRows.recordFolded))
      taskRows.noteResourcesAnnounced('a')
    })
    expect(heard).toEqual([{ folded: ['b'] }])
  })

  test('a quiet run reports nothing', () => {
    reported.transaction(() => reported.taskRows.quietly(() => db.exec(`UPDATE tasks SET name = 'A'`)))
    expect(heard).toEqual([])
  })
})
