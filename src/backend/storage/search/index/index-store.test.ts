/*
 * Exercises the transcript index against a real database file in a temporary folder, from planning
 * changes to merging the full-text index. Tests get a store from `openIndex`, bring in messages
 * with `fill` and read the outcome back with `stored`. Work that goes in slices is driven by the
 * constant callbacks `never` and `always`, so where it pauses does not depend on timing. The last
 * two tests use no store: one opens a damaged file, the other hands fake connections to the
 * tokenizer probe.
 */
import { truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openTranscriptIndex, probeTrigramTokenizer } from './index-database.ts'
import { createTranscriptIndexStore } from './index-store.ts'
import type { TranscriptDoc } from './source-docs.ts'

const never = () => false
const always = () => true

function openIndex() {
  const folder = temporaryFolder()
  const index = openTranscriptIndex(join(folder.path, 'index.db'))
  const store = createTranscriptIndexStore(index)
  const conversation = (sessionId: string) => ({
    sessionId,
    adapterId: 'teller',
    platformSessionId: 'c',
    accountId: null,
  })
  return {
    db: index.db,
    store,
    conversation,
    /** Stores these messages as the complete transcript of a session. */
    fill(sessionId: string, ...bodies: string[]) {
      // The same session id leads to the same source again, so a second `fill` of a session
      // replaces its messages.
      const sourceId = store.bindFileSource(conversation(sessionId), 1)
      store.createSourceDocsWriter(sessionId, sourceId, toDocs(bodies), null).step(never)
      store.saveFileSource(sourceId, { status: 'ok' })
      return sourceId
    },
    /** The stored texts of a source, after checking that the full-text index has the same ones. */
    stored(sourceId: number) {
      // The rank of 1 makes FTS5 compare the index with an external content table as well; a
      // mismatch makes the statement throw.
      index.db.exec(`INSERT INTO docs_fts (docs_fts, rank) VALUES ('integrity-check', 1)`)
      const rows = index.db.prepare<{ body: string }>('SELECT body FROM docs WHERE source_id = ? ORDER BY ordinal')
      return rows.all(sourceId).map(({ body }) => body)
    },
    // The database is closed first, since its file lies in the folder that goes next.
    [Symbol.dispose]() {
      index.close()
      folder[Symbol.dispose]()
    },
  }
}

/**
 * Ordinals lie 10 apart, as messages of some length would: three bodies get 0, 10 and 20, plus
 * `shift`. The role is constant, so the body alone decides whether two messages are the same.
 */
const toDocs = (bodies: string[], shift = 0): TranscriptDoc[] =>
  bodies.map((body, index) => ({ role: 'user', ordinal: shift + index * 10, rowId: null, at: null, body }))

// Plans list deletions, then moves, then insertions. For 'abc' to 'xabc' the common suffix is 3,
// so ordinals 0, 10, 20 become 10, 20, 30 and only x is inserted. For 'aa' to 'aaa' the prefix
// takes both stored messages, which leaves the suffix none to claim again.
test.each([
  { name: 'the same messages change nothing', before: 'abc', after: 'abc', changes: [] },
  {
    name: 'a message put first moves the others',
    before: 'abc',
    after: 'xabc',
    changes: ['move', 'move', 'move', 'insert'],
  },
  { name: 'a changed message is replaced', before: 'abc', after: 'axc', changes: ['delete', 'insert'] },
  { name: 'a repeated message is not counted twice', before: 'aa', after: 'aaa', changes: ['insert'] },
  { name: 'nothing left deletes everything', before: 'ab', after: '', changes: ['delete', 'delete'] },
])('$name', ({ before, after, changes }) => {
  using index = openIndex()
  const sourceId = index.fill('s', ...before.split(''))
  const bodies = after.split('')
  const docs = toDocs(bodies)
  expect(index.store.planSourceDocs(sourceId, docs, null).map(({ kind }) => kind)).toEqual(changes)
  index.store.createSourceDocsWriter('s', sourceId, docs, null).step(never)
  expect(index.stored(sourceId)).toEqual(bodies)
})

test('only messages from the given place on are replaced', () => {
  using index = openIndex()
  const sourceId = index.fill('s', 'first', 'second', 'third')
  // Only the messages at 10 and 20 are compared, and neither equals the new one: two deletions and
  // one insertion. The message at 0 is out of range and stays.
  index.store.createSourceDocsWriter('s', sourceId, toDocs(['new second'], 10), 10).step(never)
  expect(index.stored(sourceId)).toEqual(['first', 'new second'])
  expect(index.store.getMeta('deletions')).toBe('2')
})

