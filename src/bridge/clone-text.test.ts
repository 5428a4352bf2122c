/*
 * Checks that values survive being written as text and read back, and that what cannot be copied
 * or was not written by the codec is refused. Most cases make the round trip through one shared
 * pair of functions, which works because each write starts with its own list of enclosing objects.
 */
import { expect, test } from 'vitest'
import { createCloneText } from './clone-text.ts'

const { write, read } = createCloneText()

test('values arrive as a structured clone would copy them', () => {
  const value = {
    absent: undefined,
    numbers: [Number.NaN, -0, Infinity, 12n],
    when: new Date(5),
    never: new Date(Number.NaN),
    map: new Map<unknown, unknown>([[{ key: 1 }, new Set(['a', undefined])]]),
    bytes: new Uint8Array([1, 2, 255]),
    floats: new Float64Array([1.5]),
    buffer: new Uint8Array([7]).buffer,
    pattern: /a+/gi,
    // Looks like the codec's own mark, at two depths.
    $: [{ $: ['undefined'] }],
  }
  expect(read(write(value))).toEqual(structuredClone(value))
  // Needed beside the comparison above, because toEqual treats an undefined property and a missing
  // one as equal.
  expect(Object.keys(read(write({ absent: undefined })) as object)).toEqual(['absent'])
})

test('part of a larger buffer sends that part alone, whatever its class', () => {
  // Skips the seven bytes of "secret ", so only "text" may be sent although the underlying buffer
  // holds more.
  const bytes = Buffer.from('secret text').subarray(7)
  expect(read(write(bytes))).toEqual(new Uint8Array(Buffer.from('text')))
})

test('errors keep their kind and message but not where they came from', () => {
  class CodedError extends Error {
    override name = 'CodedError'
    code = 'E1'
  }
  const read1 = read(write(new RangeError('too far'))) as Error
  expect([read1 instanceof RangeError, read1.message]).toEqual([true, 'too far'])
  // This class is not among the known kinds, so it comes back as a plain Error with its name put
  // on it and its code dropped.
  const read2 = read(write(new CodedError('with a code'))) as Error
  expect([read2 instanceof Error, read2.name, read2.message, 'code' in read2]).toEqual([
    true,
    'CodedError',
    'with a code',
    false,
  ])
})

test('own properties are sent in place of what a class would make of itself', () => {
  class Point {
    x = 1
    toJSON() {
      return 'somewhere'
    }
  }
  expect(read(write([new Point()]))).toEqual([{ x: 1 }])
})

test.each([
  { name: 'a function', value: { run: () => {} } },
  { name: 'a symbol', value: [Symbol('s')] },
  { name: 'a promise', value: Promise.resolve() },
  {
    name: 'a value that contains itself',
    value: (() => {
      const loop: Record<string, unknown> = {}
      // The loop closes one level down, so comparing a value with its direct parent alone would
      // miss it.
      loop.again = { loop }
      return loop
    })(),
  },
])('$name is refused, not emptied', ({ value }) => {
  expect(() => write(value)).toThrow('cannot be sent')
})

test.each([
  { name: 'a key that is no field', text: '{"__proto__":{"admin":true},"$x":1}' },
  { name: 'the same beside a special value', text: '{"__proto__":{"admin":true},"u":{"$":["undefined"]}}' },
])('text from a stranger cannot reach the prototype: $name', ({ text }) => {
  // The first text lacks the codec's mark and is only parsed as JSON; the second is also unpacked
  // field by field.
  const value = read(text) as { admin?: boolean }
  expect(value.admin).toBeUndefined()
  expect(Object.getPrototypeOf(value)).toBe(Object.prototype)
})

test.each(['{"$":["constructor","x"]}', '{"$":["Uint8Array","%"]}', '{"$":5}', 'no text of ours'])(
  '%s is refused',
  (text) => {
    // The texts fail at different points: an unknown kind, bad base64, a mark that holds no list,
    // and invalid JSON.
    expect(() => read(text)).toThrow(Error)
  },
)
