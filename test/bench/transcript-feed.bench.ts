/*
 * Writes a transcript of 200 MB and reads it in three rounds, first by bare splitting and parsing,
 * then through the feed. While the feed works, a monitor records how long the event loop stands
 * still. The best round counts for both times and for the longest stop.
 */
import { createWriteStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { pipeline } from 'node:stream/promises'
import { answer, feedsOn, prompt, title, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { Bench } from './bench.ts'

const transcriptBytes = 200 * 1024 * 1024
const noticeableMs = 50
const rounds = 3

const bench: Bench = async () => {
  using folder = temporaryFolder()
  const path = join(folder.path, 'long.jsonl')
  // The turns are written as they are generated, so the transcript does not have to fit into
  // memory as one text.
  await pipeline(writeTurns, createWriteStream(path))
  let [ours, yardstick, longestStop] = [Infinity, Infinity, Infinity]
  for (let round = 0; round < rounds; round++) {
    yardstick = Math.min(yardstick, await timed(() => splitAndParse(path)))
    // Each round opens a feed anew, so that it has the whole transcript before it.
    const { feed, heard } = feedsOn(path).open({ onPromptCache() {}, onObservation() {}, onLiveUpdate() {} })
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    // The time covers the poll alone. The history is fetched while the monitor still runs, so its
    // stops count but its duration does not.
    ours = Math.min(ours, await timed(() => feed.pollOnce()))
    await feed.history()
    delay.disable()
    // The monitor gives nanoseconds. Each round has its longest stop, and the smallest of these
    // counts: 30, 80 and 35 ms give 30, so one disturbed round does no harm.
    longestStop = Math.min(longestStop, delay.max / 1e6)
    // The title is the last line of the transcript, so hearing it shows that the feed has come
    // that far.
    if (heard.titles[0] !== 'The end') throw new Error('The transcript was not read to its end')
  }
  return [
    {
      what: '200 MB of transcript through all folds, against splitting and parsing its lines',
      ours,
      yardstick,
      unit: 'ms',
      wanted: { atMost: 2 },
    },
    {
      what: 'longest stop of the event loop meanwhile, against what a user would notice',
      ours: longestStop,
      yardstick: noticeableMs,
      unit: 'ms',
      wanted: { atMost: 1 },
    },
  ]
}

export default bench

async function timed(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function splitAndParse(path: string): Promise<void> {
  await using file = await open(path)
  let rest = ''
  // Decoding in the stream keeps a character whole when its bytes fall into two chunks, as can
  // happen to the arrow in the source lines.
  for await (const chunk of file.createReadStream({ encoding: 'utf8', highWaterMark: 256 * 1024 })) {
    const lines = (rest + (chunk as string)).split('\n')
    // A chunk mostly ends inside a line. That last piece is put before the next chunk, and a piece
    // left over at the end of the file is not parsed.
    rest = lines.pop()!
    for (const line of lines) JSON.parse(line)
  }
}

/** Most of a real transcript is source code that tools put out, once for the model and once for the program. */
function* writeTurns() {
  const source = '  const name = "value" // → a line of source\n'.repeat(80)
  const result = (id: string) => ({
    type: 'user',
    message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: id, content: source }] },
    toolUseResult: { type: 'text', file: { filePath: '/work/a.ts', content: source } },
  })
  // Each turn uses three numbers in a row, so turn 2 has 6 for the prompt and 7 and 8 for the
  // answers, and no two entries share one.
  for (let turn = 0, written = 0; written < transcriptBytes; turn++) {
    const said = (step: number) =>
      answer(`Step ${turn} changed the parser and ran its tests. `.repeat(8), turn * 3 + step)
    const lines = toLines(
      prompt(`Go on with step ${turn}`, turn * 3),
      said(1),
      result(`a${turn}`),
      said(2),
      result(`b${turn}`),
    )
    // Counts bytes, because the arrow is one character but three bytes in the file.
    written += Buffer.byteLength(lines)
    yield lines
  }
  yield toLines(title('The end'))
}
