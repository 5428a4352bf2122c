/*
 * Checks what `prior` answers about a send while it runs, after it succeeded, after it failed and
 * once the window is over. The tests share a helper that opens a test database with two sessions
 * and a clock they can move.
 */
import { expect, test } from 'vitest'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import { ToolError } from '../tool-error.ts'
import { createSendIdempotency, NotSentError } from './send-idempotency.ts'

const call = { targetSessionId: 'to', as: 'prompt', interrupt: false, digest: 'd' }

function open() {
  const test = openTestDatabase()
  test.addSessions('me', 'to')
  const clock = { now: 1e12 }
  // A further `start()` has empty memory but the same database and clock, which is how the tests
  // play a restart.
  const start = () => createSendIdempotency<{ sent: number }>({ db: test.database, now: () => clock.now })
  return { ...test, clock, start }
}

test('a repeated send gets the first one’s answer, while it runs and after a restart, until the window ends', async () => {
  using test = open()
  const sends = test.start()
  const work = Promise.withResolvers<{ sent: number }>()
  const first = sends.run('me', 'id', call, () => work.promise)
  expect(sends.prior('me', 'id', call)?.kind).toBe('in-flight')
  // The new instance finds the unfinished record but no running promise, and it didn't begin the
  // send itself.
  expect(test.start().prior('me', 'id', call)).toEqual({ kind: 'cut-off', here: false })
  expect(() => sends.prior('me', 'id', { ...call, digest: 'other' })).toThrow('sendId "id" was already used')
  work.resolve({ sent: 1 })
  await first
  expect(test.start().prior('me', 'id', call)).toEqual({ kind: 'sent', outcome: { sent: 1 } })
  // 25 hours, one more than the window of 24.
  test.clock.now += 25 * 60 * 60_000
  expect(sends.prior('me', 'id', call)).toBeUndefined()
})

// The first two errors delete the record, so the id is free again. After a plain error the message
// may have arrived, so the record stays.
test.each([
  [new ToolError('no'), undefined],
  [new NotSentError('no'), undefined],
  [new Error('no'), { kind: 'cut-off', here: true }],
])('after a %o', async (error, expected) => {
  using test = open()
  const sends = test.start()
  await expect(sends.run('me', 'id', call, () => Promise.reject(error))).rejects.toBe(error)
  expect(sends.prior('me', 'id', call)).toEqual(expected)
})

test('a send within a transaction is recorded with it or not at all', () => {
  using test = open()
  const sends = test.start()
  expect(() =>
    sends.runAtomically('me', 'id', call, () => {
      // The record is already written when this throws, and the rollback takes it away.
      throw new Error('no')
    }),
  ).toThrow('no')
  expect(sends.prior('me', 'id', call)).toBeUndefined()
  sends.runAtomically('me', 'id', call, () => ({ sent: 1 }))
  expect(sends.prior('me', 'id', call)?.kind).toBe('sent')
})
