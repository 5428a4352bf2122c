/*
 * Kills an indexing process again and again, then checks that the index holds each message once
 * and in order. Rounds run in batches that share one set of databases. In a round this process
 * adds messages to three sources, closes its own search, starts the writer script on the same
 * folder and kills it after a random delay. `wanted` is kept in step with the sources, and at the
 * end of a batch `checkIndex` lets an undisturbed search catch up and compares the two.
 */
import { appendFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { transcriptIndexFileName } from '#backend/storage/search/index/index-database.ts'
import { openTestSearch } from '#backend/storage/search/testing/test-search.ts'
import { agent, toTranscript, user } from '#backend/storage/search/testing/test-transcripts.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openCodeStore } from '#test/kit/terminal-programs/opencode-store.ts'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import type { Soak } from './soak.ts'

const writer = join(import.meta.dirname, 'transcript-index-writer.ts')
const messagesPerRound = 1500
const roundsPerFile = 6

export default {
  what: 'back ends that are killed while they index conversations',
  rounds: 100,
  async run(rounds) {
    using folder = temporaryFolder()
    for (let round = 0; round < rounds; round += roundsPerFile) {
      // The last batch may be smaller: 100 rounds make 16 batches of six and one of four.
      await killWhileIndexing(folder.path, Math.min(roundsPerFile, rounds - round))
      for (const name of [transcriptIndexFileName, 'app.db', 'opencode.db']) {
        // SQLite keeps `-wal` and `-shm` files beside a database, and a killed process can leave
        // them behind. They must not meet the next batch's new database of the same name.
        for (const suffix of ['', '-wal', '-shm']) rmSync(join(folder.path, name + suffix), { force: true })
      }
    }
  },
} satisfies Soak

/** A transcript, a database and a chat grow or are rewritten; whoever indexes them last must find each message once. */
async function killWhileIndexing(folder: string, rounds: number) {
  const wanted = { terminal: [] as string[], rows: [] as string[], chat: [] as string[] }
  using store = openCodeStore(join(folder, 'opencode.db'))
  for (let round = 0; round < rounds; round += 1) {
    await using fixture = openTestSearch({ folder })
    const texts = Array.from({ length: messagesPerRound }, (_, each) => `message ${each} of round ${round}`)
    const lines = toTranscript(texts.map((text, index) => (index % 2 ? agent(text) : user(text))))
    // In a full batch each list in `wanted` grows to 3000 texts, is cut to 1500, grows to 4500 and
    // is cut to 1500 again, so the index must also drop what it held.
    if (round % 3 === 2) {
      writeFileSync(fixture.transcriptPath('c'), lines)
      wanted.terminal = texts
      store.db.exec('DELETE FROM message; DELETE FROM part')
      wanted.rows = []
      fixture.database.deleteSessionUpdates('chat')
      wanted.chat = []
    } else {
      appendFileSync(fixture.transcriptPath('c'), lines)
      wanted.terminal = [...wanted.terminal, ...texts]
    }
    fixture.addTerminalSession('terminal', 'c')
    store.db.exec('BEGIN')
    texts.forEach((text, index) => store.say('ses', index % 2 ? 'assistant' : 'user', text))
    store.db.exec('COMMIT')
    wanted.rows = [...wanted.rows, ...texts]
    fixture.addTerminalSession('rows', 'ses', undefined, 'opencode')
    fixture.addChatSession(
      'chat',
      texts.map((text) => ({ type: 'user_prompt', text })),
    )
    wanted.chat = [...wanted.chat, ...texts]
    await fixture.search.close()

    await using program = await startProgram({ command: process.execPath, args: [writer, folder] })
    await program.waitForOutput(/indexing/)
    // The writer prints `indexing` once its search has opened. The random wait makes the kill fall
    // at another point of the work each time.
    await sleep(Math.random() * 250)
    await program.kill()
  }
  await checkIndex(folder, wanted)
}

async function checkIndex(folder: string, wanted: Record<string, string[]>) {
  await using fixture = openTestSearch({ folder })
  await fixture.search.opened()
  const index = openSqliteConnection(join(folder, transcriptIndexFileName), { readOnly: true })
  const select = index.prepare<{ body: string }>('SELECT body FROM docs WHERE session_id = ? ORDER BY ordinal, id')
  for (const [sessionId, texts] of Object.entries(wanted)) {
    // Comparing the joined texts catches a missing, a doubled and a misplaced message alike.
    const expected = texts.join('\n')
    const read = () => select.all(sessionId).map(({ body }) => body)
    const describe = () => `${texts.length} messages of ${sessionId}, each once; the index has ${read().length}`
    await waitUntil(() => read().join('\n') === expected, { what: describe, timeoutMs: 30_000 })
  }
  index.close()
}
