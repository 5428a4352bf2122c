/*
 * These tests run the insights store against a real SQLite file in a temporary folder, and check
 * both what lands in the tables and which changes are reported. Small row builders fill in the
 * columns that a test does not care about. Tests that use the common fixture get their own
 * database, and it is closed when the test's scope ends. Reported changes pile up until they are
 * read, so a test reads them once after its setup to start from an empty list.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openInsightsDatabase } from '../database/insights-database.ts'
import { subagentRunRows } from '../folding/row-builders.ts'
import { newTurnRow } from '../folding/turns.ts'
import type { InsightsChange } from './changes.ts'
import { createInsightsStore } from './insights-store.ts'
import { dayMs, purgeHorizonDays } from './retention.ts'
import type { EventRow, SessionSummary, TaskRelationRow, TaskRow, ToolCallRow } from './rows.ts'

function openStore() {
  const folder = temporaryFolder()
  const database = openInsightsDatabase(join(folder.path, 'insights.db'))
  const changes: InsightsChange[] = []
  const store = createInsightsStore(database, (change) => changes.push(change))
  return {
    store,
    database,
    /** Answers the changes that were reported since the last call. */
    changes: () => changes.splice(0),
    // Takes the first column of each row, so a query should select just one. The order is only
    // sure where the SQL has an ORDER BY.
    column: (sql: string) => database.all(sql).map((row) => Object.values(row)[0]),
    [Symbol.dispose]() {
      // The database closes before its folder goes, since some platforms refuse to delete a file
      // that is still open.
      database.close()
      folder[Symbol.dispose]()
    },
  }
}

const turn = (key: number, from: number, to: number | null = null) => ({
  ...newTurnRow({ turnKey: key, at: from }),
  ended_at: to,
})
/**
 * The key comes from turn and time, so `call(1, 150)` gets `1:150`. Two calls of one turn at the
 * same time need keys of their own.
 */
const call = (turnKey: number | null, at: number | null, key = `${turnKey}:${at}`): ToolCallRow => ({
  turn_key: turnKey,
  at,
  call_key: key,
  subject: 'tool:Bash',
  kind: 'execute',
  status: 'completed',
  asked: 0,
  in_subagent: 0,
  path_key: null,
  result_chars: null,
})
/**
 * Has no turn key, because events from a file are placed by time: the store looks for the turn
 * whose span holds `at`.
 */
const load = (at: number | null): EventRow => ({
  turn_key: null,
  at,
  kind: 'context_load',
  name: 'instructions',
  value: 10,
  outcome: null,
})

/**
 * Every summary is of the same session `s`, so a second write meets the rows of the first. The
 * session starts at 100, which is therefore the lower bound of a change that covers the whole
 * session.
 */
function summary(
  turns: SessionSummary['turns'],
  toolCalls: ToolCallRow[] = [],
  taskId: string | null = null,
): SessionSummary {
  const session = {
    session_id: 's',
    task_id: taskId,
    started_at: 100,
    adapter_id: 'agent',
    repo_id: null,
    created_at: null,
    strategy: null,
    origin: null,
    source: 'log',
  }
  return { session, turns, toolCalls, blocks: [], requests: [], events: [], runs: [] }
}

test('a sub-agent that an earlier turn started stays with that turn', () => {
  using fixture = openStore()
  const turns = [turn(1, 100, 200), turn(2, 300, 400)]
  const [run] = subagentRunRows(
    [
      {
        type: 'subagent_run',
        sessionId: 's',
        runKey: 'r',
        startedAt: 150,
        endedAt: 180,
        activeMs: 30,
        parentCallKey: 'c',
      },
    ],
    new Map([['c', 1]]),
    turns,
  )
  fixture.store.replaceSession({ ...summary(turns), runs: [run!] })
  // The run as a tail tells it, without the call that started it. Turn key and `approx` are then
  // taken from the stored row, while other columns such as `requests` come from the new one.
  const later = { ...run!, turn_key: null, approx: 1 as const, requests: 7 }
  fixture.store.replaceSessionTail('s', 2, { ...summary(turns.slice(1)), runs: [later] })
  expect(fixture.store.readSummaryRows('s')!.runs).toMatchObject([{ turn_key: 1, approx: 0, requests: 7 }])
})

