/*
 * Drives the pool with fake Orbiters that are just a number and a promise for their end.
 * `createPool` hands out the switches: `state` decides what the next fill does, `hold` keeps fills
 * waiting, and `discarded` collects the numbers of those thrown away. Fills run in the background,
 * so tests await `turn` to let the pending promises settle before they look.
 */
import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createShellPool, type PoolEntry } from './shell-pool.ts'

interface Shell {
  id: number
  ended: Promise<void>
}

function createPool() {
  const { logger, lines } = createRecordingLogger()
  const discarded: number[] = []
  const state = { key: 'a', fails: false, made: 0, endLast: () => {} }
  let gate = Promise.resolve()
  const pool = createShellPool<Shell>({
    async fill(): Promise<PoolEntry<Shell>> {
      // Read before the gate, so a fill keeps the key and the outcome that were set when it began.
      const { key, fails } = state
      await gate
      if (fails) throw new Error('no more processes')
      const { promise: ended, resolve: end } = Promise.withResolvers<void>()
      state.endLast = end
      return { key, orbiter: { id: (state.made += 1), ended } }
    },
    discard: ({ id }) => Promise.resolve(discarded.push(id)),
    ended: (shell) => shell.ended,
    logger,
  })
  // Fills begun from now on wait until the returned function is called.
  const hold = () => {
    const { promise, resolve } = Promise.withResolvers<void>()
    gate = promise
    return resolve
  }
  return { pool, state, discarded, lines, hold }
}

test('one Orbiter waits, for the terminals that it was made for', async () => {
  const { pool, state, discarded } = createPool()
  expect(pool.take('a')).toBeUndefined()
  pool.refill()
  // Does nothing, as a fill is already under way; `made` stays at 1.
  pool.refill()
  await turn()
  expect([pool.take('a')?.id, pool.hasIdle, state.made]).toEqual([1, false, 1])
  pool.refill()
  await turn()
  // Asking for another key yields nothing and also costs the idle Orbiter, number 2.
  expect([pool.take('b'), discarded]).toEqual([undefined, [2]])
})

test('one that ends by itself leaves the pool', async () => {
  const { pool, state, discarded } = createPool()
  pool.refill()
  await turn()
  state.endLast()
  await turn()
  // An Orbiter that ended is still passed to `discard`.
  expect([pool.hasIdle, discarded]).toEqual([false, [1]])
  pool.refill()
  await turn()
  expect(pool.take('a')?.id).toBe(2)
  // Number 2 was taken before it ended, so the pool no longer cares about it.
  state.endLast()
  await turn()
  expect(discarded).toEqual([1])
})

test('after two failures in a row nothing is started until something works', async () => {
  const { pool, state, lines } = createPool()
  state.fails = true
  for (let attempt = 0; attempt < 3; attempt += 1) {
    pool.refill()
    await turn()
  }
  // Three refills, but two failures: the third one starts nothing. The last entry has no count, so
  // its message shows.
  expect(lines.map(({ fields, message }) => fields.failures ?? message)).toEqual([
    1,
    2,
    'orbiter: stopped starting an idle shell orbiter until a shell orbiter launch succeeds',
  ])
  state.fails = false
  pool.refill()
  await turn()
  // That starting would work again isn't noticed, because refill no longer tries.
  expect(pool.hasIdle).toBe(false)
  pool.clearFailures()
  pool.refill()
  await turn()
  expect(pool.hasIdle).toBe(true)
})

test('what is still being started when the pool is emptied or closed is thrown away', async () => {
  const { pool, discarded, hold } = createPool()
  let release = hold()
  pool.refill()
  // Nothing is idle yet, but the running fill now belongs to an older generation, so its Orbiter
  // is discarded on arrival.
  pool.discard()
  release()
  await turn()
  expect([pool.hasIdle, discarded]).toEqual([false, [1]])

  release = hold()
  pool.refill()
  // Disposal waits for the held fill and for the discarding of what it brings, so it can't
  // complete before `release`.
  const disposal = pool.dispose()
  expect(pool.dispose()).toBe(disposal)
  release()
  await disposal
  pool.refill()
  await turn()
  expect([pool.hasIdle, discarded]).toEqual([false, [1, 2]])
})
