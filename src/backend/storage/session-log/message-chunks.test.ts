/*
 * Checks how streamed chunks are joined and cut when `split` is set, and which chunks are kept
 * apart. Chunks go through a coalescer whose sink records each resulting text with the number of
 * chunks it covers.
 */
import { expect, test } from 'vitest'
import type { AcpSessionUpdate } from '#common/session/acp.ts'
import { coalescibleChunk, createMessageChunkCoalescer } from './message-chunks.ts'

const chunk = (text: string, more: object = {}) => ({
  type: 'session_update' as const,
  update: {
    sessionUpdate: 'agent_message_chunk',
    content: { type: 'text', text, ...more },
  } as AcpSessionUpdate,
})

test.each([
  {
    name: 'a long text is cut between characters',
    texts: ['a😀b'],
    maxTextLength: 2,
    expected: [
      ['a', 1],
      ['😀', 1],
      ['b', 1],
    ],
  },
  {
    name: 'a run never exceeds the limit',
    texts: ['ab', 'c', 'def', 'g'],
    maxTextLength: 4,
    expected: [
      ['abc', 2],
      ['defg', 2],
    ],
  },
])('split: $name', ({ texts, maxTextLength, expected }) => {
  const joined: unknown[] = []
  const coalescer = createMessageChunkCoalescer(
    ({ update }, covered) => joined.push([coalescibleChunk(update)?.text, covered]),
    { maxTextLength, split: true },
  )
  // Each chunk gets a time of its own, which `split` ignores. With limit 4, `ab` and `c` make 3;
  // `def` would make 6, so `abc` is handed over first.
  texts.forEach((text, index) => coalescer.push({ update: chunk(text), at: String(index) }))
  coalescer.flush()
  expect(joined).toEqual(expected)
})

test('text with annotations or metadata is never joined', () => {
  expect([chunk('a', { annotations: {} }), chunk('a', { _meta: {} })].map(coalescibleChunk)).toEqual([null, null])
})
