/*
 * Calls a tickler with made-up times, so that its windows and pauses can be checked without
 * waiting.
 */
import { expect, test } from 'vitest'
import { Tickler } from './tickler.ts'

test('four pokes make dizzy, and then it wants a rest', () => {
  const tickler = new Tickler()
  expect([0, 10, 20, 30, 40].map((now) => tickler.poke(now, 'idle'))).toEqual([
    'press',
    'giggle',
    'excite',
    'dizzy',
    'ignore',
  ])
  // The rest lasts from 2000 to 7000. So 2100 gets 'tiny', and 7100 counts as a first poke, the
  // four before it being too old by then.
  tickler.dizzyOver(2000)
  expect([tickler.poke(2100, 'idle'), tickler.poke(7100, 'idle')]).toEqual(['tiny', 'press'])
})

test('a poke counts for a while, and a sleeping mascot starts each time', () => {
  const tickler = new Tickler()
  // At 4000 the first poke is exactly 4000 old and has just stopped counting.
  expect([tickler.poke(0, 'idle'), tickler.poke(4000, 'idle')]).toEqual(['press', 'press'])
  // A startle isn't recorded: at 4002 only the poke of 4000 stands before it, which makes this one
  // the second.
  expect([tickler.poke(4001, 'asleep'), tickler.poke(4002, 'idle')]).toEqual(['startle', 'giggle'])
})

test('no tickle comes twice in a row, and rolls change sides', () => {
  const tickler = new Tickler()
  const drawn = Array.from({ length: 40 }, () => tickler.draw('full'))
  expect(drawn.filter((tickle, index) => tickle === drawn[index - 1])).toEqual([])
  expect(new Set(drawn.slice(0, 5)).size).toBe(5)
  expect(new Set(Array.from({ length: 9 }, () => tickler.draw('gentle')))).toEqual(new Set(['boop', 'squeeze']))
  expect([tickler.rollDirection(), tickler.rollDirection()]).toEqual([1, -1])
})
