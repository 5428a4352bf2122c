/*
 * Checks that everyday work on tasks never scans a whole table that gains rows with each task. The
 * test patches SQLite's statement methods to collect the SQL that runs while an agent is prompted,
 * one task is archived and another is deleted. It then asks the query planner about each collected
 * statement over a separate read-only connection. Recording has to start after the tasks are
 * prepared, or the setup's own statements would count as well.
 */
import { join } from 'node:path'
import { StatementSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { openTaskPage, scriptedAdapterId as adapterId, until } from './testing/task-page.ts'

/** Tables with a row, or more, for each task that ever existed. */
const growing = ['links', 'session_metadata', 'session_updates', 'task_files', 'task_links', 'task_worktrees', 'tasks', 'worktrees'] // prettier-ignore

/** Records the statements that are run from now on, in all databases. */
function recordStatements(): ReadonlySet<string> {
  const seen = new Set<string>()
  for (const name of ['all', 'get', 'run'] as const) {
    // The patch sits on the prototype, so a statement that was prepared earlier and is reused
    // later is recorded too.
    const real = StatementSync.prototype[name] as (...args: unknown[]) => unknown
    const recording = function (this: StatementSync, ...args: unknown[]) {
      // This is the text with its placeholders, so runs with different values make one entry.
      seen.add(this.sourceSQL)
      return real.apply(this, args)
    }
    Object.assign(StatementSync.prototype, { [name]: recording })
    onTestFinished(() => void Object.assign(StatementSync.prototype, { [name]: real }))
  }
  return seen
}

test('whoever works with an agent, and archives and deletes tasks, goes through no table that grows with the archive', async () => {
  const { root, app, record, prepare, prompts } = await openTaskPage()
  const [worked, deleted] = [await prepare('worked', { adapterId, prompt: 'Begin' }), await prepare('deleted')]
  await prompts(1)
  const statements = recordStatements()

  const session = root.agent.listSessions().find(({ taskId }) => taskId === worked.taskId)!
  await until(() => root.agent.findSessionRecord(session.id)?.state === 'unread')
  await root.handlers.agent.sendPrompt(session.id, 'Go on')
  await prompts(2)
  await until(() => root.agent.findSessionRecord(session.id)?.state === 'unread')
  const rosters = record('sessions-changed')
  await app.archiveTask(worked.taskId, { deleteWorktrees: true, confirmed: true })
  // The removal of the worktree can outlast the call, so its statements are awaited before
  // anything is examined.
  await until(() => rosters.length > 0 && root.db.getTaskSummary(worked.taskId)!.worktreeEntries[0]!.goneAt)
  await app.deleteTask(deleted.taskId, { deleteWorktrees: true, confirmed: true })

  const db = openSqliteConnection(join(root.dataDir, 'app.db'), { readOnly: true })
  onTestFinished(() => db.close())
  const partial = db.prepare<{ name: string }>(`
    SELECT name FROM sqlite_schema WHERE type = 'index' AND sql LIKE '% WHERE %'`)
  const ofSome = new Set(partial.all().map(({ name }) => name))
  const scansOf = (sql: string) => {
    const steps = db.prepare<{ detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all()
    return steps.filter(({ detail }) => {
      // "SCAN tasks USING INDEX x" gives the table tasks and the index x, while a "SEARCH tasks"
      // step doesn't match and passes. A scan of a partial index passes too, since it holds only
      // the rows that meet its WHERE.
      const [, table, index] = /^SCAN (\w+)(?: USING (?:COVERING )?INDEX (\w+))?/.exec(detail) ?? []
      return table && growing.includes(table) && !(index && ofSome.has(index))
    })
  }
  const whole = [...statements].filter((sql) => {
    try {
      return scansOf(sql).length > 0
    } catch {
      // It reads another database, or what only the connection itself has.
      return false
    }
  })
  // An empty recording would satisfy the next check without proving anything.
  expect(statements.size).toBeGreaterThan(50)
  expect(whole).toEqual([])
})