// Up to 64 changes are written without asking the callback. With 65, each step writes one change
// and yields, and the last change ends the plan without asking.
test.each([
  { changes: 64, steps: 1 },
  { changes: 65, steps: 65 },
])('$changes changes take $steps steps when others are always waiting', ({ changes, steps }) => {
  using index = openIndex()
  const sourceId = index.fill('s')
  const bodies = Array.from({ length: changes }, (_, each) => `message ${each}`)
  const writer = index.store.createSourceDocsWriter('s', sourceId, toDocs(bodies), null)
  // Starts at 1 because the step that answers true does not run the loop body.
  let taken = 1
  while (!writer.step(always)) taken += 1
  expect(taken).toBe(steps)
  expect(index.stored(sourceId)).toEqual(bodies)
})

test('a session is indexed when all of its sources are', () => {
  using index = openIndex()
  const { store, conversation } = index
  expect(store.sessionIndexedAt('s')).toBeNull()
  index.fill('s', 'text')
  // A precision of -4 allows a difference of just under 5000 milliseconds.
  expect(store.sessionIndexedAt('s')).toBeCloseTo(Date.now(), -4)
  // Another platform session id makes a second source, and until that one is read the session does
  // not count as indexed.
  const resumed = store.bindFileSource({ ...conversation('s'), platformSessionId: 'resumed' }, 2)
  expect(store.sessionIndexedAt('s')).toBeNull()

  store.failSources({ sourceId: resumed }, 'cannot read')
  expect(store.erroredSessionIds()).toEqual(['s'])
  const errorOf = () => index.db.prepare('SELECT error FROM sources WHERE id = ?').get(resumed)?.error
  // A patch with status 'error' keeps the noted message; any other status clears it. The path set
  // here also outlasts the next patch, which leaves it out.
  store.saveFileSource(resumed, { status: 'error', path: '/moved' })
  expect(errorOf()).toBe('cannot read')
  store.saveFileSource(resumed, { status: 'ok' })
  expect(errorOf()).toBeNull()
  expect(store.listFileSources('s')[1]).toMatchObject({ path: '/moved', status: 'ok' })
})

test('the default account is one account, however it is written', () => {
  using index = openIndex()
  const { store, conversation } = index
  const known = store.bindFileSource({ ...conversation('s'), accountId: '' }, 1)
  // In SQL null equals nothing, so the lookup passes both account ids through `coalesce` before
  // comparing them.
  expect(store.bindFileSource(conversation('s'), 2)).toBe(known)
  expect(store.bindFileSource({ ...conversation('s'), accountId: 'work' }, 2)).not.toBe(known)
})

test('matches are counted for all sessions, or for those that are listed', () => {
  using index = openIndex()
  const { store } = index
  index.fill('a', 'fetchWithRetry', 'Retry that', 'nothing')
  index.fill('b', 'RETRY')
  index.fill('gone', 'retry')
  // The messages of this session stay in the index; the queries have to leave them out.
  store.tombstone(['gone'], 1)

  const fts = '"retry"'
  expect(store.matchSessions(fts, null)).toEqual(new Map([['a', 2], ['b', 1]])) // prettier-ignore
  expect(store.matchSessions(fts, ['b', 'gone', 'unknown'])).toEqual(new Map([['b', 1]]))
  // An empty list is answered before any statement runs, so the malformed expression never reaches
  // FTS5.
  expect(store.matchSessions('no fts at all (', [])).toEqual(new Map())

  // Results are ordered by session id, not by the order of the list, and hold one message for each
  // session.
  const best = store.bestMatchesPerSession(fts, ['b', 'a', 'gone'], 1)
  expect(best.map(({ sessionId, snippet }) => [sessionId, snippet])).toEqual([
    ['a', '\u0001Retry\u0002 that'],
    ['b', '\u0001RETRY\u0002'],
  ])
  expect(store.bestMatchesPerSession(fts, ['a'], 0)).toEqual([])

  const all = { sessionIds: null, limit: 9, skipTombstoned: false }
  // Four counts the tombstoned session too: two in 'a', one each in 'b' and 'gone'.
  expect(store.matchDocs(fts, all)).toHaveLength(4)
  expect(store.matchDocs(fts, { ...all, skipTombstoned: true, limit: 2 })).toHaveLength(2)
  expect(store.matchDocs(fts, { ...all, sessionIds: ['b'] })).toMatchObject([{ sessionId: 'b', ordinal: 0 }])
})

