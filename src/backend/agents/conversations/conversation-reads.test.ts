/*
 * Writes small transcripts into a temporary folder and reads them through the reader, so that the
 * answers show what it remembers and what it reads again. `openConversation` wraps the translator
 * and notes the text of each line its reader translates; a list that stays empty during a read
 * means the answer came from memory. Between reads the tests append to a conversation, rewrite it
 * or crowd it out, and several carry the position of the first read along as `after`.
 */
import { appendFileSync, linkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { zstdCompressSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import type { ReadRequest } from '#backend/storage/conversations/conversation-reader.ts'
import { readToEnd } from '#backend/storage/conversations/read-to-end.ts'
import {
  agent,
  testFormat,
  toTranscript,
  toUpdates,
  user,
  type TestLine,
} from '#backend/storage/search/testing/test-transcripts.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createConversationReads } from './conversation-reads.ts'

/** A conversation with one thing said on each line, and a list of what was translated of it. */
function openConversation(lines: TestLine[], name = 'c.jsonl', members: Partial<typeof testFormat> = {}) {
  const folder = temporaryFolder()
  const path = join(folder.path, name)
  const text = toTranscript(lines)
  writeFileSync(path, name.endsWith('.zst') ? zstdCompressSync(text) : text)
  const translated: string[] = []
  const format: typeof testFormat = {
    ...testFormat,
    ...members,
    // Stands after the spread members and so replaces a `translateLine` among them, which is why
    // it calls that one itself.
    translateLine(record, ...rest) {
      translated.push((record as TestLine).text!)
      return (members.translateLine ?? testFormat.translateLine)(record, ...rest)
    },
  }
  const reader = createConversationReads({ teller: format }, createRecordingLogger().logger)
  const ref = { adapterId: 'teller', conversationId: 'c', path }
  return {
    path,
    reader,
    ref,
    translated,
    append: (...more: TestLine[]) => appendFileSync(path, toTranscript(more)),
    async read(request: ReadRequest = {}) {
      const texts: string[] = []
      const last = await readToEnd(reader, ref, request, ({ records }) => {
        for (const { updates } of records) {
          texts.push(
            ...updates.map((update) => (update as { update: { content: { text: string } } }).update.content.text),
          )
        }
      })
      return { texts, last }
    },
    [Symbol.dispose]: () => folder.remove(),
  }
}

test('what one follower has read is translated once for all that come after it', async () => {
  using talk = openConversation([user('one'), agent('two')])
  const { last } = await talk.read()
  if (last.status !== 'ok') throw new Error(last.status)
  talk.append(user('three'), agent('four'))
  // Emptied after the append, so the last expectation counts only what the later reads translate.
  talk.translated.length = 0
  expect((await talk.read({ after: last.position })).texts).toEqual(['three', 'four'])
  expect((await talk.read({ after: last.position, only: 'words' })).texts).toEqual(['three', 'four'])
  // A bare place needs no proof, and 0 lies within the remembered records, so nothing is
  // translated again.
  expect((await talk.read({ after: { place: 0 } })).texts).toEqual(['one', 'two', 'three', 'four'])
  // With one byte allowed a batch still holds one whole record, so the texts arrive one record at
  // a time.
  expect((await talk.read({ bytes: 1 })).texts).toEqual(['one', 'two', 'three', 'four'])
  expect(await talk.reader.read(talk.ref, { bytes: 1 })).toMatchObject({ records: [{ start: 0 }], isLatest: false })
  expect(talk.translated).toEqual(['three', 'four'])
})

test('a position holds across restarts, until what lies before it is rewritten', async () => {
  using talk = openConversation([user('one'), agent('two')])
  const { last } = await talk.read()
  const sealed = last.status === 'ok' && (await talk.reader.seal(talk.ref, last.position))
  if (!sealed) throw new Error('The position was not sealed')
  talk.append(user('three'))
  const anew = () => createConversationReads({ teller: testFormat }, createRecordingLogger().logger)
  expect(await anew().read(talk.ref, { after: sealed })).toMatchObject({
    status: 'ok',
    records: [{ start: sealed.place }],
  })
  // 'uno' is as long as 'one', so the sealed place still falls between the same lines and only the
  // proof can tell the difference.
  writeFileSync(talk.path, toTranscript([user('uno'), agent('two'), user('three')]))
  expect(await anew().read(talk.ref, { after: sealed })).toEqual({ status: 'rewritten' })
})

test('a compressed conversation is read on from any place, batch by batch', async () => {
  const texts = Array.from({ length: 300 }, (_, each) => `${each} ${'x'.repeat(1000)}`)
  using talk = openConversation(
    texts.map((text) => agent(text)),
    'c.jsonl.zst',
  )
  expect((await talk.read({ bytes: 20_000 })).texts).toEqual(texts)
  // Places count bytes of the uncompressed text. It is plain ASCII here, so the string length will
  // do.
  const place = toTranscript(texts.slice(0, 200).map((text) => agent(text))).length
  expect((await talk.read({ after: { place }, bytes: 20_000 })).texts).toEqual(texts.slice(200))
  // A line takes a little over 1000 bytes, so 3500 bytes reach back over three whole lines and
  // into a fourth, which is cut and left out.
  const end = { limitBytes: 1000, windowBytes: 3500 }
  expect((await talk.read({ end })).texts).toEqual(texts.slice(-3))
})

test('whoever only looks at many conversations makes no follower begin anew', async () => {
  using talk = openConversation([user('one')])
  const { last } = await talk.read()
  if (last.status !== 'ok') throw new Error(last.status)
  // More than the 32 conversations and 512 states that the reader remembers, so looks that took up
  // room there would push the follower's out.
  const others = Array.from({ length: 1100 }, (_, each) => ({ ...talk.ref, path: `${talk.path}-${each}` }))
  for (const { path } of others) linkSync(talk.path, path)
  await Promise.all(others.map((other) => talk.reader.look(other)))
  talk.append(agent('two'))
  expect((await talk.read({ after: last.position })).texts).toEqual(['two'])
})

test('what the translator holds back comes with each read of the whole conversation, and once for its followers', async () => {
  using talk = openConversation([user('one'), agent('two')], 'c.jsonl', {
    translateLine(record, state, ...rest) {
      state.held = true
      return testFormat.translateLine(record, state, ...rest)
    },
    flush(state) {
      // Tells 'held' once for each state: a second flush of the same object gives nothing, while
      // flushing a copy leaves the original as it was.
      const held = state.held ? toUpdates(agent('held')) : []
      delete state.held
      return held
    },
  })
  const all = ['one', 'two', 'held']
  const running = await talk.read()
  if (running.last.status !== 'ok') throw new Error(running.last.status)
  expect((await talk.read({ isTurnOver: true, anew: true })).texts).toEqual(all)
  expect((await talk.read({ isTurnOver: true, anew: true })).texts).toEqual(all)
  // Here the remembered state itself is flushed, and 'held' is also added to the remembered record
  // of 'two'. The next read gets it from there, though its own flush yields nothing.
  expect((await talk.read({ isTurnOver: true, after: running.last.position })).texts).toEqual(['held'])
  expect((await talk.read({ isTurnOver: true })).texts).toEqual(all)
})

test('a call keeps its state while nothing is written, however much others read', async () => {
  using talk = openConversation([user('call')], 'c.jsonl', {
    translateLine(record, state, ...rest) {
      const { text } = record as TestLine
      if (text === 'call') state.call = true
      // A result is told only by a state that has seen its call, so a lost state shows as an empty
      // answer.
      return text === 'result' && !state.call ? [] : testFormat.translateLine(record, state, ...rest)
    },
  })
  const { last } = await talk.read()
  if (last.status !== 'ok') throw new Error(last.status)
  const { position: after } = last
  const other = { ...talk.ref, path: `${talk.path}-other` }
  const line = toTranscript([user('more')])
  writeFileSync(other.path, line.repeat(550))
  // Each of these reads stores a state behind another place, 550 in all against room for 512. The
  // follower's read at every hundredth touches its own state, so at most 100 newer ones come
  // between and it is not pushed out.
  for (let each = 0; each < 550; each++) {
    const place = each * line.length
    await talk.reader.read(other, { after: { place }, until: place + line.length })
    if (each % 100 === 0) await talk.read({ after })
  }
  talk.append(agent('result'))
  expect((await talk.read({ after })).texts).toEqual(['result'])
})
