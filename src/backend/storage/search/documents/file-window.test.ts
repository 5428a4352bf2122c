import { writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { agent, testReader, toTranscript } from '../testing/test-transcripts.ts'
import { parseFileWindowRequest, readTranscriptWindow, readWindowLines } from './file-window.ts'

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

async function withFile<T>(text: string, use: (file: Awaited<ReturnType<typeof open>>) => Promise<T>): Promise<T> {
  using folder = temporaryFolder()
  const path = join(folder.path, 'transcript.jsonl')
  writeFileSync(path, text)
  await using file = await open(path)
  return await use(file)
}

test.each([
  { name: 'complete lines of the range', range: [0, 6, 9], lines: ['ab', 'cd'] },
  { name: 'the end of the file without a line feed', range: [0, 9, 9], lines: ['ab', 'cd', 'efg'] },
  { name: 'nothing of a line that the range begins in', range: [1, 9, 9], align: true, lines: ['cd', 'efg'] },
  { name: 'no half of a last line', range: [7, 9, 9], align: true, lines: [] },
  { name: 'that half when the range is meant to begin there', range: [7, 9, 9], lines: ['fg'] },
])('$name', async ({ range: [from, to, limit], align, lines }) => {
  const read = await withFile('ab\ncd\nefg', (file) => readWindowLines(file, from!, to!, limit!, { align }))
  expect(read.map(({ line }) => line)).toEqual(lines)
})

test('windows join without a gap, from any place to both ends', async () => {
  const texts = Array.from({ length: 60 }, (_, each) => `${each} ${'x'.repeat(each === 30 ? 5000 : each)}`)
  const transcript = toTranscript(texts.map((text) => agent(text)))
  await withFile(transcript, async (file) => {
    const read = (offset: number, direction: 'around' | 'before' | 'after') => {
      const request = { fileId: 1, offset, direction, budgetBytes: 700 }
      return readTranscriptWindow(file, request, testReader, 'c', createRecordingLogger().logger)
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
    expect(found).toEqual(texts)
  })
})
