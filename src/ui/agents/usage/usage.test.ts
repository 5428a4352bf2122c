/*
 * Tests the wording of plan usage and balances, and the gate that tells whether anybody is
 * looking. Times are fixed numbers or fake timers, so no result depends on the real clock.
 */
import { expect, test, vi } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { createAttendedGate } from './attended-gate.ts'
import { assessUsagePace } from './pace.ts'
import { formatPaceValue, formatPlanBalance } from './usage-text.ts'

const hourMs = 3_600_000
const now = 1_000 * hourMs

// With 3h left of 5h, 2h have passed. 60% used is 30% an hour, so the other 40% last about 1.3h,
// less than the 3h left. At 38% the rate is 19% an hour and the rest lasts about 3.3h, just long
// enough. With 5h left no time has passed, so there is no rate to tell an end from.
test.each([
  { name: 'runs out before its reset', used: 60, left: 3, says: '60% used, runs out in about 1h, resets in 3h' },
  { name: 'is used as time goes by', used: 42, left: 3, says: '42% used, runs out in about 2h, resets in 3h' },
  { name: 'lasts just so', used: 38, left: 3, says: '38% used, on pace, resets in 3h' },
  { name: 'is hardly used', used: 10, left: 2.5, says: '10% used, resets in 2h 30m' },
  { name: 'has just begun', used: 50, left: 5, says: '50% used, more than planned, resets in 5h' },
  { name: 'is used up', used: 100, left: 1, says: '100% used, resets in 1h' },
  { name: 'has begun anew since', used: 50, left: -1, says: undefined },
])('a window that $name', ({ used: usedPct, left, says }) => {
  const window = { kind: '5h', usedPct, resetAt: now + left * hourMs, durationMs: 5 * hourMs }
  const pace = assessUsagePace(window, now, now)
  expect(formatPaceValue(t, { usedPct, resetAt: window.resetAt, pace, now })).toBe(says)
})

test.each([
  { balance: { remaining: null, unit: 'usd' }, says: 'Balance unknown' },
  { balance: { remaining: 1200, unit: 'credits' }, says: '1,200 credits left' },
  { balance: { remaining: 4.5, unit: 'usd', grantedTotal: 20 }, says: '$4.50 left of $20.00' },
])('$says', ({ balance, says }) => expect(formatPlanBalance(t, balance)).toBe(says))

test('a window that is left for a moment still counts as looked at', () => {
  // Must come before the gate is made, which is handed `setTimeout` as it is at that moment.
  vi.useFakeTimers()
  let isAttended = true
  let change = () => {}
  const gate = createAttendedGate({
    isAttended: () => isAttended,
    subscribeAttended(listener) {
      change = listener
      return () => (change = () => {})
    },
    setTimer: setTimeout,
    clearTimer: clearTimeout,
    graceMs: 1000,
  })
  const heard: boolean[] = []
  const leave = gate.subscribe(() => heard.push(gate.isActive()))
  const look = (next: boolean, ms: number) => {
    isAttended = next
    change()
    vi.advanceTimersByTime(ms)
  }
  // 900 ms is within the grace of 1000 ms, and coming back must drop the timer: the 5000 ms that
  // follow would set it off.
  look(false, 900)
  look(true, 5000)
  expect(heard).toEqual([])
  // The full grace passes, so leaving is heard; coming back is heard at once.
  look(false, 1000)
  look(true, 0)
  expect(heard).toEqual([false, true])
  // Leaves a timer pending on purpose, to show that unsubscribing clears it.
  look(false, 0)
  leave()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
