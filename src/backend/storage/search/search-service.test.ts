/*
 * Exercises the transcript search as a whole: a test stores chat logs or writes transcript files,
 * tells the search about it, and then asks. Indexing goes on in the background, so its results are
 * polled for rather than expected at once. Most changes are made first and announced afterwards
 * with calls such as `turnLanded`; leaving out the announcement is sometimes the point of a test.
 * `await using` disposes of the fixture even when the test fails.
 */
import { appendFileSync, mkdirSync, statSync, truncateSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { openTestSearch, type TestSearch } from './testing/test-search.ts'
import { agent, toTranscript, toUpdates, user, type TestLine } from './testing/test-transcripts.ts'
import { TranscriptFileNotHeldError } from './transcript-search.ts'

const prompt = (text: string): SessionUpdate => ({ type: 'user_prompt', text })
const turnEnd: SessionUpdate = { type: 'turn_complete', stopReason: 'end_turn' }

/** Counts the matching messages of each session. */
async function countMatches({ search }: TestSearch, query: string): Promise<Record<string, number>> {
  const { answers } = await search.matchSessions({ queries: [query] })
  return Object.fromEntries(answers[0]!.sessions.map(({ sessionId, hitCount }) => [sessionId, hitCount]))
}

/**
 * Compared as JSON text, so the order of the sessions counts too: most recently active first, then
 * by id. A wait for `{}` ends once nothing matches.
 */
const waitForMatches = (fixture: TestSearch, query: string, wanted: Record<string, number>) =>
  waitUntil(async () => JSON.stringify(await countMatches(fixture, query)) === JSON.stringify(wanted), {
    what: `"${query}" to be found ${JSON.stringify(wanted)}`,
  })

test('conversations of every kind are read once the search is first opened', async () => {
  await using fixture = openTestSearch()
  const { search } = fixture
  // The query `cafe` must match `Café` despite case and accent, and also the start of `cafeteria`.
  writeFileSync(fixture.transcriptPath('c'), toTranscript([user('Where is the Café?'), agent('Round the corner')]))
  fixture.addTerminalSession('terminal', 'c', '2026-01-02T00:00:00Z')
  fixture.addChatSession('chat', [prompt('Fix the cafeteria'), turnEnd], '2026-01-01T00:00:00Z')
  const announced: TranscriptSearchStatus[] = []
  fixture.events.on('transcript-search-changed', (status) => announced.push(status))

  // Before the first opening nothing is read, and the answer says so by its status instead of
  // looking like a search without matches.
  expect(await search.matchSessions({ queries: ['cafe'] })).toMatchObject({
    answers: [{ status: 'inactive', sessions: [] }],
    progress: { available: true, activated: false },
  })
  expect(await search.opened()).toMatchObject({ activated: true, backfill: { running: true, sessionsTotal: 2 } })
  await waitForMatches(fixture, 'cafe', { terminal: 1, chat: 1 })
  await waitUntil(() => !search.status().backfill.running, { what: 'the end of the first reading' })
  expect(announced.at(-1)).toEqual({
    available: true,
    activated: true,
    backfill: { running: false, sessionsDone: 2, sessionsTotal: 2 },
  })

  await fixture.restart()
  expect(await countMatches(fixture, 'cafe')).toEqual({ terminal: 1, chat: 1 })
})

test('an index that was not started yet opens for the first who asks', async () => {
  await using fixture = openTestSearch({ isStarted: false })
  const { search } = fixture
  fixture.addChatSession('s', [prompt('Say something'), turnEnd])
  search.turnLanded('s')
  expect(await search.opened()).toMatchObject({ available: true, activated: true })
  await waitForMatches(fixture, 'something', { s: 1 })
})

test('answers keep to the queries and to the sessions that are stored', async () => {
  await using fixture = openTestSearch()
  const { search, database } = fixture
  for (const id of ['b', 'a', 'newer', 'deleted']) {
    const lastActiveAt = id === 'newer' ? '2026-01-02T00:00:00Z' : '2026-01-01T00:00:00Z'
    fixture.addChatSession(id, [...Array(5).fill(prompt('Please retry the "build" 100%')), turnEnd], lastActiveAt)
  }
  await search.opened()
  await waitForMatches(fixture, 'retry', { newer: 5, a: 5, b: 5, deleted: 5 })
  // The search isn't told of this deletion, so the index may still hold the messages. Its answers
  // must leave the session out because the database no longer knows it.
  database.deleteSessionMetadata('deleted')

  // Words that are too short are reported as ignored: `build ok` searches for `build` alone, and
  // `OR` is dropped like `x` instead of acting as an operator. The phrase `"the build"` finds
  // nothing, as the text has a quotation mark between the two words.
  const { answers } = await search.matchSessions({ queries: ['ok', 'build ok', 'retry" OR "x', '"the build"', '100%'] })
  expect(answers.map(({ status, sessions, ignored }) => [status, sessions.length, ignored])).toEqual([
    ['too-short', 0, ['ok']],
    ['ok', 3, ['ok']],
    ['ok', 3, ['OR', 'x']],
    ['ok', 0, []],
    ['ok', 3, []],
  ])
  expect((await search.matchSessions({ queries: ['retry'], sessionIds: [] })).answers).toEqual([
    { status: 'ok', sessions: [], ignored: [] },
  ])
  // `b` is asked for twice but answered once, in the order of the request, with 3 of its 5
  // matches. The deleted and the unknown session are left out.
  const hits = await search.sessionHits({ query: 'retry', sessionIds: ['b', 'a', 'b', 'deleted', 'unknown'] })
  expect(hits.map((session) => [session.sessionId, session.hits.length])).toEqual([
    ['b', 3],
    ['a', 3],
  ])
  expect(hits[0]!.hits[0]).toMatchObject({ role: 'user', snippet: 'Please \u0001retry\u0002 the "build" 100%' })
  expect(await search.sessionMatches('deleted', 'retry')).toEqual({ anchors: [], truncated: false })
})

test('pages of sessions join without a gap', async () => {
  await using fixture = openTestSearch()
  // All 45 were active at the same time, so only the id orders them, as text: `session 10` comes
  // before `session 2`. The space in each id also requires that the cursor is split at its first
  // one.
  const ids = Array.from({ length: 45 }, (_, each) => `session ${each}`)
  for (const id of ids) fixture.addChatSession(id, [prompt('the same words'), turnEnd], '2026-01-01T00:00:00Z')
  await fixture.search.opened()
  await waitUntil(async () => Object.keys(await countMatches(fixture, 'same')).length === 45, { what: 'all sessions' })

  const found: string[] = []
  let cursor: string | null = null
  let pages = 0
  do {
    const page = await fixture.search.search({ query: 'same words', filters: { adapterId: 'chatter' }, cursor })
    // A session without its one snippet is not collected, and so would be missing from the
    // comparison below.
    found.push(...page.sessions.filter(({ hits }) => hits.length === 1).map(({ sessionId }) => sessionId))
    cursor = page.nextCursor
    pages += 1
  } while (cursor)
  expect(found).toEqual(ids.toSorted())
  expect(pages).toBe(3)
  expect(await fixture.search.search({ query: 'same', filters: { repoId: 'other' } })).toMatchObject({ sessions: [] })
})

test('a search within a session gives the places of up to 500 messages', async () => {
  await using fixture = openTestSearch()
  const { search, database } = fixture
  fixture.addChatSession('s', [...Array(500).fill(prompt('many words')), turnEnd])
  await search.opened()
  await waitForMatches(fixture, 'many', { s: 500 })
  const matches = await search.sessionMatches('s', ' many words')
  expect([matches.anchors.length, matches.truncated]).toEqual([500, false])
  expect(matches.anchors).toContainEqual({ kind: 'acp', logId: null, rowId: 500, seq: 500 })
  // Within a session the typed text is one phrase, so the order of the words matters. Across
  // sessions the words are searched one by one and joined with AND.
  expect((await search.sessionMatches('s', 'words many')).anchors).toEqual([])

  // The log gets its name when it is first shown, which changes none of its rows.
  const { logId } = database.ensureSessionUpdateLogId('s', database.getSessionUpdates('s'))
  // This makes the 501st match, one more than is given out, so the list stays at 500 and is now
  // truncated.
  database.appendSessionUpdate('s', prompt('many more words'), new Date().toISOString())
  search.turnLanded('s')
  await waitForMatches(fixture, 'many', { s: 501 })
  const more = await search.sessionMatches('s', 'many')
  expect([more.anchors.length, more.truncated]).toEqual([500, true])
  // The anchor of a message that was indexed while the log had no name now carries it too.
  expect(more.anchors[0]).toMatchObject({ logId })
})

test('a chat is followed turn by turn, and read anew when its log was rewritten', async () => {
  await using fixture = openTestSearch()
  const { search, database } = fixture
  const say = (...updates: SessionUpdate[]) => {
    for (const update of updates) database.appendSessionUpdate('s', update, '2026-01-01T00:00:00Z')
  }
  const stream = (...texts: string[]) => say(...texts.flatMap((text) => toUpdates(agent(text))))
  fixture.addChatSession('s', [])
  await search.opened()

  // The agent repeats the prompt, and a prompt queued meanwhile does not cut its answer in two.
  say(prompt('Say something'), ...toUpdates(user('Say something')))
  // The word is split over two updates, and is found only if the pieces are joined into one
  // message.
  stream('Some', 'thing ')
  say({ type: 'prompt_queued', promptId: 'next' })
  stream('comp')
  // The turn isn't complete yet, so only a part of the answer can be indexed. The rest must later
  // extend this message, not add another.
  search.turnLanded('s')
  await waitForMatches(fixture, 'something comp', { s: 1 })
  stream('lete')
  say(turnEnd)
  search.turnLanded('s')
  await waitForMatches(fixture, 'something complete', { s: 1 })
  // One match is in the prompt and one in the answer; the repetition of the prompt doesn't count.
  expect(await countMatches(fixture, 'something')).toEqual({ s: 2 })

  const { rows } = database.ensureSessionUpdateLogId('s', database.getSessionUpdates('s'))
  // Makes sure that the two numberings differ, so that the sequence number checked below fits only
  // the rewritten log.
  expect(rows.length).toBeLessThan(database.getSessionUpdatesAfterRowId('s', 0).at(-1)!.rowId)
  search.logRewritten('s')
  say(prompt('Something else'), turnEnd)
  search.turnLanded('s')
  await waitForMatches(fixture, 'something', { s: 3 })
  const { anchors } = await search.sessionMatches('s', 'something else')
  // The new prompt follows directly on the `rows.length` rows of the rewritten log.
  expect(anchors).toEqual([expect.objectContaining({ kind: 'acp', seq: rows.length + 1 })])

  database.deleteSessionUpdates('s')
  // With the log gone, its messages must leave the index, though the session itself is still
  // stored.
  search.logCleared('s')
  await waitForMatches(fixture, 'something', {})
})

test('a transcript is followed turn by turn, and to its end when the process ends', async () => {
  await using fixture = openTestSearch()
  const { search } = fixture
  const write = (...lines: TestLine[]) => appendFileSync(fixture.transcriptPath('c'), toTranscript(lines))
  const conversation = { sessionId: 's', adapterId: 'teller', platformSessionId: 'c', accountId: null }
  fixture.addTerminalSession('s', 'c')
  search.bindTerminalConversation(conversation, { newProcess: true })
  await search.opened()
  write(user('word one'), agent('word two'), user('word three'), agent('word four'))
  search.terminalTurnLanded('s')
  await waitForMatches(fixture, 'word', { s: 4 })

  // No turn is announced for these two; the end of the process alone must lead to their being
  // read.
  write(user('word five'), agent('word six'))
  search.terminalProcessEnded('s')
  await waitForMatches(fixture, 'word', { s: 6 })
  const { size } = statSync(fixture.transcriptPath('c'))
  expect(search.listFileSources('s')).toMatchObject([{ platformSessionId: 'c', indexedTo: size }])
})

test('a transcript that was rewritten is read again, even at the same size and time', async () => {
  await using fixture = openTestSearch()
  const { search } = fixture
  const path = fixture.transcriptPath('c')
  const write = (lines: TestLine[]) => {
    writeFileSync(path, toTranscript(lines))
    // Sets the same time after each write. With `Once upon` and `Twice off` both 9 characters
    // long, neither size nor time gives the change away, only the content.
    utimesSync(path, 1_767_225_600, 1_767_225_600)
  }
  write([user('Once upon'), agent('a time')])
  fixture.addTerminalSession('s', 'c')
  await search.opened()
  await waitForMatches(fixture, 'once', { s: 1 })

  const { size } = statSync(path)
  write([user('Twice off'), agent('a time')])
  expect(statSync(path).size).toBe(size)
  search.terminalTurnLanded('s')
  await waitForMatches(fixture, 'twice', { s: 1 })
  expect(await countMatches(fixture, 'once')).toEqual({})

  // Cuts the file after its first message. The second must vanish from the index and the first
  // must stay. The length in characters can serve as a byte count because the text is ASCII.
  truncateSync(path, toTranscript([user('Twice off')]).length)
  search.terminalTurnLanded('s')
  await waitForMatches(fixture, 'time', {})
  expect(await countMatches(fixture, 'twice')).toEqual({ s: 1 })
})

test('a window of a transcript opens around a hit, as long as the file is there', async () => {
  await using fixture = openTestSearch()
  const { search } = fixture
  // The time is in seconds: 1.8e9 is 2027-01-15T08:00:00Z. The second message has none and comes
  // back with null.
  writeFileSync(fixture.transcriptPath('c'), toTranscript([user('one', { timestamp: 1.8e9 }), agent('needle')]))
  fixture.addTerminalSession('s', 'c')
  await search.opened()
  await waitForMatches(fixture, 'needle', { s: 1 })
  const { anchors } = await search.sessionMatches('s', 'needle')
  const { fileId, offset } = anchors[0] as { fileId: number; offset: number }
  const request = { fileId, offset, direction: 'around' }
  const window = await search.readFileWindow('s', request)
  // The window holds the whole file, so there is nothing earlier or later to load. The hit is the
  // second message, hence 1 when counted from 0.
  expect(window).toMatchObject({ anchorSeq: 1, earlier: null, later: null })
  expect(window.history.updates).toMatchObject([
    { seq: 0, at: '2027-01-15T08:00:00.000Z' },
    { seq: 1, at: null },
  ])
  expect(await search.probeFileWindow('s', request)).toEqual(window.identity)

  // A file id is valid only with the session it belongs to, and an unknown direction is refused
  // with the same error.
  await expect(search.readFileWindow('other', request)).rejects.toThrow(TranscriptFileNotHeldError)
  await expect(search.readFileWindow('s', { ...request, direction: 'up' })).rejects.toThrow(TranscriptFileNotHeldError)
})

test('nothing is left of a deleted session', async () => {
  await using fixture = openTestSearch()
  const { search, database } = fixture
  fixture.addChatSession('deleted', [...Array(30).fill(prompt('secret words')), turnEnd], '2026-01-02T00:00:00Z')
  fixture.addChatSession('kept', [prompt('secret words'), turnEnd], '2026-01-01T00:00:00Z')
  await search.opened()
  await waitForMatches(fixture, 'secret', { deleted: 30, kept: 1 })
  // Both are announced, but only one is then deleted. The announcement alone must not cost `kept`
  // its message.
  search.beforeSessionsDeleted(['deleted', 'kept'])
  database.deleteSessionMetadata('deleted')

  // Read straight from the index file, because the answers of the search would leave out a deleted
  // session whether or not its messages were purged.
  const index = openSqliteConnection(join(fixture.folder, 'transcript-search.db'), { readOnly: true })
  const read = index.prepare('SELECT count(*) AS docs, (SELECT value FROM meta WHERE key = ?) AS pending FROM docs')
  await waitUntil(() => read.get('purge_pending')?.pending === '0', { what: 'the purge' })
  expect(read.get('purge_pending')?.docs).toBe(1)
  index.close()
})

test('an index that cannot be opened answers everything with nothing', async () => {
  // `/dev/null` is no folder, so no index file can be made in it. The opening reports this in its
  // result instead of rejecting.
  await using fixture = openTestSearch({ dataFolder: '/dev/null' })
  const { search } = fixture
  const { openError, available } = await search.opened()
  expect([available, typeof openError]).toEqual([false, 'string'])
  const { answers } = await search.matchSessions({ queries: ['one', 'two'] })
  expect(answers.map(({ status }) => status)).toEqual(['unavailable', 'unavailable'])
  expect(await search.search({ query: 'one' })).toMatchObject({ status: 'unavailable', sessions: [], nextCursor: null })
  expect(await search.sessionHits({ query: 'one', sessionIds: ['s'] })).toEqual([])
  expect(() => search.turnLanded('s')).not.toThrow()
})

test('transcripts that cannot be read are noted and do not stop the others', async () => {
  await using fixture = openTestSearch()
  const { search } = fixture
  // One path is a folder and another file holds a line that reading fails on, so two kinds of
  // failure are covered.
  mkdirSync(fixture.transcriptPath('folder'))
  writeFileSync(fixture.transcriptPath('fatal'), toTranscript([{ fatal: true }]))
  writeFileSync(fixture.transcriptPath('c'), toTranscript([user('readable')]))
  fixture.addTerminalSession('bad', 'folder', '2026-01-03T00:00:00Z')
  fixture.addTerminalSession('worse', 'fatal', '2026-01-02T00:00:00Z')
  fixture.addTerminalSession('good', 'c', '2026-01-01T00:00:00Z')
  await search.opened()
  await waitForMatches(fixture, 'readable', { good: 1 })
  // Failed sessions count as done too, or the first reading would never reach 3.
  await waitUntil(() => search.status().backfill.sessionsDone === 3, { what: 'the end of the first reading' })
  expect(fixture.lines).toMatchObject([
    { message: 'transcript search file not read', fields: { sessionId: 'bad' } },
    { message: 'transcript search file not read', fields: { sessionId: 'worse' } },
  ])
})
