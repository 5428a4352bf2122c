/*
 * Checks the calculations behind the usage views with fixed inputs, without a server or a browser:
 * sentences about pace and balance, the gate for attention, time buckets, gaps in charts, label
 * scores, shares and the choice of organisation. Most tests are tables whose rows each pin one
 * rule or boundary. The test of the gate swaps the global timers for fake ones and has to put the
 * real ones back at its end.
 */
import { expect, test, vi } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { wallClockKey, timeBucketOf } from '#common/insights/time-buckets.ts'
import { buildAiUsageShares } from '#ui/agents/uncalled/account.ts'
import { deriveOrganization } from '#ui/agents/account/account-data.ts'
import { createAttendedGate } from './attended-gate.ts'
import { listUsageBuckets } from './buckets.ts'
import { maskBucketRows, scoreModelLabelMatch } from '../uncalled/usage.ts'
import { assessUsagePace } from './pace.ts'
import { formatPaceValue, formatPlanBalance } from './usage-text.ts'

const hourMs = 3_600_000
/**
 * A fixed moment instead of the clock, so that the durations in the expected sentences come out
 * the same on every run.
 */
const now = 1_000 * hourMs

// `left` is the hours until a five-hour window is reset, so 3 means that two have passed. At an
// even rate, 60% in 2 h leaves 40% for 1 h 20 min, told as 1h. 42% would last about 2 h 46 min,
// just short of the reset, while 38% would last about 3 h 16 min and so gets by.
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
  // Has to run before the gate is made, because setTimeout and clearTimeout are handed over by
  // value and would otherwise be the real ones.
  vi.useFakeTimers()
  let isAttended = true
  // Holds the listener that the gate registers, so that the test can report a change by hand.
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
  // The state changes before the listener is called, because the gate reads it through isAttended.
  const look = (next: boolean, ms: number) => {
    isAttended = next
    change()
    vi.advanceTimersByTime(ms)
  }
  // 900 ms stay within the grace of 1000 ms. The 5000 ms that follow show that coming back has
  // stopped the countdown.
  look(false, 900)
  look(true, 5000)
  expect(heard).toEqual([])
  // A full 1000 ms away is enough to be heard, and the return is heard without delay.
  look(false, 1000)
  look(true, 0)
  expect(heard).toEqual([false, true])
  // Leaves while a countdown is running, so the count of timers shows that unsubscribing clears
  // it.
  look(false, 0)
  leave()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

// Berlin skips 02:00 on 29 March 2026, so the hours go from 01:00 to 03:00. The range of days ends
// at midnight of the 31st in Berlin, which is not included. Weeks are named by their Monday, and
// the months begin on the 31st to show that February isn't jumped over.
test.each([
  {
    unit: 'hour',
    from: '2026-03-28T23:30Z',
    to: '2026-03-29T01:30Z',
    keys: ['2026-03-29 00:00', '2026-03-29 01:00', '2026-03-29 03:00'],
  },
  { unit: 'day', from: '2026-03-28T12:00Z', to: '2026-03-30T22:00Z', keys: ['2026-03-28', '2026-03-29', '2026-03-30'] },
  { unit: 'week', from: '2026-03-25T12:00Z', to: '2026-03-30T12:00Z', keys: ['2026-03-23', '2026-03-30'] },
  { unit: 'month', from: '2026-01-31T12:00Z', to: '2026-03-01T12:00Z', keys: ['2026-01', '2026-02', '2026-03'] },
] as const)('an axis of each $unit follows the calendar of the measures', ({ unit, from, to, keys }) => {
  expect(listUsageBuckets({ from: Date.parse(from), to: Date.parse(to) }, unit, 'Europe/Berlin')).toEqual(keys)
  // The same clock reading, once in the machine's zone and once in UTC. Both helpers have to give
  // it the same key.
  const time = new Date(2026, 4, 17, 13, 5)
  const wallClock = new Date(Date.UTC(2026, 4, 17, 13, 5))
  expect(wallClockKey(unit, wallClock)).toBe(timeBucketOf(unit, time.getTime()).key)
})

test('a chart has a gap where nothing was measured', () => {
  const keys = ['2026-01', '2026-02', '2026-03']
  // Gives back the month's own key where a value would be kept, and null where there is a gap.
  const mask = (dataStart: string | null, floor?: string) =>
    maskBucketRows(keys, keys, {
      unit: 'month',
      dataStart: dataStart && Date.parse(dataStart),
      ...(floor && { floor: Date.parse(floor) }),
      timeZone: 'UTC',
    } as never)
  expect(mask(null)).toEqual(keys)
  expect(mask('2026-02-01T00:00Z')).toEqual([null, '2026-02', '2026-03'])
  // One measured day is enough to keep a whole month, here the last day of January.
  expect(mask('2026-01-31T00:00Z')).toEqual(keys)
  expect(mask(null, '2026-02-20T00:00Z')).toEqual([null, '2026-02', '2026-03'])
})

test.each([
  { label: 'Opus', score: 1 },
  { label: 'Claude Opus 4.5 · weekly', score: 2 },
  { label: 'Sonnet & Opus 4.5', score: 2 },
  { label: 'Opus 4', score: 0 },
  { label: 'Sonnet · Opus', score: 0 },
])('the label "$label" scores $score', ({ label, score }) =>
  expect(scoreModelLabelMatch(label, { name: 'Claude Opus 4.5', id: 'claude-opus-4.5' })).toBe(score),
)

// 'f' comes twice and is summed to 50. With five parts of 10 the total is 100, so the shares equal
// the amounts, and the entry with 0 gets no row.
test('a breakdown of credits adds up, and small parts go together', () => {
  const entry = (action: string, tokensUsed: number) => ({ action, tokensUsed })
  const { rows, segments } = buildAiUsageShares([
    ...'abcdef'.split('').map((action) => entry(action, 10)),
    entry('f', 40),
    entry('unused', 0),
  ])
  expect(rows.map(({ action, share }) => [action, share])).toEqual([
    ['f', 50],
    ...'abcde'.split('').map((a) => [a, 10]),
  ])
  expect(segments.at(-1)).toEqual({ action: null, share: 10 })
  expect(buildAiUsageShares([])).toEqual({ rows: [], segments: [] })
})

// 'left' is an organisation that the person no longer belongs to. The choice falls back to their
// own, and repairedId names it; a choice that still holds reports no repair.
test.each([
  { stored: '', current: 'own', repairedId: undefined },
  { stored: 'other', current: 'other', repairedId: undefined },
  { stored: 'left', current: 'own', repairedId: 'own' },
])('with "$stored" stored, the organisation is $current', ({ stored, current, repairedId }) => {
  const whoami = {
    user: { id: 'u', email: '', name: '' },
    organization: { id: 'own', name: 'Own' },
    otherOrganizations: [{ id: 'other', name: 'Other' }],
  }
  const derived = deriveOrganization(whoami, stored)
  expect([derived.current?.id, derived.repairedId]).toEqual([current, repairedId])
})
