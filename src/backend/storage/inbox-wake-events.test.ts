/*
 * Checks the history of wake events through the application database, with a fresh in-memory one
 * for each test, so no rows carry over. The times are passed in as explicit dates, which lets
 * folding, trimming and pruning by age be tested without waiting.
 */
import { expect, test } from 'vitest'
import { openAppDatabase } from './app-database.ts'

const day = 24 * 60 * 60 * 1000

test('a repeated event takes one row; another detail, also in another order, begins a new one', () => {
  const database = openAppDatabase(':memory:')
  const record = (detail: Record<string, number> | null, time: number) =>
    database.recordInboxWakeEvent('s', 'typed-blocked', detail, new Date(time))
  for (const time of [1, 2, 3]) record({ a: 1, b: 2 }, time)
  // Details are compared as JSON text with the newest row only, so the same keys in another order
  // don't match.
  record({ b: 2, a: 1 }, 4)
  record(null, 5)
  record(null, 6)
  const iso = (time: number) => new Date(time).toISOString()
  expect(database.listInboxWakeEvents('s')).toMatchObject([
    { detail: null, repeats: 1, at: iso(5), lastAt: iso(6) },
    { detail: { b: 2, a: 1 }, repeats: 0 },
    { detail: { a: 1, b: 2 }, repeats: 2, at: iso(1), lastAt: iso(3) },
  ])
  expect(database.listInboxWakeEvents('s', 1)).toHaveLength(1)
})

test('a session keeps its newest events, and old ones of every session go', () => {
  const database = openAppDatabase(':memory:')
  database.recordInboxWakeEvent('old', 'event', null, new Date(0))
  for (let index = 0; index < 60; index += 1) {
    database.recordInboxWakeEvent('s', 'event', { index }, new Date(index))
  }
  // The limit of 100 shows that 10 of the 60 rows were really deleted: the default limit would
  // hide them.
  const kept = database.listInboxWakeEvents('s', 100)
  expect([kept.length, kept[0]?.detail, database.listInboxWakeEvents('old').length]).toEqual([50, { index: 59 }, 1])
  // Pruning last ran at time 0 and waits an hour, so this call prunes again: whatever was last
  // seen before day 16 goes, in both sessions.
  database.recordInboxWakeEvent('s', 'event', null, new Date(30 * day))
  expect([database.listInboxWakeEvents('old'), database.listInboxWakeEvents('s').length]).toEqual([[], 1])
})

test('a failure is answered, not thrown', () => {
  const database = openAppDatabase(':memory:')
  // An invalid date makes `toISOString` throw.
  expect(database.recordInboxWakeEvent('s', 'event', null, new Date(NaN))).toBe(false)
  database.close()
  expect(database.recordInboxWakeEvent('s', 'event')).toBe(false)
})
