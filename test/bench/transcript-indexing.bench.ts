/*
 * Writes a transcript of 200 MB, has the search index it, and records the longest time that this
 * process's event loop stood still meanwhile. A query for the closing words then shows whether the
 * index reaches the end of the transcript. There is one run, and its worst stop is the result.
 */
import { createWriteStream } from 'node:fs'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { pipeline } from 'node:stream/promises'
import { openTestSearch } from '#backend/storage/search/testing/test-search.ts'
import { agent, tool, toTranscript, user } from '#backend/storage/search/testing/test-transcripts.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { Bench } from './bench.ts'

const transcriptBytes = 200 * 1024 * 1024
const noticeableMs = 50

/** How long the back end's event loop stands still while the worker indexes a transcript. */
const bench: Bench = async () => {
  await using fixture = openTestSearch()
  const { search } = fixture
  await pipeline(writeTurns, createWriteStream(fixture.transcriptPath('long')))
  fixture.addTerminalSession('session', 'long')

  // Starts after the transcript is written and before the search is opened, so that opening counts
  // and writing does not.
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await search.opened()
  // Gives undefined until the session has a source in the list, and the wait goes on that long.
  await waitUntil(() => search.listFileSources('session')[0]?.path, { what: 'the end', timeoutMs: 600_000 })
  delay.disable()

  const { answers } = await search.matchSessions({ queries: ['the last words'] })
  // The words stand in the last entry alone, so exactly one session must match.
  if (answers[0]?.sessions.length !== 1) throw new Error('The transcript was not read to its end')
  return [
    {
      what: 'longest stop of the event loop while 200 MB are indexed, against what a user would notice',
      ours: delay.max / 1e6,
      yardstick: noticeableMs,
      unit: 'ms',
      wanted: { atMost: 1 },
    },
  ]
}

export default bench

/** Most of a real transcript is what tools put out. */
function* writeTurns() {
  const output = 'x'.repeat(8000)
  let written = 0
  // The text is ASCII, so its length can stand for the bytes written.
  for (let turn = 0; written < transcriptBytes; turn += 1) {
    const answer = `Turn ${turn} changed the parser of module ${turn % 97} and ran its tests. `.repeat(8)
    const lines = toTranscript([user(`Please go on with step ${turn}`), tool(output), agent(answer), tool(output)])
    written += lines.length
    yield lines
  }
  yield toTranscript([agent('These are the last words')])
}
