import { expect, test } from 'vitest'
import { toSafeReportValue } from './safe-value.ts'

const unlistable = new Proxy(
  {},
  {
    ownKeys() {
      throw new Error('no')
    },
  },
)
const revoked = Proxy.revocable({}, {})
revoked.revoke()
const shared = { n: 1 }
const cycle: Record<string, unknown> = { name: 'a' }
cycle.self = cycle
const nested = (depth: number): unknown => Array.from({ length: depth }).reduce((inner) => ({ inner }), 'end')

test.each<{ name: string; value: unknown; expected: unknown }>([
  { name: 'plain values stay', value: [1, 2n, true, null, undefined], expected: [1, 2n, true, null, undefined] },
  { name: 'texts lose their credentials', value: { a: ['Bearer abc'] }, expected: { a: ['Bearer [redacted]'] } },
  { name: 'sensitive fields are blanked unseen', value: { apiKey: { a: 1 } }, expected: { apiKey: '[redacted]' } },
  { name: 'a cycle is named', value: cycle, expected: { name: 'a', self: '[circular]' } },
  { name: 'a record is shown once', value: [shared, shared], expected: [{ n: 1 }, '[circular]'] },
  { name: 'a JSON conversion counts', value: { at: new Date(0) }, expected: { at: '1970-01-01T00:00:00.000Z' } },
  {
    name: 'a failing JSON conversion does not',
    value: {
      a: 1,
      toJSON() {
        throw new Error('no')
      },
    },
    expected: { a: 1, toJSON: '[function]' },
  },
  { name: 'unlistable records', value: [unlistable, revoked.proxy], expected: ['[unreadable]', '[unreadable]'] },
  {
    name: 'a field that fails to be read',
    value: {
      get a() {
        throw new Error('no')
      },
      b: 1,
    },
    expected: { a: '[unreadable]', b: 1 },
  },
  { name: 'bytes are counted', value: Buffer.alloc(70_000), expected: '[70000 bytes]' },
  { name: 'functions and symbols', value: [() => 1, Symbol('x')], expected: ['[function]', '[symbol]'] },
])('$name', ({ value, expected }) => {
  expect(toSafeReportValue(value)).toEqual(expected)
})

test('an error becomes a record with its cause and own fields', () => {
  const error = Object.assign(new Error('at https://me:pw@host', { cause: new TypeError('inner') }), {
    code: 'E1',
    token: 'abc',
  })
  expect(toSafeReportValue(error)).toEqual({
    name: 'Error',
    message: 'at https://[redacted]@host',
    stack: expect.stringContaining('safe-value.test.ts'),
    code: 'E1',
    token: '[redacted]',
    cause: expect.objectContaining({ name: 'TypeError', message: 'inner' }),
  })
  const own = new Error('loop')
  own.cause = own
  expect(toSafeReportValue(own)).toMatchObject({ cause: '[circular]' })
})

test('depth and length have an end', () => {
  expect(JSON.stringify(toSafeReportValue(nested(100_000)))).toContain('[too deep]')
  expect(toSafeReportValue('x'.repeat(100_000))).toMatch(/^x{65536}… \[34464 more characters\]$/)
})
