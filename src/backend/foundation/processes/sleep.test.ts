/*
 * Checks when `sleep` settles and whether an abort resolves or rejects it, using waits of 2.5
 * hours that would hang the test if they really ran.
 */
import { expect, test } from 'vitest'
import { sleep } from './sleep.ts'

const reason = new Error('enough')

test('sleep ends at once without time to wait or after an abort, which fails only when asked to', async () => {
  const aborted = { signal: AbortSignal.abort(reason) }
  await Promise.all([sleep(0), sleep(-5), sleep(9_000_000, aborted)])
  await expect(sleep(9_000_000, { ...aborted, onAbort: 'reject' })).rejects.toBe(reason)

  const controller = new AbortController()
  const sleeping = [sleep(9_000_000, controller), sleep(9_000_000, { signal: controller.signal, onAbort: 'reject' })]
  controller.abort(reason)
  expect(await Promise.allSettled(sleeping)).toMatchObject([{ status: 'fulfilled' }, { status: 'rejected', reason }])
})

test('a sleep beyond the range of timers does not end at once', async () => {
  const controller = new AbortController()
  // 2 ** 31 is one more than the longest delay `setTimeout` accepts; Node cuts such a delay to 1
  // ms, which would beat the 50 ms sleep.
  const first = await Promise.race([sleep(2 ** 31, controller).then(() => 'slept'), sleep(50).then(() => 'waited')])
  controller.abort()
  expect(first).toBe('waited')
})
