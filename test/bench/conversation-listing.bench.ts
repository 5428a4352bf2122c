/*
 * Measures how fast stored conversations are listed once they have been listed before. It writes
 * 5,000 transcripts into a temporary home, points the discovery at it and lists them once without
 * a clock. The timed rounds then alternate between a plain read of the folder with each file's
 * status and the same listing, and the fastest of ten counts.
 */
import { randomUUID } from 'node:crypto'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { createConversationDiscovery } from '#backend/agents/terminal/transcripts/discovery/conversation-discovery.ts'
import { answer, claudeCodeIn, prompt, title, toLines } from '#backend/agents/terminal/transcripts/testing/test-feed.ts'
import { createTranscriptFiles } from '#backend/agents/terminal/transcripts/transcript-files.ts'
import { readerHere } from '#backend/agents/conversations/testing/read-conversation.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import type { Bench } from './bench.ts'

const conversations = 5000
const rounds = 10

const bench: Bench = async () => {
  // Each transcript has an answer of 10,000 characters, so reading the contents again would cost
  // far more than reading a file's status.
  const transcript = (n: number) => toLines(prompt('Hello'), answer('x'.repeat(10_000)), title(`Conversation ${n}`))
  using home = temporaryFolder(
    Object.fromEntries(
      Array.from({ length: conversations }, (_, n) => [`projects/-work/${randomUUID()}.jsonl`, transcript(n)]),
    ),
  )
  using store = openTestDatabase()
  store.database.setSetting('externalSessions.enabled', 'true')
  const adapter = claudeCodeIn(home.path)
  // The transcript files and the discovery must work on the same database and the same adapter, so
  // both get these.
  const shared = {
    db: store.database,
    logger: createRecordingLogger().logger,
    getAdapterMap: () => new Map([[adapter.id, adapter]]),
  }
  const discovery = createConversationDiscovery({
    ...shared,
    files: createTranscriptFiles({ ...shared, reader: readerHere(), conversationScope: () => undefined }),
    storesOf: () => [{ accountId: null, env: { CLAUDE_CONFIG_DIR: home.path } }],
    isFollowed: () => false,
  })
  // The transcripts of `/work` lie in the folder `-work`, with a dash for the slash, so this path
  // has to match the names written above.
  const list = () => discovery.listDiscoveredSessions('/work')
  // This first listing does the work that the timed ones may build on. It also makes sure that
  // each conversation came with its title, as a listing that finds less would only look fast.
  if ((await list()).filter((found) => found.title).length !== conversations) throw new Error('Not all were listed')

  const folder = join(home.path, 'projects/-work')
  // Asks for the status of all files at once, not one after the other, which makes the yardstick a
  // strict one.
  const readStatus = async () => Promise.all((await readdir(folder)).map((name) => stat(join(folder, name))))
  const best = { ours: Infinity, yardstick: Infinity }
  for (let round = 0; round < rounds; round++) {
    for (const [side, work] of [
      ['yardstick', readStatus],
      ['ours', list],
    ] as const) {
      const start = performance.now()
      await work()
      best[side] = Math.min(best[side], performance.now() - start)
    }
  }
  return [
    {
      what: 'listing 5,000 stored conversations again, against reading their folder and file status',
      ...best,
      unit: 'ms',
      wanted: { atMost: 3 },
    },
  ]
}

export default bench