test('a tail takes the place of the turns it begins with, and says which times changed', () => {
  using fixture = openStore()
  const { store, changes, column } = fixture
  store.replaceSession(summary([turn(1, 100, 200), turn(2, 300, 400)], [call(1, 150), call(2, 350)]), {
    fileEvents: [load(350)],
  })
  // The end is exclusive: the last time is 400, so the span ends at 401.
  expect(changes()).toEqual([{ kind: 'rows', from: 100, to: 401 }])

  const next = { ...turn(3, 700, 900), idle_before_ms: 250 }
  // The call at 150 belongs to turn 1, before the tail. It is not written again, but its time
  // still counts towards the reported span, which is why that begins at 150 and not at 300.
  expect(store.replaceSessionTail('s', 2, summary([turn(2, 300, 450), next], [call(1, 150), call(2, 360)]))).toBe(true)
  expect(changes()).toEqual([{ kind: 'rows', from: 150, to: 901 }])
  expect(column('SELECT ended_at FROM turns ORDER BY turn_key')).toEqual([200, 450, 900])
  expect(column('SELECT at FROM tool_calls ORDER BY at')).toEqual([150, 360])
  // What a file told stays, and belongs to the new turn of its time.
  expect(column('SELECT turn_key FROM events JOIN turns ON turns.id = turn_id')).toEqual([2])

  // The task of a session counts for all of its rows.
  store.replaceSessionTail('s', 4, summary([], [], 'task'))
  // No turn 4 is stored, so nothing is cut or added. The changed task alone makes the store report
  // the times of all stored rows, from 100 to 900.
  expect(changes()).toEqual([{ kind: 'rows', from: 100, to: 901 }])
  expect(column('SELECT count(*) FROM turns')).toEqual([3])
})

test('a row that belongs to no turn and has no time keeps a tail from being replaced', () => {
  using fixture = openStore()
  const { store, changes, column } = fixture
  store.replaceSession(summary([turn(1, 100, 200)], [call(null, null)]))
  changes()
  // Without a turn or a time, the call could lie on either side of the cut. The answer is false
  // before anything is deleted, so the turn still ends at 200 and no change is reported.
  expect(store.replaceSessionTail('s', 1, summary([turn(1, 100, 300)]))).toBe(false)
  expect([changes(), column('SELECT ended_at FROM turns')]).toEqual([[], [200]])
})

const task = (closedAt: number | null): TaskRow => ({
  task_id: 't',
  repo_id: null,
  adapter_id: null,
  created_at: 1,
  first_turn_at: 1,
  closed_at: closedAt,
  sessions: 1,
  turns: 1,
  agent_ms: 1,
  input_tokens: null,
  output_tokens: null,
  thought_tokens: null,
  cache_read_tokens: null,
  cache_write_tokens: null,
  cost_amount: null,
  cost_currency: null,
  approx: 0,
})

test('a task changes figures at the times of its closing', () => {
  using fixture = openStore()
  // Each step updates the task that the step before left, so a span covers the old and the new
  // state. Going from 50 to 80 gives 50 to 81, and an open task counts as time 0.
  const spans = [null, 50, 80, null].map((closedAt) => {
    fixture.store.upsertTask(task(closedAt))
    const [change] = fixture.changes()
    return change?.kind === 'rows' ? [change.from, change.to] : undefined
  })
  expect(spans).toEqual([
    [0, 1],
    [0, 51],
    [50, 81],
    [0, 81],
  ])
})

test('relations outlive the parent they name, and are reported only when they change', () => {
  using fixture = openStore()
  const { store, changes, database } = fixture
  const row = (id: string, parent: string | null = null, session: string | null = null): TaskRelationRow => ({
    task_id: id,
    parent_task_id: parent,
    created_from_task_id: null,
    relation: parent && 'subtask',
    created_by_session_id: session,
  })
  const parents = () =>
    Object.fromEntries(
      database
        .all<TaskRelationRow>('SELECT * FROM task_relations')
        .map((found) => [found.task_id, found.parent_task_id]),
    )

  // The second argument tells which tasks exist; here those are just the tasks that have a row in
  // the same call.
  const replaceRelations = (rows: TaskRelationRow[]) =>
    store.replaceTaskRelations(rows, (id) => rows.some(({ task_id: taskId }) => taskId === id))
  replaceRelations([row('child', 'parent'), row('made', null, 'session')])
  expect(changes()).toEqual([{ kind: 'task-role' }])
  replaceRelations([row('child', 'parent'), row('made', null, 'session')])
  expect(changes()).toEqual([])
  // The parent was deleted, and with it the link.
  replaceRelations([row('child'), row('made')])
  expect(parents()).toEqual({ child: 'parent' })
  replaceRelations([row('child'), row('parent')])
  // Now `parent` is there itself while `child` names no parent, so the link was really taken away
  // and is dropped.
  expect(parents()).toEqual({})

  replaceRelations([row('a', 'b'), row('b', 'c'), row('x', 'y')])
  store.replaceSession(summary([], [], 'a'))
  store.pruneTaskRelations()
  // Only `a` has a session, yet `b` to `c` stays too, as it continues the chain upwards from `a`.
  // Nothing ties `x` to a session, so its relation goes.
  expect(parents()).toEqual({ a: 'b', b: 'c' })
})

