/*
 * Follows a log of session updates from projection at each detail level to the pages an agent
 * reads. The paging tests call the page functions directly with ready messages, walk the cursors
 * in both directions, and check that nothing is lost, repeated or larger than a page may be. The
 * rest covers refused cursors and waiting requests that take too much room.
 */
import { expect, test } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { DetailLevel } from '../transcript-reader/transcript-pages.ts'
import { projectMessages } from './project-messages.ts'
import { transcriptPages } from './transcript-page.ts'

const agent = (update: object) => ({ type: 'session_update', update }) as SessionUpdate
const chunk = (sessionUpdate: string, text: string) => agent({ sessionUpdate, content: { type: 'text', text } })
/**
 * Gives the entries sequence numbers from 1 and flattens each message to `role: text`, so that
 * whole conversations compare as lists of strings.
 */
const project = (log: SessionUpdate[], detail: DetailLevel) =>
  projectMessages(
    log.map((update, index) => ({ seq: index + 1, update, at: null })),
    detail,
  ).map(({ role, text }) => `${role}: ${text}`)

/**
 * The tool call is spread over three updates with a usage event in between, its title has a line
 * break, and its output has a colour code and a Windows line end.
 */
const log: SessionUpdate[] = [
  { type: 'user_prompt', text: 'Test it' },
  chunk('agent_thought_chunk', 'Hm'),
  chunk('agent_message_chunk', 'I run '),
  chunk('agent_message_chunk', 'it.'),
  agent({
    sessionUpdate: 'tool_call',
    toolCallId: 't',
    title: 'npm\ntest',
    kind: 'execute',
    content: [{ type: 'terminal', terminalId: 't' }],
  }),
  agent({ sessionUpdate: 'usage_update', used: 5 }),
  agent({
    sessionUpdate: 'tool_call_update',
    toolCallId: 't',
    _meta: { terminal_output: { data: '\x1b[31m1 failed\r\n' } },
  }),
  agent({
    sessionUpdate: 'tool_call_update',
    toolCallId: 't',
    status: 'failed',
    _meta: { terminal_exit: { exit_code: 1 } },
  }),
  chunk('agent_message_chunk', 'It fails.'),
  { type: 'error', message: 'Gone' },
  { type: 'turn_complete', stopReason: 'end_turn' },
]
/**
 * The blank line arises because the output ends in a line break of its own and joining the exit
 * code adds another. The terminal marker is gone, since there is real output.
 */
const toolCall = 'tool: npm test — kind: execute — failed\n1 failed\n\n[exit code: 1]'

// The tool call must appear once, where it began: at `raw` it stands before the usage event,
// though its output came later.
test.each<[DetailLevel, string[]]>([
  ['outline', ['user: Test it', 'agent: I run it.', 'agent: It fails.']],
  ['clean', ['user: Test it', 'agent: I run it.', toolCall, 'agent: It fails.', 'event: Error: Gone']],
  [
    'raw',
    [
      'user: Test it',
      'thought: Hm',
      'agent: I run it.',
      toolCall,
      'event: Token usage: 5 of ?.',
      'agent: It fails.',
      'event: Error: Gone',
      'event: Turn complete (end_turn).',
    ],
  ],
])('a conversation at %s', (detail, expected) => {
  expect(project(log, detail)).toEqual(expected)
})

test.each<[number, DetailLevel, boolean]>([
  [2000, 'clean', true],
  [2001, 'clean', false],
  [2001, 'raw', true],
])('an output of %i characters at %s', (length, detail, isWhole) => {
  const output = 'x'.repeat(length)
  const call = agent({
    sessionUpdate: 'tool_call',
    toolCallId: 't',
    content: [{ type: 'content', content: { type: 'text', text: output } }],
  })
  expect(project([call], detail)[0]!.includes(output)).toBe(isWhole)
})

/**
 * `more` is spread last, so a test can replace any default, the messages included.
 */
const read = (texts: string[], more: object = {}) =>
  transcriptPages.transcriptPageFromCursor({
    sessionId: 's',
    epoch: 'e',
    label: '',
    adapterName: '',
    detail: 'clean',
    pending: [],
    messages: texts.map((text, index) => ({ number: index + 1, seq: index + 1, role: 'agent', text })),
    ...more,
  })

