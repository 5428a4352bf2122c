/*
 * Checks which values count as a request, then reads a transcript file window by window from the
 * middle outwards. The small budget forces several windows, and following `earlier` and `later`
 * until both are null must give each line once and in order.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createConversationReads } from '#backend/agents/conversations/conversation-reads.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { agent, testFormat, toTranscript } from '../testing/test-transcripts.ts'
import { parseFileWindowRequest, readTranscriptWindow } from './file-window.ts'

// A fraction is fine for the budget but not for an id, and 2 ** 53 is the first integer past the
// safe range. What is refused has to come back as null, not as an error.
test.each([
  [{ fileId: 1, offset: 0, direction: 'around' }, true],
  [{ fileId: 1, offset: 0, direction: 'before', budgetBytes: 0.5 }, true],
  [{ fileId: 1, offset: 0, direction: 'middle' }, false],
  [{ fileId: 1, offset: -1, direction: 'after' }, false],
  [{ fileId: 1.5, offset: 0, direction: 'after' }, false],
  [{ fileId: 2 ** 53, offset: 0, direction: 'after' }, false],
  [{ fileId: 1, offset: 0, direction: 'after', budgetBytes: 0 }, false],
  [{ fileId: 1, offset: 0, direction: 'after', budgetBytes: '9' }, false],
  [[1, 0, 'after'], false],
])('%j is a request: %s', (value, isRequest) => {
  expect(parseFileWindowRequest(value)).toEqual(isRequest ? value : null)
})

test('windows join without a gap, from any place to both ends', async () => {
  using folder = temporaryFolder()
  const path = join(folder.path, 'transcript.jsonl')
  // The lengths differ so that window edges fall at varying places within lines; number 30 holds
  // 5000 characters, about seven times the budget of 700.
  const texts = Array.from({ length: 60 }, (_, each) => `${each} ${'x'.repeat(each === 30 ? 5000 : each)}`)
  // `trimEnd` leaves the last line without a line break, so the windows must also bring a line
  // that nothing closes.
  writeFileSync(path, toTranscript(texts.map((text) => agent(text))).trimEnd())
  const reader = createConversationReads({ teller: testFormat }, createRecordingLogger().logger)
  const read = async (offset: number, direction: 'around' | 'before' | 'after') => {
    const request = { fileId: 1, offset, direction, budgetBytes: 700 }
    return (await readTranscriptWindow(reader, { adapterId: 'teller', conversationId: 'c', path }, request))!
  }
  const textsOf = ({ history }: Awaited<ReturnType<typeof read>>) =>
    history.updates.map(({ update }) => (update as { update: { content: { text: string } } }).update.content.text)

  // The line that is asked for is longer than what is asked for.
  const first = await read(toTranscript(texts.slice(0, 30).map((text) => agent(text))).length, 'around')
  let found = textsOf(first)
  expect(found[first.anchorSeq!]).toBe(texts[30])
  for (let { earlier } = first; earlier;) {
    const window = await read(earlier.beforeOffset, 'before')
    found = [...textsOf(window), ...found]
    ;({ earlier } = window)
  }
  for (let { later } = first; later;) {
    const window = await read(later.afterOffset, 'after')
    found = [...found, ...textsOf(window)]
    ;({ later } = window)
  }
  // A gap between windows would lose a text here, and an overlap would repeat one.
  expect(found).toEqual(texts)
})
