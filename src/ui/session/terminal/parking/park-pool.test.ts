/*
 * Tests the park pool with its default limits: eight widgets, three renderers and 300,000 ms. The
 * fake widgets and renderers do nothing but add their name to `gone` when disposed of, so that
 * list shows what the pool let go and in which order.
 */
import { expect, test, vi } from 'vitest'
import { createTerminalParkPool, type ParkedTerminal } from './park-pool.ts'

function openPool() {
  vi.useFakeTimers()
  const gone: string[] = []
  const pool = createTerminalParkPool<ParkedTerminal>()
  const widget = (name: string) => ({ dispose: () => void gone.push(name) })
  const park = (id: string, { terminal = widget(id), lost = false } = {}) => {
    const webgl = { lost, dispose: () => void gone.push(`${id}'s renderer`) }
    const entry = { terminal, webgl, cursor: { epoch: 'e', throughSeq: 1 }, exited: false, scope: '' }
    pool.park(id, entry)
    return entry
  }
  return { pool, park, widget, gone }
}

test('the terminals that were left last are kept, and the last three of them with their renderers', () => {
  const { pool, park, gone } = openPool()
  park('lost', { lost: true })
  for (let index = 1; index <= 3; index++) park(`t${index}`)
  expect(gone).toEqual([])
  // With 'lost' there are now nine entries, so parking t8 drops 'lost', the oldest. Its lost
  // renderer was set to null when it was parked and never counted, so t4 to t8 push out the five
  // renderers of t1 to t5.
  for (let index = 4; index <= 8; index++) park(`t${index}`)
  expect([pool.size, gone.filter((name) => !name.includes('renderer'))]).toEqual([8, ['lost']])
  expect(gone.filter((name) => name.includes('renderer'))).toHaveLength(5)
  expect(pool.take('t1')?.webgl).toBeNull()
  expect(pool.take('t8')?.webgl).not.toBeNull()
  // t1 and t8 were taken out above, so t3 is the only listed id that is still parked.
  pool.retainOnly(['t3', 'elsewhere'])
  expect(pool.size).toBe(1)
})

test('a widget that was taken back or parked again lives on, and others go when their time is up', () => {
  const { pool, park, widget, gone } = openPool()
  const terminal = widget('same')
  park('a', { terminal })
  vi.advanceTimersByTime(200_000)
  park('a', { terminal })
  park('b')
  expect(pool.take('b')).toBeDefined()
  // At 400,000 ms the first deadline of 'a' has passed, but parking it again at 200,000 ms moved
  // the deadline to 500,000 ms.
  vi.advanceTimersByTime(200_000)
  expect(gone).toEqual([])
  vi.advanceTimersByTime(100_000)
  expect([gone, pool.size, pool.take('a')]).toEqual([['same'], 0, undefined])
  park('c', { terminal: widget('first') })
  park('c', { terminal: widget('second') })
  expect(gone).toEqual(['same', 'first'])
  vi.useRealTimers()
})
