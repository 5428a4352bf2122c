/*
 * Follows requests through replacement, taking, a stopped answerer and expiry on a fake clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createRequestChannel } from './request-channel.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a request waits for whoever takes it, for a while, and is taken once', () => {
  const channel = createRequestChannel<string>({ retain: { ttlMs: 10_000 } })
  const taken: string[] = []
  // `push` returns the new length, so a matching key answers true and takes the request.
  const answerAs = (name: string, key: string) =>
    channel.answer((asked, payload) => asked === key && taken.push(`${name}: ${payload}`) > 0)

  channel.request('a', 'old')
  channel.request('a', 'new')
  channel.request('b', 'late')
  vi.advanceTimersByTime(3000)
  const stop = answerAs('one', 'a')
  answerAs('two', 'a')
  channel.request('a', 'next')
  stop()
  channel.request('a', 'last')
  // Makes 10001 ms in all, just past the limit, so `three` is not offered `late`.
  vi.advanceTimersByTime(7001)
  answerAs('three', 'b')
  expect(taken).toEqual(['one: new', 'one: next', 'two: last'])
})
