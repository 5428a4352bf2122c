/*
 * Checks how a usage reading is rated by its age, by a failure that came with it and by whether it
 * may count as fresh. All times are minutes from one fixed `now`, which is handed to the function,
 * so no clock has to be faked.
 */
import { expect, test } from 'vitest'
import type { UsageError, UsageSnapshot } from '#common/agents/usage.ts'
import { accountUsageStatus } from './usage-status.ts'

const now = Date.UTC(2030, 0, 10)
const inMinutes = (minutes: number) => now + minutes * 60_000
const text = (minutes: number) => new Date(inMinutes(minutes)).toISOString()
/**
 * Each window is a pair of used percent and minutes until its reset: `[100, -1]` is used up but
 * was reset a minute ago, so it must not count as exhausted.
 */
const read = (minutesAgo: number, ...windows: [usedPct: number, resetIn: number][]): UsageSnapshot => ({
  adapterId: 'a',
  fetchedAt: inMinutes(-minutesAgo),
  windows: windows.map(([usedPct, resetIn]) => ({ kind: '7d', usedPct, resetAt: inMinutes(resetIn) })),
})
/**
 * Failures date from minute -1, so a delay of 180,000 ms ends at minute 2, while one of 1,000 ms
 * is over and gives no `retryAfter`.
 */
const failed = (code: UsageError['code'], retryAfterMs?: number) => ({
  code,
  message: '',
  adapterId: 'a',
  fetchedAt: inMinutes(-1),
  retryAfterMs,
})

test.each([
  { name: 'recent', snapshot: read(20, [100, -1]), expected: { status: 'fresh', readAt: text(-20) } },
  {
    name: 'recent, unchecked',
    snapshot: read(20),
    mayBeFresh: false,
    expected: { status: 'stale', readAt: text(-20) },
  },
  { name: 'older', snapshot: read(40), expected: { status: 'stale', readAt: text(-40) } },
  { name: 'of another day', snapshot: read(1500, [50, 60]), expected: { status: 'unavailable', readAt: text(-1500) } },
  {
    name: 'of another day, and used up still',
    snapshot: read(1500, [100, 60]),
    expected: {
      status: 'stale',
      readAt: text(-1500),
      exhausted: true,
      exhaustedUntil: text(60),
      windows: [{ kind: '7d', usedPct: 100, resetAt: text(60) }],
    },
  },
  {
    name: 'not to be had',
    error: failed('unsupported', 1000),
    expected: { status: 'unsupported', error: { code: 'unsupported' } },
  },
  {
    name: 'failed since',
    snapshot: read(5),
    error: failed('rate-limited', 180_000),
    expected: { status: 'stale', readAt: text(-5), error: { code: 'rate-limited', retryAfter: text(2) } },
  },
])('a reading that is $name', ({ snapshot = null, error = null, mayBeFresh = true, expected }) => {
  // `toEqual` ignores keys that are undefined, so rows leave out absent fields.
  expect(accountUsageStatus({ snapshot, error }, now, mayBeFresh)).toEqual(expected)
})
