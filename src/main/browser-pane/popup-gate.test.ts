/*
 * Moves a clock by hand, so that the burst limit can be tested one millisecond before it lifts and
 * at the very moment it does.
 */
import { expect, test } from 'vitest'
import { createPopupGate } from './popup-gate.ts'

test('a burst of windows is cut off for its own tab, and refusals do not prolong that', () => {
  let time = 0
  const gate = createPopupGate(() => time)
  expect(Array.from({ length: 6 }, () => gate.admit('a', 'tab'))).toEqual([true, true, true, true, true, false])
  time = 9_999
  expect([gate.admit('a', 'tab'), gate.admit('b', 'tab')]).toEqual([false, true])
  time = 10_000
  expect(gate.admit('a', 'tab')).toBe(true)
})
