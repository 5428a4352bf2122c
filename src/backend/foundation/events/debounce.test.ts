import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { debounce, type DebounceOptions } from './debounce.ts'

beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }))
afterEach(() => void vi.useRealTimers())

const every10Ms = (until: number) => Array.from({ length: until / 10 + 1 }, (_, n) => n * 10)

test.each<{
  name: string
  options?: DebounceOptions<number[]>
  calls: number[]
  expected: [at: number, ...number[]][]
}>([
  { name: 'the last call of a burst counts', calls: [0, 10, 20], expected: [[70, 20]] },
  {
    name: 'the leading edge runs at once',
    options: { edges: 'leading' },
    calls: [0, 10, 100],
    expected: [
      [0, 0],
      [100, 100],
    ],
  },
  { name: 'a single call has one edge', options: { edges: 'both' }, calls: [0], expected: [[0, 0]] },
  {
    name: 'both edges',
    options: { edges: 'both' },
    calls: [0, 10],
    expected: [
      [0, 0],
      [60, 10],
    ],
  },
  {
    name: 'a long burst calls on the way, and once at its end',
    options: { maxWait: 200 },
    calls: every10Ms(500),
    expected: [
      [200, 190],
      [400, 390],
      [550, 500],
    ],
  },
  {
    name: 'arguments are joined',
    options: { aggregator: (pending, next) => [...pending, ...next] },
    calls: [0, 10, 20],
    expected: [[70, 0, 10, 20]],
  },
])('$name', ({ options, calls, expected }) => {
  const start = Date.now()
  const runs: number[][] = []
  const debounced = debounce((...args: number[]) => void runs.push([Date.now() - start, ...args]), 50, options)
  for (const at of calls) {
    vi.advanceTimersByTime(start + at - Date.now())
    debounced(at)
  }
  vi.advanceTimersByTime(1000)
  expect(runs).toEqual(expected)
  expect(debounced.pending()).toBe(false)
})

test('flush runs what waits, and the next call waits again', () => {
  const fn = vi.fn<(n: number) => number>((n) => n * 2)
  const debounced = debounce(fn, 50, { maxWait: 100 })
  expect([debounced(1), debounced.flush(), debounced.flush()]).toEqual([undefined, 2, undefined])
  vi.advanceTimersByTime(500)
  expect(debounced(2)).toBe(2)
  expect(fn).toHaveBeenCalledTimes(1)
  vi.advanceTimersByTime(50)
  expect(fn).toHaveBeenLastCalledWith(2)
})

test('a call made by the function itself is not lost', () => {
  const runs: number[] = []
  const debounced = debounce((n: number) => {
    runs.push(n)
    if (n < 3) debounced(n + 1)
  }, 50)
  debounced(1)
  vi.advanceTimersByTime(500)
  expect(runs).toEqual([1, 2, 3])
})

test('cancelling drops what waits; an aborted signal does it for good', () => {
  const fn = vi.fn<() => void>()
  const controller = new AbortController()
  const debounced = debounce(fn, 50, { cancellation: controller.signal })
  debounced()
  debounced.cancel()
  vi.advanceTimersByTime(100)
  debounced()
  controller.abort()
  debounced()
  vi.advanceTimersByTime(100)
  expect(fn).not.toHaveBeenCalled()
})