test('a deleted session goes bit by bit, its sources last, and is forgotten in the end', () => {
  using index = openIndex()
  const { store } = index
  const kept = index.fill('kept', 'text')
  index.fill('s', ...Array.from({ length: 20 }, (_, each) => `text ${each}`))
  store.tombstone(['s'], 1000)
  // The deletion is old enough to forget, but its messages still exist, so the tombstone must
  // stay. Without it the purge would no longer find them.
  store.pruneTombstones(2000)
  // One batch of 8 is deleted before the callback is asked, which leaves 12 of the 20 messages and
  // therefore the source.
  expect(store.purgeSlice(always)).toEqual({ remaining: true })
  expect(store.getMeta('deletions')).toBe('8')
  expect(store.listFileSources('s')).toHaveLength(1)
  expect(store.purgeSlice(never)).toEqual({ remaining: false })
  expect(store.listFileSources('s')).toEqual([])
  expect(store.isTombstoned('s')).toBe(true)
  // The limit is exclusive: a deletion at 1000 is forgotten only with 1001.
  store.pruneTombstones(1000)
  expect(store.isTombstoned('s')).toBe(true)
  store.pruneTombstones(1001)
  expect(store.isTombstoned('s')).toBe(false)
  expect(index.stored(kept)).toEqual(['text'])
})

test('a merge round ends and leaves what deleted messages took', () => {
  using index = openIndex()
  const { store, db } = index
  // FTS5 keeps its segments as blobs in this table, so their total length shows what the index
  // takes up.
  const sizeOf = () => Number(db.prepare('SELECT sum(length(block)) AS bytes FROM docs_fts_data').get()?.bytes)
  const sourceId = index.fill(
    's',
    ...Array.from({ length: 500 }, (_, each) => `some text that is number ${each * 7919}`),
  )
  const before = sizeOf()
  store.createSourceDocsWriter('s', sourceId, [], null).step(never)
  // 500 deletions are held against a tenth of the remaining messages, of which there are none.
  expect(store.isMergeDue()).toBe(true)
  let slices = 0
  do {
    // With `always`, a slice can begin a round but not get any further in it.
    store.mergeSlice(always)
    slices += 1
    // The first slice has begun the round, so the next ones are given time.
    store.mergeSlice(never)
  } while (store.getMeta('merge_round') !== undefined && slices < 100)
  expect(store.getMeta('merge_round')).toBeUndefined()
  expect(store.getMeta('deletions')).toBeUndefined()
  // FTS5 records deletions as additional entries, so the space comes back only through merging.
  expect(sizeOf()).toBeLessThan(before / 10)
})

test('an index that a crash has damaged begins anew', () => {
  // The file starts out as plain text, so the first opening already has to replace it.
  using folder = temporaryFolder({ 'index.db': 'no database'.repeat(100) })
  const path = join(folder.path, 'index.db')
  openTranscriptIndex(path).close()
  // 6000 is not a multiple of any SQLite page size, so the file ends in the middle of a page.
  truncateSync(path, 6000)
  const index = openTranscriptIndex(path)
  expect(index.db.prepare('SELECT count(*) AS count FROM docs').get()).toEqual({ count: 0 })
  index.close()
})

test('a SQLite without the tokenizer is told apart by its own words', () => {
  const exec = (sql: string) => {
    if (sql.includes('trigram')) throw new Error('no such tokenizer: trigram')
  }
  // Finds a row for every word but the missing one, whose double quotes are part of the bound
  // value.
  const find = (missing: string) => ({ get: (word: unknown) => (word === missing ? undefined : {}) })
  const connection = (missing: string) => ({ exec: () => {}, prepare: () => find(missing) }) as never
  expect(probeTrigramTokenizer({ exec } as never)).toEqual({ ok: false, reason: 'no such tokenizer: trigram' })
  expect(probeTrigramTokenizer(connection('"cafe"'))).toEqual({
    ok: false,
    reason: 'fts5 trigram did not match "cafe"',
  })
})
