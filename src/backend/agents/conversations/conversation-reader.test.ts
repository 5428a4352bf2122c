/*
 * Checks that one bad conversation or record does not spoil the reading of others. Both tests
 * write real transcript files, read them through the test reader, then append and read on from the
 * returned position. The reader must be closed at the end of each test.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { readTestConversations } from '#backend/storage/search/testing/test-search.ts'
import { agent, toTranscript, user } from '#backend/storage/search/testing/test-transcripts.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { temporaryFolder } from '#test/kit/folders.ts'

test('a conversation that ends the reader is not read again at once, and the others go on where they were', async () => {
  using folder = temporaryFolder()
  const conversations = readTestConversations(createRecordingLogger().logger)
  const { reader } = conversations
  const write = (name: string, text: string) => {
    const path = join(folder.path, name)
    writeFileSync(path, text)
    return { adapterId: 'teller', conversationId: name, path }
  }
  const sound = write('sound', toTranscript([user('one'), agent('two')]))
  const fatal = write('fatal', toTranscript([user('three', { fatal: true })]))

  // This read gives the position to go on from. It is kept here and handed back later, so it does
  // not depend on the reader that ends in between.
  const first = await reader.read(sound, {})
  if (first.status !== 'ok') throw new Error(first.status)
  await expect(reader.read(fatal, {})).rejects.toThrow('the reader of conversations ended')
  appendFileSync(sound.path, toTranscript([agent('four')]))
  const next = await reader.read(sound, { after: first.position })
  // The one record must start exactly where the first read stopped: nothing is repeated and
  // nothing skipped.
  expect(next).toMatchObject({ status: 'ok', records: [{ start: first.position.place }] })
  // A read that fails counts as not yet refused, so the wait goes on until the answer is
  // `unreadable` instead of an error.
  const isRefused = async () => (await reader.read(fatal, {}).catch(() => undefined))?.status === 'unreadable'
  await waitUntil(isRefused, { what: 'the reader to leave the conversation alone' })
  await conversations.close()
})

test('a record that is nested too deeply for another thread is left out, and what follows is read on', async () => {
  using folder = temporaryFolder()
  const conversations = readTestConversations(createRecordingLogger().logger)
  const path = join(folder.path, 'deep.jsonl')
  const depth = 50_000
  // The nesting is put together as text, so the test itself never has to build or serialize a
  // value 50,000 levels deep.
  const input = '['.repeat(depth) + ']'.repeat(depth)
  const content = `[{"type":"tool_use","id":"c","name":"Any","input":{"value":${input}}}]`
  const said = (text: string) => `{"type":"user","message":{"role":"user","content":"${text}"}}\n`
  writeFileSync(path, `${said('one')}{"type":"assistant","message":{"content":${content}}}\n${said('two')}`)
  const deep = { adapterId: 'claude-code', conversationId: 'deep', path }
  const found = await conversations.reader.read(deep, {})
  if (found.status !== 'ok') throw new Error(found.status)
  // Three lines were written and two records are expected. An empty object matches any record, but
  // the lengths of the lists must agree.
  expect(found).toMatchObject({ records: [{ start: 0 }, {}], isLatest: true })
  appendFileSync(path, said('three'))
  // Only `three` comes back, so the position lies behind the record that was left out, too.
  expect(await conversations.reader.read(deep, { after: found.position })).toMatchObject({ records: [{}] })
  await conversations.close()
})
