/*
 * Pins down which calls of a sequentialized method share a run, by numbering the runs.
 */
import { expect, test } from 'vitest'
import { sequentialize } from './sequentialize.ts'

test('equal calls join the one that waits, never the one that runs, and a failure holds nobody up', async () => {
  let runs = 0
  const read = sequentialize(async (name: string) => {
    const run = ++runs
    await Promise.resolve()
    if (name === 'bad') throw new Error('failed')
    return run
  })
  // The fifth call can't join the second, because `bad` has replaced it as the waiting call.
  const answers = [read('a'), read('a'), read('a'), read('bad').catch(() => 'failed'), read('a')]
  expect(await Promise.all(answers)).toEqual([1, 2, 2, 'failed', 4])
  expect(await read('a')).toBe(5)
})
