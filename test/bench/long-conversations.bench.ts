import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { readProcessTableSync } from '#backend/foundation/processes/process-table.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { pageClient, signInAt } from '#test/kit/requests.ts'
import { startServer, type TestServer } from '#test/kit/server.ts'
import { openCodeStore } from '#test/kit/terminal-programs/opencode-store.ts'
import { startClaudeCode, startOpenCode, type TerminalStandIn } from '#test/kit/terminal-programs/stand-ins.ts'
import type { Bench, BenchRow } from './bench.ts'

const megabyte = 1024 * 1024
const conversationBytes = 50 * megabyte
const turnBytes = 20_000
const answerBytes = 2 * megabyte
const rounds = 5
/** What a turn's end costs whatever was said: settings, statuses and the first pages of databases. */
const constantBytes = megabyte
const storedConversations = 100

/**
 * The sentence is 55 ASCII characters long and is repeated whole, so the result can be slightly
 * longer than asked: 20,000 bytes take 364 repeats, which is 20,020 bytes.
 */
const filler = (bytes: number) =>
  'The parser went on to the next file and ran its tests. '.repeat(Math.ceil(bytes / 55))

/** What a terminal agent's long conversation costs everybody else. */
const bench: Bench = async () => [
  ...(await measureTurns('OpenCode', 'opencode', startOpenCode)),
  ...(await measureTurns('Claude Code', 'claude-code', startClaudeCode)),
  await measureStarts(),
]

export default bench

async function signIn(server: TestServer) {
  let token = ''
  const body = JSON.stringify({ bootstrap: new URL(server.signInAddress).searchParams.get('bootstrap') })
  const answer = await fetch(`${server.origin}/api/auth/exchange`, { method: 'POST', body })
  ;({ token } = (await answer.json()) as { token: string })
  return pageClient(server.origin, token)
}

type Client = Awaited<ReturnType<typeof signIn>>

async function measureTurns(
  name: string,
  adapterId: string,
  start: (stage: { client: Client; home: string; folder: string }) => Promise<TerminalStandIn>,
): Promise<BenchRow[]> {
  using folder = temporaryFolder()
  await using server = await startServer({ env: { ORVANE_AGENTS: adapterId, CLAUDE_CONFIG_DIR: undefined } })
  const client = await signIn(server)
  const standIn = await start({ client, home: server.home, folder: folder.path })
  // Each pass writes 53 turns, as 1,048,576 / 20,000 is rounded up. Fifty passes make 2650 turns
  // and a little over 50 MB of answers.
  for (let written = 0; written < conversationBytes; written += megabyte) {
    standIn.write(...Array<[string, string]>(Math.ceil(megabyte / turnBytes)).fill(['Go on', filler(turnBytes)]))
  }
  const turn = async (text: string, output?: string) => {
    await standIn.beginTurn()
    standIn.write(['Next', text, output])
    await standIn.endTurn()
  }
  // A word counts as found when exactly one session matches. A missing answer gives false, so the
  // caller goes on polling.
  const isFound = async (word: string) => {
    const { answers } = await client.agent.searchTranscriptMatches({ queries: [word] })
    return answers[0]?.sessions.length === 1
  }
  // Opening the search and then finding a word from a fresh turn shows that the index has worked
  // through the long history. Otherwise its first reading would fall into the measured rounds.
  await client.agent.transcriptSearchOpened()
  await turn('warmupword')
  await waitUntil(() => isFound('warmupword'), { what: 'the search to read the conversation', timeoutMs: 300_000 })
  await sleep(5000)

  const times = { ours: [] as number[], yardstick: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    // Quiet and busy spells alternate, so a slow phase of the machine touches both series. The
    // quiet one lasts 4 seconds.
    times.yardstick.push(await slowestRequest(client, sleep(4000)))
    // The turn begins with this call, before the requests do. The 3.5 seconds after its end are
    // watched too, since work that the end sets off may come later.
    const ends = turn(`roundword${round}`).then(() => sleep(3500))
    times.ours.push(await slowestRequest(client, ends))
  }
  const before = bytesRead(server)
  // The index would read of its own to take in so many words.
  await turn('lastword', filler(answerBytes))
  await waitUntil(() => isFound('lastword'), { what: 'the last answer', timeoutMs: 120_000 })
  // Being searchable does not mean that all reading is over, so reads that follow are given time
  // to be counted.
  await sleep(4000)
  const read = bytesRead(server) - before
  return [
    {
      what: `the slowest simple request while a turn ends in a conversation of 50 MB of ${name}, against the slowest while nothing happens`,
      ours: median(times.ours),
      yardstick: median(times.yardstick),
      unit: 'ms',
      wanted: { atMost: 2 },
    },
    {
      what: `bytes read after one new answer in a conversation of 50 MB of ${name}, less 1 MB, against those of the answer`,
      ours: Math.max(0, read - constantBytes) / megabyte,
      yardstick: answerBytes / megabyte,
      unit: 'MB',
      wanted: { atMost: 3 },
    },
  ]
}

