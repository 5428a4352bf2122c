/*
 * Tests the session log through the app database, on a real file in a temporary folder that is new
 * for each test. The helpers build updates, append them at a chosen second and read the log back.
 * The tests cover how large diffs are cut down, how streamed text is compacted when a log gets its
 * id, and how paged reads act when the log changes under them. The last ones cover deletion, disk
 * space and damaged rows, partly through a second connection to the same file.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { AcpSessionUpdate, ToolCallContent } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { openAppDatabase, type AppDatabase } from '../app-database.ts'
import { openSqliteConnection } from '../sqlite.ts'

let folder: string
let database: AppDatabase
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-log-'))
  database = openAppDatabase(join(folder, 'app.db'))
})
// The database is closed before its folder is removed, since an open file can't be deleted on
// every platform.
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true, force: true })
})

const session = 's'
const at = (second: number) => new Date(second * 1000).toISOString()
/**
 * Entries appended without a second share one time, which is what lets the message chunks among
 * them be joined.
 */
const append = (update: SessionUpdate, second = 0) => database.appendSessionUpdate(session, update, at(second))
const agent = (update: AcpSessionUpdate): SessionUpdate => ({ type: 'session_update', update })
const chunk = (text: string, messageId = 'm', sessionUpdate = 'agent_message_chunk'): SessionUpdate =>
  agent({ sessionUpdate, messageId, content: { type: 'text', text } } as AcpSessionUpdate)
/**
 * Fits only logs whose entries all carry a text content; the cast hides other forms from the type
 * checker.
 */
const textsOf = (entries: { update: SessionUpdate }[]) =>
  entries.map(({ update }) => (update as unknown as { update: { content: { text: string } } }).update.content.text)

const lines = (count: number, from = 1) =>
  Array.from({ length: count }, (_, index) => `line ${from + index}\n`).join('')

describe('large diffs', () => {
  const edit = (oldText: string, newText: string, kind = 'update'): ToolCallContent => ({
    type: 'diff',
    path: '/a.ts',
    oldText,
    newText,
    _meta: { kind },
  })
  // Appends one tool call update and returns it as the log gives it back. It reads the first entry
  // of the log, so a test can use it once only.
  const stored = (content: ToolCallContent[]) => {
    append(agent({ sessionUpdate: 'tool_call_update', toolCallId: 't', content }))
    const [entry] = database.getSessionUpdates(session) as { update: unknown }[]
    return (entry as { update: { update: { content: ToolCallContent[]; locations?: unknown } } }).update.update
  }

  test('only the changed regions and their surroundings stay, with the line where they are', () => {
    const before = lines(2000)
    const after = before.replace('line 900\n', 'new 900\n').replace('line 1500\n', '')
    const { content, locations } = stored([
      edit(before, after),
      { type: 'content', content: { type: 'text', text: 'ok' } },
    ])
    expect(content).toHaveLength(3)
    expect(content[0]).toEqual(edit(lines(7, 897), lines(7, 897).replace('line 900', 'new 900')))
    expect(content[1]).toEqual(edit(lines(7, 1497), lines(7, 1497).replace('line 1500\n', '')))
    expect(locations).toEqual([{ path: '/a.ts', line: 897 }, { path: '/a.ts', line: 1497 }, { path: '/a.ts' }])
  })

  // Each row states only the fields to check against the diff that went in. Where a diff stays,
  // they repeat the input; for equal texts both sides become empty.
  test.each([
    { name: 'equal texts become empty', old: lines(2000), next: lines(2000), expected: { oldText: '', newText: '' } },
    { name: 'a short one stays', old: lines(100), next: lines(99), expected: { oldText: lines(100) } },
    {
      name: 'one that is no update stays',
      old: lines(2000),
      next: lines(1999),
      kind: 'add',
      expected: { oldText: lines(2000) },
    },
    {
      name: 'one that changed everywhere stays',
      old: lines(1000),
      next: lines(1000, 5000),
      expected: { oldText: lines(1000) },
    },
  ])('$name', ({ old, next, kind, expected }) => {
    expect(stored([edit(old, next, kind)]).content).toEqual([{ ...edit(old, next, kind), ...expected }])
  })

  // Here all 60,000 lines differ, so there is no unchanged part to leave out. Unlike the 1,000
  // changed lines above, which stay whole, this diff is dropped and only its path is left.
  test('a change that is still too large leaves only its place', () => {
    expect(stored([edit(lines(60_000), lines(60_000, 100_000))])).toMatchObject({
      content: [],
      locations: [{ path: '/a.ts' }],
    })
  })

  test('what was cut down is written back once, and its descriptor follows', () => {
    const before = lines(2000)
    append(
      agent({ sessionUpdate: 'tool_call', toolCallId: 't', title: 't', content: [edit(before, `${before}new\n`)] }),
    )
    // The descriptor has to exist before the first read, so that the test can see its size change
    // from that of the full diff to that of the shortened one.
    database.indexSessionUpdates(session)
    const [large] = database.getSessionUpdateIndex(session)
    const first = database.readSessionUpdateLog(session)
    const second = database.readSessionUpdateLog(session)
    expect(second).toEqual(first)
    expect(large?.bytes).toBeGreaterThan(20_000)
    // The log holds a single entry, so the size in its descriptor can be compared with the length
    // of the whole text.
    expect(database.getSessionUpdateIndex(session)[0]?.bytes).toBe(first.textLength)
  })
})

