/*
 * Checks the coalescer with a delay of 10 ms and a limit of 5 characters; each `sent()` empties
 * the list, so a check sees only what is new.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createOutputCoalescer } from './output-coalescer.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function createSink() {
  const sent: string[] = []
  const coalescer = createOutputCoalescer<string, { terminalId: string; data: string }>(
    (recipients, { terminalId, data }) => void sent.push(`${recipients.join('+')} ${terminalId} ${data}`),
    { delayMs: 10, maxChars: 5 },
  )
  const put = (terminalId: string, data: string, ...to: string[]) => coalescer.enqueue(to, { terminalId, data })
  return { ...coalescer, put, sent: () => sent.splice(0) }
}

test('the first output of a quiet terminal goes out at once, and the next pieces together', () => {
  const { put, sent } = createSink()
  put('t1', 'nobody')
  put('t1', 'a', 'w')
  put('t2', 'x', 'w')
  expect(sent()).toEqual(['w t1 a', 'w t2 x'])
  put('t1', 'b', 'w')
  put('t1', 'c', 'w')
  // A piece joins only the last entry of the queue, so `d` for another window keeps `e` from
  // joining `bc`.
  put('t1', 'd', 'v')
  put('t1', 'e', 'w')
  expect(sent()).toEqual([])
  vi.advanceTimersByTime(10)
  expect(sent()).toEqual(['w t1 bc', 'v t1 d', 'w t1 e'])
  put('t1', 'f', 'w')
  expect(sent()).toEqual([])
  // `f` leaves at 20 ms, so at 30 ms the terminal has been quiet for 10 ms and `g` goes at once.
  vi.advanceTimersByTime(20)
  put('t1', 'g', 'w')
  expect(sent()).toEqual(['w t1 f', 'w t1 g'])
})

test('no batch grows beyond its limit, and what is disposed of is lost', () => {
  const { put, sent, dispose } = createSink()
  put('t1', '.', 'w')
  put('t1', 'abc', 'w')
  // 3 + 3 exceeds 5, so `abc` is flushed first; `gh` then fills the batch to exactly 5, which
  // sends it without the timer.
  put('t1', 'def', 'w')
  expect(sent()).toEqual(['w t1 .', 'w t1 abc'])
  put('t1', 'gh', 'w')
  expect(sent()).toEqual(['w t1 defgh'])
  put('t1', 'i', 'w')
  dispose()
  vi.advanceTimersByTime(100)
  expect(sent()).toEqual([])
})
