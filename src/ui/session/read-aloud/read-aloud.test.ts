/*
 * Follows a reply in both directions: from its markdown to the words that are spoken, and from a
 * line of the terminal back to the place in the markdown where reading begins. The first tests
 * call the converter and the text search directly. The later ones run the whole terminal request
 * against a test log, and the last checks which lines the pointer picks.
 */
import { expect, test, vi } from 'vitest'
import { parseMarkdown } from '#ui/components/markdown/tree/parse-markdown.ts'
import { createTestLog } from '#ui/session/transcript/stream/testing/test-backend.ts'
import { end, prompt, say } from '#ui/session/transcript/stream/testing/test-updates.ts'
import { locateTextInRendered } from './locate-text.ts'
import type { ReadAloudRequest } from './read-aloud-engine.ts'
import { cancelReadRequest, readAloudFromTerminal, type ReadAloudContext } from './read-from-terminal.ts'
import { terminalLinesAtPointer } from '../uncalled/transcript-parts.tsx'
import { markdownBlockToSpeech, type SpeechPhrases, type SpeechSegment } from '#ui/voice/read-aloud/speech-text.ts'

const phrases: SpeechPhrases = {
  codeBlock: (lines) => `${lines} lines of code`,
  diff: (lines) => `a change of ${lines} lines`,
  table: (rows) => `a table of ${rows} rows`,
  equation: 'a formula',
  linkTo: (target) => `a link to ${target}`,
}

// Marks, rules, HTML tags and link definitions leave no words, while code, tables and formulas are
// replaced by a phrase. A table's count leaves out its header, and a diff's count includes
// unchanged lines.
test.each([
  {
    source: '# Head\n\nSome *bold* `words`  \nand ![a picture](x.png).',
    spoken: ['Head', 'Some bold words and a picture.'],
  },
  { source: '- one\n- > two\n\n---\n\n<b>html</b>\n\n[a]: https://a.b', spoken: ['one', 'two', 'html'] },
  { source: '```PATCH\n-a\n+b\n c\n```\n\n```\n```', spoken: ['a change of 3 lines', '0 lines of code'] },
  { source: '| a |\n|---|\n\n| b |\n|---|\n| 1 |', spoken: ['a table of 0 rows', 'a table of 1 rows'] },
  {
    source: '<https://www.example.com/a> and [this](https://b.c), $$x$$',
    spoken: ['a link to example.com and this, a formula'],
  },
])('a reply is spoken as a person would read it: $spoken', ({ source, spoken }) => {
  const segments: SpeechSegment[] = []
  markdownBlockToSpeech(parseMarkdown(source), phrases, segments)
  expect(segments.map(({ text }) => text)).toEqual(spoken)
})

const reply =
  'First **the old** draft is read. Then [the new one](https://example.com/a/long/address) is written, twice.'
// In the second case the address breaks up the match, so only the ends are compared: of the 38
// letters kept, the first twelve, `draftisreadt`, and the last twelve, `writtentwice`. The tail
// begins 53 letters after the head, within the limit of 76. The found range also takes in the
// closing full stop.
test.each([
  { name: 'without its marks', text: '● First the old draft', found: 'First **the old** draft' },
  {
    name: 'without an address in it',
    text: 'draft is read. Then the new one is written, twice',
    found: 'draft is read. Then [the new one](https://example.com/a/long/address) is written, twice.',
  },
  { name: 'not at all', text: 'something else', found: null },
  { name: 'only marks', text: '── │', found: null },
])('a line of the terminal is found in the reply: $name', ({ text, found }) => {
  const place = locateTextInRendered(reply, text)
  expect(place && reply.slice(place.start, place.end)).toBe(found)
})

const talk = [prompt('Hi'), say('One reply with words'), end(), prompt('More'), say('Another **reply** here'), end()]
/**
 * Answers the start offset and the queued texts if a reading began, and otherwise the names of the
 * callbacks that ran. An empty list therefore means that the request ended silently.
 */
async function readFrom(lines: string[] | undefined, agent: ReadAloudContext['agent'] = createTestLog(talk).agent) {
  const outcomes: string[] = []
  const read = vi.fn<(request: ReadAloudRequest) => void>()
  const note = (outcome: string) => () => void outcomes.push(outcome)
  const context = {
    agent,
    read,
    onNoReply: note('no reply'),
    onNoMatch: note('no match'),
    onFailed: note('failed'),
    wait: 1,
  }
  await readAloudFromTerminal(context, 'session', lines)
  const request = read.mock.calls[0]?.[0]
  return request ? [request.startOffset, ...request.queue.map(({ markdown }) => markdown)] : outcomes
}

// In the second case `ok` is passed over for having fewer than four letters. The next line is
// found at offset 4 of the first reply, just after `One `, and the later reply is queued behind
// it.
test.each([
  { name: 'the last reply', lines: undefined, heard: [undefined, 'Another **reply** here'] },
  {
    name: 'from a line on',
    lines: ['  ok', '│ reply with words │'],
    heard: [4, 'One reply with words', 'Another **reply** here'],
  },
  { name: 'nothing that stands nowhere', lines: ['npm warn deprecated'], heard: ['no match'] },
])('it reads $name', async ({ lines, heard }) => {
  expect(await readFrom(lines)).toEqual(heard)
})

test('it waits for a reply that is being written, and is silent once somebody stops it', async () => {
  const log = createTestLog([prompt('Hi', { promptId: 'p' })])
  let looks = 0
  const getSessionHistory: ReadAloudContext['agent']['getSessionHistory'] = async (...args) => {
    // The prompt's turn is still open and has no reply at the first look, so the request pauses
    // and looks again.
    if (++looks === 2) log.append(say('Here it is'))
    return log.agent.getSessionHistory(...args)
  }
  expect(await readFrom(undefined, { getSessionHistory })).toEqual([undefined, 'Here it is'])

  const reading = readFrom(undefined)
  // The request is registered before its first await, so this call, made before the history
  // arrives, already cancels it.
  cancelReadRequest('session')
  expect(await reading).toEqual([])
  const failing = { getSessionHistory: () => Promise.reject(new Error('gone')) }
  expect(await readFrom(undefined, failing)).toEqual(['failed'])
  // A finished turn without a reply isn't worth waiting for, so the first look settles it.
  expect(await readFrom(undefined, createTestLog([prompt('Hi'), end()]).agent)).toEqual(['no reply'])
})

test('the lines at the pointer begin with the nearest one', () => {
  const rows = ['zero', 'one  ', '', 'three', '']
  const getLine = (row: number) => (rows[row] === undefined ? undefined : { translateToString: () => rows[row]! })
  // Four rows in 40 pixels make each 10 high, and the view begins at buffer row 1. A pointer at
  // 105 is thus on `one`, and one at 900, below the terminal, counts as on the last visible row.
  // Blank rows are left out and trailing spaces cut.
  const terminal = {
    element: { getBoundingClientRect: () => ({ top: 100, height: 40 }) },
    rows: 4,
    buffer: { active: { viewportY: 1, getLine } },
  } as unknown as Parameters<typeof terminalLinesAtPointer>[0]
  expect(terminalLinesAtPointer(terminal, 900)).toEqual(['three', 'one', 'zero'])
  expect(terminalLinesAtPointer(terminal, 105)).toEqual(['one', 'zero'])
})