describe('naming and compaction', () => {
  // Reads the log afresh at each call, so the id is asked for what is stored at that moment.
  const name = (options?: { compact?: boolean }) =>
    database.ensureSessionUpdateLogId(session, database.getSessionUpdates(session), options)

  test('streamed text becomes one entry per message and time; what follows is counted on', () => {
    for (let index = 0; index < 30; index += 1) append(chunk('a'))
    append(chunk('b', 'other'))
    append(chunk('c', 'other', 'agent_thought_chunk'))
    append(chunk('d', 'other', 'agent_thought_chunk'), 9)
    append(chunk('e', 'other'))
    append(chunk('f', 'other'), 9)
    const { rows, logId } = name()
    // 35 chunks become 5 entries. `c` and `d` are thoughts and join across seconds 0 and 9, while
    // `e` and `f` are message text and stay apart because their times differ.
    expect(textsOf(rows)).toEqual(['a'.repeat(30), 'b', 'cd', 'e', 'f'])
    // The joined rows are also what the database now holds, not just what the call returned.
    expect(database.getSessionUpdates(session)).toEqual(rows)

    append(chunk('g'), 10)
    expect(database.indexSessionUpdates(session)).toBe(true)
    // Five compacted entries and the new `g`.
    expect(database.getSessionUpdateIndex(session)).toHaveLength(6)
    expect(name().logId).toBe(logId)
    // `h` has the message and the time of `g`, so the two can be joined. Without compaction the
    // log keeps its id; the default call gives it another.
    append(chunk('h'), 10)
    expect(name({ compact: false })).toMatchObject({ logId })
    expect(name().logId).not.toBe(logId)
  })

  test('a log that grew since it was read stays as it is', () => {
    append(chunk('a'))
    append(chunk('b'))
    const read = database.getSessionUpdates(session)
    append(chunk('c'))
    // `read` lacks `c`, so it comes back as the very same array. `a` and `b` would otherwise have
    // been joined.
    expect(database.ensureSessionUpdateLogId(session, read).rows).toBe(read)
    expect(textsOf(database.getSessionUpdates(session))).toEqual(['a', 'b', 'c'])
  })

  test('a paged read gives one log or none', async () => {
    // Each chunk has its own message id, so none are joined and the ten rows take several pages of
    // three.
    for (let index = 0; index < 10; index += 1) append(chunk(String(index), String(index)))
    // A log that has no id yet can't be read this way.
    expect(await database.readNamedSessionUpdateLog(session)).toBeNull()
    const { logId } = name()
    const options = { pageRows: 3, sliceMs: 0, now: () => 0 }
    const read = await database.readNamedSessionUpdateLog(session, options)
    expect(read).toMatchObject({ logId, rows: database.getSessionUpdates(session) })
    append(chunk('new'))
    expect(textsOf(database.getSessionUpdatesAfterRowId(session, read?.lastRowId ?? 0))).toEqual(['new'])

    // Not awaited here: the log is deleted, replaced and named again while the read is under way.
    // The result has to be null rather than rows of the old log or a mixture of both.
    const overtaken = database.readNamedSessionUpdateLog(session, options)
    database.deleteSessionUpdates(session)
    append(chunk('another log'))
    name()
    expect(await overtaken).toBeNull()
  })
})

test('a session that is deleted takes its log, its held prompts and its history along', () => {
  const db = openSqliteConnection(join(folder, 'app.db'))
  db.exec(`INSERT INTO session_metadata (id, adapter_id, created_at, last_active_at) VALUES ('s', 'a', '', '')`)
  append(chunk('a'))
  database.appendSessionUpdate('other', chunk('b'), at(0))
  database.indexSessionUpdates(session)
  database.replaceSessionPendingPrompts(session, [{ promptId: 'p', position: 0, text: '' }])
  database.recordInboxWakeEvent(session, 'event')
  // Deletes the metadata with plain SQL, so no method of `database` can do the cleaning up.
  db.exec(`DELETE FROM session_metadata`)
  const counts = [
    'session_updates',
    'session_update_index',
    'session_logs',
    'session_pending_prompts',
    'inbox_wake_events',
  ].map((table) => db.prepare<{ count: number }>(`SELECT count(*) AS count FROM ${table}`).get()?.count)
  db.close()
  // The one update left belongs to `other`, which never had a metadata row. It wasn't indexed
  // either, so the other tables are empty.
  expect(counts).toEqual([1, 0, 0, 0, 0])
})

test('the space of a deleted log goes back to the disk', () => {
  // About 5 MB of text, under separate message ids. The file could not come below the 2 MB checked
  // at the end if the freed pages stayed in it.
  for (let message = 0; message < 50; message++) append(chunk('x'.repeat(100_000), `m${message}`))
  database.deleteSessionUpdates(session)
  // The call itself does the work; the loop repeats it until it reports that nothing is left to
  // release.
  while (database.releaseFreePages());
  database.close()
  expect(statSync(join(folder, 'app.db')).size).toBeLessThan(2_000_000)
})

test('a damaged row is left out, and the rest is read', () => {
  append(chunk('a'))
  append(chunk('b'))
  const db = openSqliteConnection(join(folder, 'app.db'))
  // The database is new, so id 1 is the row of `a`. Its JSON breaks off after the first key and
  // can't be parsed.
  db.exec(`UPDATE session_updates SET update_json = '{"type":' WHERE id = 1`)
  db.close()
  expect(textsOf(database.getSessionUpdates(session))).toEqual(['b'])
  // Indexing still gets to the end of the log, past the damaged row.
  expect(database.indexSessionUpdates(session)).toBe(true)
})