test('only what has a subject gets a new one', () => {
  using fixture = openStore()
  const { store, changes, column } = fixture
  store.replaceSession(summary([turn(1, 100)], [call(1, 1, 'a'), { ...call(1, 2, 'b'), subject: null }]))
  changes()
  store.relabelSubjects([{ sessionId: 's', calls: [['gone', 'execute:make']], blocks: [] }])
  // No stored call has the key `gone`, so nothing is found and nothing is reported.
  expect(changes()).toEqual([])
  store.relabelSubjects([{ sessionId: 's', calls: [['a', 'execute:make'], ['b', 'execute:make']], blocks: [] }]) // prettier-ignore
  expect([changes(), column('SELECT subject FROM tool_calls')]).toEqual([[{ kind: 'rows' }], ['execute:make', null]])
})

test('what is older than the days to keep, or than the floor, is purged batch by batch', () => {
  using fixture = openStore()
  const { store, changes, column } = fixture
  const now = 1000 * dayMs
  const horizon = purgeHorizonDays(30) * dayMs
  // One millisecond before the horizon. Turn 2 and its call lie exactly on the horizon and must
  // survive the first purge.
  const old = now - horizon - 1
  // More than a batch; one without a time goes with its turn.
  const many = Array.from({ length: 2500 }, (_, index) => call(1, old - index))
  store.replaceSession(
    summary([turn(1, old), turn(2, now - horizon)], [...many, call(1, null), call(2, now - horizon)]),
  )
  changes()
  const purge = (floor = 0) => {
    let batches = 0
    // Counts only the batches that answered true; the final false ends the loop.
    while (store.purgeExpiredBatch(now, floor, 30)) batches += 1
    store.applyRetention(now, floor, 30)
    return batches
  }
  expect(purge()).toBe(3)
  // There is no `from`, since everything before the horizon may have changed.
  expect(changes()[0]).toEqual({ kind: 'rows', to: now - horizon })
  expect([column('SELECT at FROM tool_calls'), column('SELECT turn_key FROM turns')]).toEqual([[now - horizon], [2]])
  // With the floor at `now`, the rows on the horizon are too old as well.
  expect(purge(now)).toBe(1)
  expect(column('SELECT count(*) FROM turns')).toEqual([0])
})

test('a prefix that is seen with more than fifty words takes arguments', () => {
  using fixture = openStore()
  const { store, column } = fixture
  // `to` is exclusive: `words('cat', 35, 51)` gives `w35` to `w50`.
  const words = (prefix: string, from: number, to: number) =>
    Array.from({ length: to - from }, (_, index) => ({ prefix, word: `w${from + index}`, calls: 1, lastAt: 1000 }))
  store.addSessionVocab('one', [...words('cat', 0, 40), ...words('make', 0, 50)])
  store.addSessionVocab('two', words('cat', 35, 51))
  store.addSessionVocab('two', [{ prefix: 'make', word: 'w0', calls: 4, lastAt: 1000 }])
  // `cat` has `w0` to `w50`, which is 51 different words, as the overlap from `w35` to `w39`
  // counts once. `make` stays at exactly 50, because its second session only repeats `w0`. That
  // word, with 1 + 4 calls in two sessions, is the one learned.
  expect(store.learnVocabulary(1000)).toEqual({ learned: 1, argumentPrefixes: 1 })
  const vocabulary = store.readVocabulary()
  expect([vocabulary.takesArguments('cat'), vocabulary.takesArguments('make')]).toEqual([true, false])
  expect([vocabulary.knows('make', 'w0'), vocabulary.knows('cat', 'w0')]).toEqual([true, false])
  expect(column("SELECT count(*) FROM command_vocab_counts WHERE prefix = 'cat'")).toEqual([0])
})

test('an older file is written anew once much of it is free, and gives free pages back in steps from then on', () => {
  using folder = temporaryFolder()
  const path = join(folder.path, 'insights.db')
  // A plain connection creates the file, so it exists before the store's own opening code first
  // sees it.
  const older = openSqliteConnection(path)
  older.exec('CREATE TABLE kept (id INTEGER); INSERT INTO kept VALUES (1)')
  older.close()
  const openAndCount = () => {
    const database = openInsightsDatabase(path)
    const store = createInsightsStore(database, () => {})
    database.exec('CREATE TABLE IF NOT EXISTS large (text TEXT)')
    // Writes 4000 rows of 2000 characters each, about 8 MB, so that dropping the table leaves many
    // free pages.
    database.run(`INSERT INTO large WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 4000)
      SELECT hex(randomblob(1000)) FROM n`)
    database.exec('DROP TABLE large')
    // Starts at 1 to include the final call, which answers false. A result of 1 thus means that
    // the first call already had nothing more to do.
    let steps = 1
    while (store.releaseFreePages()) steps += 1
    const free = database.get('PRAGMA freelist_count')
    const kept = database.get('SELECT id FROM kept')
    database.close()
    return { steps, ...free, ...kept }
  }
  expect(openAndCount().steps).toBe(1)
  // The second opening finds the space that the first left free. After it, release takes several
  // steps and ends with no free page, and the row in `kept` shows that the data came through.
  expect(openAndCount()).toEqual({ steps: expect.toSatisfy((steps: number) => steps > 2), freelist_count: 0, id: 1 })
})
