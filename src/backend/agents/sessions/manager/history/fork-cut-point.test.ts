/*
 * Tests where a session's log is cut when it is forked at a user message, and how that message is
 * rebuilt as a prompt. Small builders make log entries, and `numbered` gives them the sequence
 * numbers and times that `forkCutPoint` works with. The second test feeds replayed chunks directly
 * to `promptFromUpdates`.
 */
import { expect, test } from 'vitest'
import type { AcpSessionUpdate, ContentBlock } from '#common/session/acp.ts'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { forkCutPoint } from './fork-cut-point.ts'
import { promptFromUpdates } from './prompt-from-updates.ts'

const agent = (update: object): SessionUpdate => ({ type: 'session_update', update: update as AcpSessionUpdate })
const user = (content: ContentBlock, messageId?: string) =>
  agent({ sessionUpdate: 'user_message_chunk', content, messageId })
const typed = (text: string) => user({ type: 'text', text })
const say = (text: string, messageId?: string, _meta?: object) =>
  agent({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text }, _meta })
const prompt = (text: string, promptId?: string): SessionUpdate => ({ type: 'user_prompt', text, promptId })
const queued = (promptId: string): SessionUpdate => ({ type: 'prompt_queued', promptId })
const context: SessionUpdate = { type: 'shared_context_update', items: [], removedIds: [] }

const second = 1000
/**
 * Sequence numbers start at 1 and times at 0, so entry 8 has the time 7000 ms.
 */
const numbered = (updates: SessionUpdate[]) =>
  updates.map((update, place) => ({ seq: place + 1, update, at: new Date(place * second).toISOString() }))

// In the `a prompt` row the cut falls before entry 8. The fork point is `m2`, since `m3` belongs
// to a tool call; the queue entry of `p2` (5) goes with its prompt and the context at 7 is left
// out, but `p3` stays. In the last row, entry 4 continues the message begun at 3, so both chunks
// are joined and the cut time is 2000 ms.
test.each<{ name: string; log: SessionUpdate[]; seq: number; expected: object }>([
  { name: 'an agent’s message', log: [prompt('Go'), say('Yes', 'm')], seq: 2, expected: { kind: 'not-user-message' } },
  { name: 'no message at all', log: [prompt('Go')], seq: 9, expected: { kind: 'not-user-message' } },
  { name: 'the first message', log: [context, prompt('Go')], seq: 2, expected: { kind: 'first' } },
  { name: 'an agent without ids', log: [prompt('Go'), say('Yes'), prompt('On')], seq: 3, expected: { kind: 'no-cut' } },
  {
    name: 'a prompt',
    log: [
      prompt('Go', 'p1'),
      say('Yes', 'm1'),
      say('No', 'm2'),
      say('Aside', 'm3', { orvane: { parentToolCallId: 't' } }),
      queued('p2'),
      queued('p3'),
      context,
      prompt('On', 'p2'),
    ],
    seq: 8,
    expected: {
      kind: 'fork',
      messageId: 'm2',
      kept: numbered([
        prompt('Go', 'p1'),
        say('Yes', 'm1'),
        say('No', 'm2'),
        say('Aside', 'm3', { orvane: { parentToolCallId: 't' } }),
        queued('p2'),
        queued('p3'),
      ]).filter(({ seq }) => seq !== 5),
      message: { text: 'On', attachments: [] },
      cutAt: 7 * second,
    },
  },
  {
    name: 'the middle of a replayed message',
    log: [typed('Go'), say('Yes', 'm1'), typed('On '), typed('and on'), say('Done', 'm2')],
    seq: 4,
    expected: { kind: 'fork', messageId: 'm1', message: { text: 'On and on', attachments: [] }, cutAt: 2 * second },
  },
])('$name', ({ log, seq, expected }) => {
  // Matches only the fields a row names, so rows without `kept` say nothing about the kept
  // entries.
  expect(forkCutPoint(numbered(log), seq)).toMatchObject(expected)
})

test('a prompt is put together again from what the agent tells of it', () => {
  const { text } = injectContextBlock('<orvane-inbox unread="1"/>', 'Look at ')
  const updates = [
    typed(text),
    typed('these '),
    user({ type: 'image', data: 'AAAA', mimeType: 'image/png', uri: 'attachment:shot.png' }),
    user({ type: 'resource_link', name: 'a.txt', uri: 'file:///tmp/a%20b.txt' }),
    user({ type: 'resource', resource: { uri: 'attachment:note', text: 'Grüße' } }),
    say('Nice'),
  ].map((update) => ({ update }))
  // The injected context and the trailing space are gone, and the agent's reply adds nothing. A
  // file link becomes a decoded path, while embedded text becomes base64 data of its UTF-8 bytes.
  expect(promptFromUpdates(updates)).toEqual({
    text: 'Look at these',
    attachments: [
      { name: 'attachment:shot.png', mimeType: 'image/png', data: 'AAAA' },
      { name: 'a.txt', mimeType: 'text/plain', path: '/tmp/a b.txt' },
      { name: 'attachment:note', mimeType: 'text/plain', data: Buffer.from('Grüße').toString('base64') },
    ],
  })
})
