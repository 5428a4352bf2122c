/*
 * Makes a data folder with a long history out of a single real task. A scripted agent first works
 * on the task in a scratch back end, which then archives it and shuts down. Each call to
 * fillDataFolder copies the two databases and multiplies the task's rows with SQL, giving each
 * copy ids of its own and earlier times. At the end the newest tasks are made active again and the
 * bookkeeping that depends on row numbers is rebuilt. The result owns the temporary folders, so
 * the caller has to dispose of it.
 */
import { cpSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openScratchBackend } from '../kit/backend.ts'
import { temporaryFolder } from '../kit/folders.ts'
import { waitUntil } from '../kit/processes.ts'
import { createRepository } from '../kit/repositories.ts'
import { scriptedAgent } from '../kit/scripted-agent.ts'
import { welcomedSettings } from '../kit/welcomed-profile.ts'

const adapterId = 'custom:scripted'
const minutesBetweenTasks = 80
/**
 * The length of the leading part of a mark that is replaced by a copy's number. Marks need at
 * least this many characters, and the rest of each stays as it was.
 */
const marked = 8

/** One task that an agent has worked on to its end, and data folders that hold it thousands of times. */
export async function finishTask() {
  // If a step below throws, this stack removes what was made so far. On success its contents are
  // moved to the result.
  using made = new DisposableStack()
  const folder = made.use(temporaryFolder()).path
  const repository = made.use(await createRepository())
  const { command, args } = made.use(scriptedAgent())
  const root = openScratchBackend(folder, createRecordingLogger().logger)
  const { settingsWriter, db } = root
  const agents = [{ id: 'scripted', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  const settings = { ...welcomedSettings, [customAgentsKey]: JSON.stringify(agents) }
  for (const [key, value] of Object.entries(settings)) settingsWriter.set(key, value)
  settingsWriter.set('defaultWorktreeRoot', JSON.stringify(join(folder, 'worktrees')))
  settingsWriter.set('defaultTasksRoot', JSON.stringify(join(folder, 'tasks')))
  const { id: repoId, path: repoPath } = await root.catalog.registerRepo({ path: repository.path, name: 'shop' })
  await root.catalog.trustLocations([{ kind: 'repo', id: repoId }])

  const repos = [{ strategy: 'new-branch', repoId, repoPath } as const]
  const launch = await root.launcher.launch({ adapterId, prompt: 'edit README.md\nsay It is done.', repos })
  const session = await launch.session
  if (session.kind !== 'started') throw new Error(`The launch ended as ${session.kind}`)
  await waitUntil(() => root.agent.findSessionRecord(session.sessionId)?.state === 'unread', { what: 'the agent' })
  const taskId = db.getLiveTaskIds()[0]!
  // The pull request number has eight digits so that it can serve as a mark itself, which gives
  // each copy's link another address.
  const url = 'https://github.com/ada/shop/pull/12345678'
  db.attachTaskLink(taskId, { url, kind: 'pr', provider: 'github', snapshot: { identifier: '1', state: 'open' } })
  await root.tasks.archiveTasks([taskId], { deleteWorktrees: true, confirmed: true, untilCleaned: true })
  // The insights are brought up to date while the back end still runs, because their database is
  // copied along with the other.
  await root.insights.refresh()
  const { worktreeEntries, links } = db.getTaskSummary(taskId)!
  const notes = db.getTask(taskId)!.contextItems
  // Copies take over whatever state the task is in, so one that still had a worktree would be
  // multiplied into thousands that claim one.
  if (!worktreeEntries[0]?.goneAt) throw new Error('The task still has its worktree.')
  await root.shutdown({ endSessions: true })

  const [{ worktreeId, branch }] = worktreeEntries as [(typeof worktreeEntries)[number]]
  const ids = [taskId, session.sessionId, worktreeId, branch!, ...notes.map(({ id }) => id)]
  // Everything that identifies this task's rows: the ids of task, session, worktree, notes and
  // links, the branch name and the pull request number. A row is copied if one of its text columns
  // contains any of them.
  const marks = [...ids, ...linkIdsOf(join(folder, 'data/app.db')), '12345678']
  if (links.length !== 1) throw new Error('The task has no link.')
  // Ownership passes to the returned object here. Without the move, the folders would be deleted
  // as this function returns.
  const owned = made.move()
  return {
    repoPath,
    repoId,
    adapterId,
    /** The newest `open` tasks are still being worked on; answers their ids. */
    fillDataFolder(dataDir: string, { open, archived }: { open: number; archived: number }): string[] {
      mkdirSync(dataDir, { recursive: true })
      for (const name of ['app.db', 'insights.db']) {
        // What a killed server had not taken over yet belongs to another database.
        for (const rest of ['-wal', '-shm']) rmSync(join(dataDir, name + rest), { force: true })
        cpSync(join(folder, 'data', name), join(dataDir, name))
      }
      // The original counts as one of the tasks. With 20 open and 980 archived, 999 copies are
      // added to it.
      multiply(join(dataDir, 'app.db'), marks, open + archived - 1)
      multiply(join(dataDir, 'insights.db'), marks, open + archived - 1)
      return reopen(dataDir, open)
    },
    [Symbol.dispose]: () => owned.dispose(),
  }
}

function linkIdsOf(path: string): string[] {
  const db = new DatabaseSync(path)
  const rows = db.prepare('SELECT id FROM links UNION ALL SELECT id FROM task_links').all() as { id: string }[]
  db.close()
  return rows.map(({ id }) => id)
}

/** Writes every row that names one of the marks again and again, each time with others and somewhat older. */
function multiply(path: string, marks: readonly string[], times: number): void {
  // Tables are filled in the order in which they are listed, so a copied row may refer to one that
  // does not exist yet. Enforced foreign keys would reject it.
  const db = new DatabaseSync(path, { enableForeignKeyConstraints: false })
  db.exec('PRAGMA synchronous = OFF; BEGIN')
  const tables = db.prepare(`SELECT name FROM sqlite_master WHERE type = 'table' AND sql LIKE '%STRICT%'`).all()
  for (const { name } of tables as { name: string }[]) {
    const columns = (db.prepare(`PRAGMA table_info("${name}")`).all() as { name: string; type: string; pk: number }[])
      // A number of its own, which the database gives.
      .filter((column) => !(column.name === 'id' && column.type === 'INTEGER'))
    const texts = columns.filter(({ type }) => type === 'TEXT').map((column) => `"${column.name}"`)
    // Keeps the marks that this table really contains, which keeps the generated SQL short. A
    // table without text columns yields none.
    const named = marks.filter((mark) => {
      const isNamed = texts.map((column) => `instr(${column}, '${mark}') > 0`).join(' OR ')
      return texts.length > 0 && db.prepare(`SELECT 1 FROM "${name}" WHERE ${isNamed} LIMIT 1`).get()
    })
    // What agents have left is tidied up soon after their end.
    const isPassing = name.startsWith('keeper_') || name === 'begun_work'
    // Without a mark there is nothing to copy, and the condition below would be empty.
    if (named.length === 0 || name === 'session_update_index' || isPassing) continue
    const condition = texts.flatMap((column) => named.map((mark) => `instr(${column}, '${mark}') > 0`)).join(' OR ')
    // Builds one SQL expression for each column, in the order of the column list of the INSERT.
    // The variable nr is the number of the copy.
    const copied = columns.map(({ name: column, type }) => {
      if (type === 'TEXT' && /(^|_)at$/.test(column)) {
        // Copy 3 is moved back by 240 minutes. The format is the one that toISOString writes, so
        // moved and original times still sort together as text.
        return `strftime('%Y-%m-%dT%H:%M:%fZ', "${column}", (-${minutesBetweenTasks} * nr) || ' minutes')`
      }
      // The same step for times kept as numbers, in milliseconds: 4,800,000 for each copy.
      if (type === 'INTEGER' && /(^|_)at$/.test(column)) return `"${column}" - ${minutesBetweenTasks * 60_000} * nr`
      if (type !== 'TEXT') return `"${column}"`
      // Nests one replace for each mark. In copy 1 an id that begins with a1b2c3d4 begins with
      // 00000001 instead, in whichever table or JSON text it occurs, so the copied rows still
      // refer to one another.
      return named.reduce(
        (value, mark) => `replace(${value}, '${mark}', printf('%08x', nr) || '${mark.slice(marked)}')`,
        `"${column}"`,
      )
    })
    // The matching rows are set aside first, so the INSERT does not read rows that it has just
    // added. Joined without a condition to the numbers from 1 to the wanted count, each of them is
    // written once for each number.
    db.exec(`
      CREATE TEMP TABLE finished AS SELECT * FROM main."${name}" WHERE ${condition};
      INSERT INTO main."${name}" (${columns.map((column) => `"${column.name}"`).join(', ')})
        WITH RECURSIVE numbers (nr) AS (SELECT 1 UNION ALL SELECT nr + 1 FROM numbers WHERE nr < ${times})
        SELECT ${copied.join(', ')} FROM numbers, finished;
      DROP TABLE finished;`)
  }
  db.exec('COMMIT')
  db.close()
}

function reopen(dataDir: string, open: number): string[] {
  const db = new DatabaseSync(join(dataDir, 'app.db'), { enableForeignKeyConstraints: false })
  // Copies are older than the original, so the newest tasks are the original and the first copies.
  // Copied session updates got new row numbers from the database, so the fingerprint is kept up to
  // its slash and the rest rebuilt from the log id and the highest update id. ANALYZE then gathers
  // statistics for the query planner, since the tables have grown so much.
  db.exec(`
    ATTACH '${join(dataDir, 'insights.db')}' AS insights;
    UPDATE tasks SET status = 'active', archived_at = NULL
      WHERE id IN (SELECT id FROM tasks ORDER BY created_at DESC LIMIT ${open});
    UPDATE insights.collect_state SET fingerprint = substr(fingerprint, 1, instr(fingerprint, '/')) || (
      SELECT coalesce(log_id, '') || ':' || (SELECT max(id) FROM session_updates WHERE session_id = logs.session_id)
      FROM session_logs AS logs WHERE logs.session_id = collect_state.session_id);
    UPDATE insights.meta SET value = '0' WHERE key = 'backfill_pending';
    DETACH insights;
    ANALYZE`)
  // The ids come back in the order of the ids themselves, not by age.
  const opened = db.prepare(`SELECT id FROM tasks WHERE status = 'active' ORDER BY id`).all() as { id: string }[]
  db.close()
  return opened.map(({ id }) => id)
}