test('paging back and forth meets every message once, and no page is too large', () => {
  // Message 151 consists of control characters that take six characters each in JSON, about
  // 300,000 in all, so it can't fit on a page. Every seventh message has 3000 characters, which
  // makes pages end by length as well as by count.
  const texts = Array.from({ length: 300 }, (_, index) =>
    index === 150 ? '\u0001'.repeat(50_000) : 'word '.repeat(index % 7 === 0 ? 600 : 2),
  )
  const back = [read(texts, { limit: 100 })]
  // Without a cursor reading starts at the newest messages. Older pages are put in front, so
  // `back` ends up in reading order.
  while (back[0]!.nextCursor) back.unshift(read(texts, { cursor: back[0]!.nextCursor }))
  const forth = [back[0]!]
  while (forth.at(-1)!.newerCursor) forth.push(read(texts, { cursor: forth.at(-1)!.newerCursor }))
  for (const pages of [back, forth]) {
    const messages = pages.flatMap((page) => page.messages)
    expect(messages.map(({ number }) => number)).toEqual(texts.map((_, index) => index + 1))
    expect(messages.filter(({ pageCut }) => pageCut).map(({ number }) => number)).toEqual([151])
    expect(Math.max(...pages.map((page) => JSON.stringify(page).length))).toBeLessThanOrEqual(12_000)
  }
})

test('a message that is too long for a page is read on part by part', () => {
  // Quotes, line breaks and control characters grow in JSON, and the emoji takes two UTF-16 units,
  // so a cut between them would show when the parts are joined.
  const text = 'Line "one"\n\u0001🚀'.repeat(4000)
  const whole = { number: 1, seq: 1, role: 'agent', text }
  const messages = transcriptPages.splitLongMessages([whole, { ...whole, number: 2, text: 'Done' }])
  // Comes to 5928 characters as JSON, just under the 6000 for requests, so the parts must fit
  // beside a nearly full list.
  const pending = [{ kind: 'plan', title: 'x'.repeat(5900) }]
  const pages = [read([], { messages, pending })]
  while (pages[0]!.nextCursor) pages.unshift(read([], { messages, pending, cursor: pages[0]!.nextCursor }))
  const shown = pages.flatMap((page) => page.messages)
  expect(shown.at(-1)).toEqual({ number: 2, role: 'agent', text: 'Done' })
  expect(
    shown
      .slice(0, -1)
      .map((part) => part.text)
      .join(''),
  ).toBe(text)
  // `messages` holds the parts and the one short message, hence the count less one.
  expect([shown[0]!.part, shown.some(({ pageCut }) => pageCut)]).toEqual([`1 of ${messages.length - 1}`, false])
})

test.each([
  [{ cursor: 'hit1.e30' }, 'That cursor is not one Orvane minted.'],
  [{ sessionId: 'other' }, 'minted for a different session'],
  [{ epoch: 'new' }, 'describes an older snapshot'],
  [{ detail: 'raw' }, 'That cursor was minted at detail level `clean`, so it cannot be honoured at `raw`.'],
  [{ messages: [{ number: 1, seq: 1, role: 'user', text: 'a' }] }, 'That cursor points outside this transcript.'],
])('a cursor is refused with %j', (change, sentence) => {
  // A limit of 0 is raised to 1, so the page shows only `c` and its cursor stands for what comes
  // before position 3. In the last case there is one message, and 3 lies outside.
  const { nextCursor: cursor } = read(['a', 'b', 'c'], { limit: 0 })
  expect(() => read(['a', 'b', 'c'], { cursor, ...change })).toThrow(sentence)
})

test('requests that do not fit are counted', () => {
  // The first request alone exceeds the room. The short one behind it is left out too, because
  // only an unbroken beginning of the list is kept.
  const pending = [
    { kind: 'plan', title: 'x'.repeat(6000) },
    { kind: 'plan', title: 'short' },
  ]
  expect(read([], { pending })).toMatchObject({ pending: [], pendingOmitted: 2, from: 0, to: 0, nextCursor: null })
})
