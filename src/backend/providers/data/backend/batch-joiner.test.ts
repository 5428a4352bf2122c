/*
 * Runs the joiner with a send that echoes its targets, so the answers show whether keys that
 * collide between callers, such as k0, come back to the right one.
 */
import { expect, test, vi } from 'vitest'
import { createBatchJoiner } from './batch-joiner.ts'

type Target = { key: string; value: number }

const echo = async (lookups: Target[]) => ({ supported: true, lookups, warnings: [] })
const targetsOf = (...values: number[]) => values.map((value, index) => ({ key: `k${index}`, value }))

test('callers share sends up to the cap, and each gets its own answers under its own keys', async () => {
  const joiner = createBatchJoiner<Target, Target, string>({ schedule: setImmediate, cap: 3 })
  const send = vi.fn<typeof echo>(echo)
  const asked = [targetsOf(1), targetsOf(2), targetsOf(3, 4), targetsOf(5, 6, 7, 8, 9)]
  const answers = await Promise.all(asked.map((targets) => joiner.join('host', targets, send)))
  expect(answers.map(({ lookups }) => lookups)).toEqual(asked)
  // With a cap of 3, the sizes 1 and 1 share a batch, 2 more would make 4 and open a second, and 5
  // goes out whole.
  expect(send.mock.calls.map(([targets]) => targets.length)).toEqual([2, 2, 5])
})

test('a send that throws fails every caller of its batch and no other', async () => {
  const joiner = createBatchJoiner<Target, Target, string>({ schedule: setImmediate, cap: 3 })
  const fail = () => {
    throw new Error('down')
  }
  // The batch for 'a' uses the send of its first caller, so the second is rejected although it
  // passed echo.
  const joined = [
    joiner.join('a', targetsOf(1), fail),
    joiner.join('a', targetsOf(2), echo),
    joiner.join('b', targetsOf(3), echo),
  ]
  expect((await Promise.allSettled(joined)).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled'])
})
