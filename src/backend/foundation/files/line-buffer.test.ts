/*
 * Feeds chunks to the line and message buffers and compares what comes out as text. The cases put
 * chunk borders inside line ends and sizes right at the limit.
 */
import { expect, test } from 'vitest'
import { LineBuffer, MessageBuffer, MessageTooLargeError } from './line-buffer.ts'

const text = (bytes: Uint8Array) => Buffer.from(bytes).toString()

function split(chunks: string[], { limit = 10, splitOnCarriageReturn = false } = {}) {
  const lines = new LineBuffer(limit, { splitOnCarriageReturn })
  // Spreading takes all lines of a chunk before the next is pushed, which `push` needs in order to
  // keep the rest.
  const complete = chunks.flatMap((chunk) => [...lines.push(Buffer.from(chunk))].map(text))
  const rest = lines.flush()
  return rest ? [...complete, `rest ${text(rest)}`] : complete
}

// In the last case the first chunk has 11 bytes against a limit of 10. It fits, as a final
// carriage return is not counted.
test.each([
  { chunks: ['a', 'b\n'], lines: ['ab'] },
  { chunks: ['x\r\n\n', 'y\r', '\nz\r'], lines: ['x', '', 'y', 'rest z'] },
  { chunks: ['a\rb\r\nc'], lines: ['a\rb', 'rest c'] },
  { chunks: ['1234567890\r', '\n1234567890\r\n'], lines: ['1234567890', '1234567890'] },
])('lines of $chunks are $lines', ({ chunks, lines }) => {
  expect(split(chunks)).toEqual(lines)
})

// The empty chunk must not make the buffer forget that a carriage return came before it, or the
// line feed would add an empty line.
test.each([
  { chunks: ['a\rb\r\nc\n\rd\r'], lines: ['a', 'b', 'c', '', 'd'] },
  { chunks: ['a\r', '', '\nb\r', 'c\r', '\n'], lines: ['a', 'b', 'c'] },
])('with carriage returns splitting, lines of $chunks are $lines', ({ chunks, lines }) => {
  expect(split(chunks, { splitOnCarriageReturn: true })).toEqual(lines)
})

test('a line beyond the limit fails after the lines before it, and the buffer goes on from there', () => {
  const lines = new LineBuffer(4)
  const taken: string[] = []
  const push = (chunk: string) => {
    // Taking lines one by one keeps those that came before a failure.
    for (const line of lines.push(Buffer.from(chunk))) taken.push(text(line))
  }
  expect(() => push('ok\n12345\n')).toThrow(new MessageTooLargeError(4))
  expect(() => push('123\n12345')).toThrow(MessageTooLargeError)
  push('123')
  expect(() => push('45')).toThrow(MessageTooLargeError)
  // The failure discarded '123', so this line is '1234' and not '1231234'.
  push('1234\n')
  expect(taken).toEqual(['ok', '123', '1234'])
})

test('a message buffer fills up to its limit, byte by byte or at once', () => {
  const buffer = new MessageBuffer(3000)
  // Capacity grows from 1024 to 2048, then to 3000 instead of 4096. Values wrap at 256, so the
  // last byte is 183.
  for (let n = 0; n < 3000; n += 1) buffer.append(Uint8Array.of(n))
  expect([buffer.byteLength, buffer.lastByte]).toEqual([3000, 2999 % 256])
  expect(buffer.take()).toEqual(Uint8Array.from({ length: 3000 }, (_, n) => n))
  expect([buffer.byteLength, buffer.lastByte]).toEqual([0, undefined])
  buffer.append(new Uint8Array(2999))
  expect(() => buffer.append(new Uint8Array(2))).toThrow(MessageTooLargeError)
  expect(buffer.byteLength).toBe(0)
})
