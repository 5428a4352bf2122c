/*
 * Builds an index of 500 × 200 = 100,000 made-up messages on disk and times the application's
 * search against plain full-text queries on the same database file. The fixture is opened first,
 * then fillIndex writes through a connection of its own and closes it, and a read-only connection
 * runs the yardstick. Each query yields two rows, one for finding the matching sessions and one
 * for a page with its best hits.
 */
import { join } from 'node:path'
import { openTranscriptIndex, transcriptIndexFileName } from '#backend/storage/search/index/index-database.ts'
import { createTranscriptIndexStore } from '#backend/storage/search/index/index-store.ts'
import { openTestSearch } from '#backend/storage/search/testing/test-search.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import type { Bench, BenchRow } from './bench.ts'

const sessions = 500
const messagesPerSession = 200
const rounds = 25
/** Queries, from a word in half of all messages to one in a few. */
const queries = ['retry', 'worker thread', 'fetch4711']

/** What a page waits for, with the worker and the sessions' metadata, against the full-text queries by themselves. */
const bench: Bench = async () => {
  await using fixture = openTestSearch()
  await fixture.search.opened()
  fillIndex(join(fixture.folder, transcriptIndexFileName))
  // The names must equal the ones that fillIndex writes, so that a hit in the index belongs to a
  // session the fixture knows.
  for (let session = 0; session < sessions; session += 1) fixture.addChatSession(`session ${session}`, [])

  const bare = openSqliteConnection(join(fixture.folder, transcriptIndexFileName), { readOnly: true })
  const find = bare.prepare('SELECT rowid FROM docs_fts WHERE docs_fts MATCH ?')
  // FTS5 sorts better matches to lower ranks, so the ascending order puts the best first. A
  // snippet holds at most 64 tokens, which is also the upper limit of that function.
  const findBest = bare.prepare(`
    SELECT rowid, snippet(docs_fts, 0, '', '', '…', 64) FROM docs_fts WHERE docs_fts MATCH ? ORDER BY rank LIMIT 60`)
  const rows: BenchRow[] = []
  for (const query of queries) {
    // Each word becomes a quoted FTS5 string: 'worker thread' turns into "worker" AND "thread", so
    // a message needs both words, but not next to each other.
    const fts = query
      .split(' ')
      .map((word) => `"${word}"`)
      .join(' AND ')
    rows.push(
      await compare(`sessions that match "${query}" among 100,000 messages`, {
        ours: () => fixture.search.matchSessions({ queries: [query] }),
        bare: () => find.all(fts),
      }),
      await compare(`a page of sessions with their best hits for "${query}"`, {
        ours: () => fixture.search.search({ query }),
        bare: () => [find.all(fts), findBest.all(fts)],
      }),
    )
  }
  bare.close()
  return rows
}

export default bench

async function compare(what: string, runs: { ours: () => Promise<unknown>; bare: () => unknown }): Promise<BenchRow> {
  const times = { ours: [] as number[], bare: [] as number[] }
  for (let round = 0; round < rounds; round += 1) {
    // The two sides take turns within a round, so a slow spell of the machine doesn't fall on one
    // of them alone.
    for (const side of ['ours', 'bare'] as const) {
      const started = performance.now()
      await runs[side]()
      times[side].push(performance.now() - started)
    }
  }
  // The fastest round is the one that the rest of the machine disturbed least.
  return { what, ours: Math.min(...times.ours), yardstick: Math.min(...times.bare), unit: 'ms', wanted: { atMost: 2 } }
}

const vocabulary = `the of agent session retry fetch error value function returns branch merge commit file module import
  export worker thread index query search result table column parser cache queue stream socket frame token user prompt
  answer reply test build deploy release version update config option setting window panel button`.split(/\s+/)

function fillIndex(path: string) {
  const index = openTranscriptIndex(path)
  const store = createTranscriptIndexStore(index)
  let seed = 1
  const random = (below: number) => {
    // A fixed seed gives the same messages on every run. The shift makes the signed product of
    // Math.imul unsigned, without which the remainder, and the index into the vocabulary, could be
    // negative. The first draw is 48271, and 48271 % 40 = 31 gives the first message 10 + 31 = 41
    // words.
    seed = (Math.imul(seed, 48271) >>> 0) % 0x7fffffff
    return seed % below
  }
  // About one word in twenty gets a number below 10,000 behind it, which is where rare terms such
  // as fetch4711 come from.
  const word = () => `${vocabulary[random(vocabulary.length)]}${random(20) === 0 ? random(10_000) : ''}`
  for (let session = 0; session < sessions; session += 1) {
    const docs = Array.from({ length: messagesPerSession }, (_, ordinal) => ({
      role: ordinal % 2 ? ('assistant' as const) : ('user' as const),
      ordinal,
      rowId: null,
      at: null,
      body: Array.from({ length: 10 + random(40) }, word).join(' '),
    }))
    store.createSourceDocsWriter(`session ${session}`, session, docs, null).step(() => false)
  }
  index.close()
}
