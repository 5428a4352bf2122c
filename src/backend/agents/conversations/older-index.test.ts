/*
 * Builds a search index over an OpenCode database, closes it, turns it by hand into an index that
 * points to copies, and starts again to see what survives. One session still exists in the
 * database and one is deleted there, so the test shows both what is read anew and what only the
 * copy still holds.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import { openTestSearch } from '#backend/storage/search/testing/test-search.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { openCodeStore } from '#test/kit/terminal-programs/opencode-store.ts'
import { userChunk } from '../adapters/shared/transcript-updates.ts'

const toCopy = (updates: SessionUpdate[]) =>
  [{ revision: 'r' }, ...updates.map((update) => ({ update }))].map((line) => `${JSON.stringify(line)}\n`).join('')

test('an index of copies is found in at once, read anew, and keeps what its program has deleted', async () => {
  await using fixture = openTestSearch()
  const { folder } = fixture
  using store = openCodeStore(join(folder, 'opencode.db'))
  for (const id of ['kept', 'deleted']) {
    store.addSession(id, folder)
    store.say(id, 'user', `The elephant that is ${id}`)
    fixture.addTerminalSession(id, id, undefined, 'opencode')
  }
  const count = async (query: string) => {
    const { answers } = await fixture.search.matchSessions({ queries: [query] })
    return answers[0]!.sessions.length
  }
  const isRead = () => !fixture.search.status().backfill.running
  await fixture.search.opened()
  await waitUntil(async () => (await count('elephant')) === 2, { what: 'the first reading' })
  await waitUntil(isRead, { what: 'its end' })
  await fixture.search.close()

  // As the last version has left it, and OpenCode since.
  const index = new DatabaseSync(join(folder, 'transcript-search.db'))
  // 'kept' becomes aeaa000000000000 and 'deleted' becomes deaeaed000000000: 16 hexadecimal digits,
  // with an a for each other letter.
  const copyOf = (id: string) => join(folder, `conversation-${id.padEnd(16, '0').replace(/[^0-9a-f]/g, 'a')}.jsonl`)
  for (const id of ['kept', 'deleted']) {
    writeFileSync(copyOf(id), toCopy(userChunk(`The elephant that is ${id}`)))
    index.prepare('UPDATE sources SET path = ? WHERE session_id = ?').run(copyOf(id), id)
  }
  // Without its row in `migrations` the step counts as not yet run, so the next start takes it
  // again.
  index.exec(
    `UPDATE docs SET ordinal = 17; DELETE FROM migrations WHERE name = 'transcript-index-conversations-by-record'`,
  )
  index.close()
  store.db.exec(`DELETE FROM message WHERE session_id = 'deleted'; DELETE FROM session WHERE id = 'deleted'`)
  store.say('kept', 'assistant', 'And here is the giraffe')

  await fixture.restart()
  await fixture.search.opened()
  // Not waited for: the old index has to answer at once, before the new reading is through.
  expect(await count('elephant')).toBe(2)
  await waitUntil(async () => (await count('giraffe')) === 1, { what: 'what was said meanwhile' })
  await waitUntil(isRead, { what: 'the second reading' })
  await waitUntil(() => !existsSync(copyOf('kept')), { what: 'the copy to go' })
  // Its messages are gone from the database, so this copy is the only text left to show.
  expect(existsSync(copyOf('deleted'))).toBe(true)
  const { anchors } = await fixture.search.sessionMatches('deleted', 'elephant')
  const window = await fixture.search.readFileWindow('deleted', { ...anchors[0], direction: 'around' })
  expect(JSON.stringify(window.history.updates)).toContain('The elephant that is deleted')
})