const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]!

async function slowestRequest(client: Client, until: Promise<unknown>): Promise<number> {
  let isOver = false
  // The flag is looked at between requests, so one that is under way when the time is up still
  // counts. At least one request is always made, because the flag cannot change before the first
  // check.
  void until.then(() => (isOver = true))
  let slowest = 0
  while (!isOver) {
    const started = performance.now()
    await client.app.getHomeDirectory()
    slowest = Math.max(slowest, performance.now() - started)
    await sleep(5)
  }
  return slowest
}

/** How much the server's own processes have read. Agents and their hosts are none of them. */
function bytesRead({ program }: TestServer): number {
  const table = readProcessTableSync()
  const own = new Set([program.pid])
  // Walking up by process id finds a parent before its children, so one pass collects whole
  // branches. If 100 is the server, 120 its child and 130 a child of 120, all three are added.
  for (const { pid, ppid } of table.toSorted((a, b) => a.pid - b.pid)) if (own.has(ppid)) own.add(pid)
  return [...own].reduce((sum, pid) => {
    try {
      // The rchar figure counts bytes handed over by read calls, including those served from the
      // page cache. A process that has ended since the table was read has no such file any more
      // and adds nothing.
      return sum + Number(/rchar: (\d+)/.exec(readFileSync(`/proc/${pid}/io`, 'utf8'))?.[1])
    } catch {
      return sum
    }
  }, 0)
}

/** Measures starts until everything that was said before is counted and indexed. */
async function measureStarts(): Promise<BenchRow> {
  using folder = temporaryFolder()
  await using server = await startServer({ env: { ORVANE_AGENTS: 'opencode' } })
  const request = await signInAt(server.signInAddress)
  // The search is opened once and the server then killed, so its data folder exists and nobody
  // else uses the database that is filled below.
  await request('/agent/transcript-search/opened', {})
  await server.kill()
  using store = openCodeStore(join(server.home, '.local/share/opencode/opencode.db'))
  const database = openAppDatabase(join(server.dataDir, 'app.db'))
  const at = new Date().toISOString()
  for (let each = 0; each < storedConversations; each++) {
    // This id joins the two stores: it names the conversation in the program's own store, and is
    // the resume handle and platform session id in the application's. With 25 answers in each of
    // 100 conversations, about 50 MB come together.
    const id = `ses_${each}`
    store.addSession(id, folder.path)
    // One transaction for the whole conversation spares a commit for each message.
    store.db.exec('BEGIN')
    for (let turn = 0; turn < 25; turn++) {
      store.say(id, 'user', 'Go on')
      store.say(id, 'assistant', filler(turnBytes))
    }
    store.db.exec('COMMIT')
    const place = { adapterId: 'opencode', worktreePath: folder.path, createdAt: at, lastActiveAt: at }
    database.saveSessionMetadata({ id: `session-${each}`, ...place, strategy: 'terminal', resumeHandle: id })
    database.saveTranscriptPath(
      { adapterId: 'opencode', accountId: null, platformSessionId: id },
      join(server.home, '.local/share/opencode/opencode.db'),
    )
  }
  database.close()

  // The time covers the restart, the sign-in and the wait until the back end reports its backfill
  // as done.
  const start = async () => {
    const started = performance.now()
    await server.restart()
    const client = await signIn(server)
    await waitUntil(async () => (await client.insights.status()).backfill.done, {
      what: 'the count',
      timeoutMs: 120_000,
    })
    return performance.now() - started
  }
  // This start has to take in all the stored conversations, so its time is dropped. The later ones
  // begin with everything already counted.
  await start()
  const times = { ours: [] as number[], yardstick: [] as number[] }
  for (let round = 0; round < rounds; round++) {
    times.yardstick.push(await start())
    // The server is down while the word is added, so it has to discover the change at its next
    // start.
    await server.kill()
    store.say('ses_7', 'assistant', `One more word ${round}`)
    // As when the program ends.
    store.db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
    times.ours.push(await start())
  }
  return {
    what: `a start after one new word among ${storedConversations} conversations, until all is counted, against a start after none`,
    ours: median(times.ours),
    yardstick: median(times.yardstick),
    unit: 'ms',
    wanted: { atMost: 1.2 },
  }
}
