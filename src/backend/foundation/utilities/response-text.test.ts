/*
 * Checks that a body which is endless, stalled or broken still gives a text instead of an error or
 * a wait without end.
 */
import { expect, test } from 'vitest'
import { readResponseText } from './response-text.ts'

const chunk = Buffer.from('abc')

// Two chunks make 6 bytes, cut to 5. The stalled read ends when the timer cancels it after 20 ms.
test.each<{ name: string; source: ConstructorParameters<typeof ReadableStream>[0]; text: string }>([
  { name: 'never ends', source: { pull: (stream) => stream.enqueue(chunk) }, text: 'abcab' },
  { name: 'hangs', source: { start: (stream) => stream.enqueue(chunk) }, text: 'abc' },
  { name: 'breaks', source: { start: (stream) => stream.error(new Error('cut')) }, text: '' },
])('a body that $name gives what came in time', async ({ source, text }) => {
  expect(await readResponseText(new Response(new ReadableStream(source)), { maxBytes: 5, timeoutMs: 20 })).toBe(text)
})
