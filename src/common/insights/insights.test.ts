/*
 * Checks how a view's filters are merged with a card's own into one request, and which calendar
 * bucket a time falls in. The bucket tests pass no time zone, so they depend on the hooks that set
 * `TZ` around each test.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { buildInsightsQueryRequest, type InsightsQuery } from './query-request.ts'
import { timeBucketOf } from './time-buckets.ts'

const range = { from: 0, to: 1 }

// In `filters`, undefined expects a request without that member, while null expects no request at
// all.
test.each<{
  rule: string
  card?: Record<string, string>
  view: InsightsQuery['filters']
  filters: unknown
  dropped?: string[]
}>([
  {
    rule: 'an unknown filter is dropped',
    view: { planet: 'x', repo: 'r' },
    filters: { repo: ['r'] },
    dropped: ['planet'],
  },
  { rule: 'an empty list filters nothing', view: { repo: [] }, filters: undefined },
  { rule: "the card's own value wins", card: { repo: 'a' }, view: { repo: ['a', 'b'] }, filters: { repo: ['a'] } },
  { rule: 'the card has nothing to show', card: { repo: 'a' }, view: { repo: ['b', 'c'] }, filters: null },
])('$rule', ({ card, view, filters, dropped = [] }) => {
  const plan = buildInsightsQueryRequest({ id: 'm', filters: card }, { dims: ['repo'] }, { range, filters: view })
  expect(plan).toEqual({
    request: filters === null ? null : { id: 'm', range, ...(filters ? { filters } : {}) },
    dropped,
  })
})

/**
 * Read while the module loads, before a hook changes it.
 */
const zone = process.env.TZ
beforeEach(() => void (process.env.TZ = 'Europe/Berlin'))
afterEach(() => {
  // Assigning undefined would store the text `undefined`, so an unset variable has to be deleted.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

// 8 March 2026 is a Sunday, six days after its Monday, so its week's key is 2 March.
test.each([
  { unit: 'week', at: '2026-03-08T12:00', key: '2026-03-02', end: '2026-03-09T00:00' },
  { unit: 'week', at: '2026-12-31T12:00', key: '2026-12-28', end: '2027-01-04T00:00' },
  { unit: 'month', at: '2026-12-31T12:00', key: '2026-12', end: '2027-01-01T00:00' },
  // Clocks go forward in this night, and the day has 23 hours.
  { unit: 'day', at: '2026-03-29T12:00', key: '2026-03-29', end: '2026-03-30T00:00' },
  { unit: 'hour', at: '2026-06-01T09:30', key: '2026-06-01 09:00', end: '2026-06-01T10:00' },
] as const)('$at is in the $unit $key', ({ unit, at, key, end }) => {
  // These texts have no offset and are read as local time, so they are parsed here, after the hook
  // has run.
  expect(timeBucketOf(unit, Date.parse(at))).toEqual({ key, end: Date.parse(end) })
})

test('an hour that comes twice is one bucket, and every bucket ends after its times', () => {
  // Both read 02:30 in Berlin, but they are 00:30 and 01:30 in universal time.
  const first = Date.parse('2026-10-25T02:30+02:00')
  const again = Date.parse('2026-10-25T02:30+01:00')
  for (const time of [first, again]) {
    const { key, end } = timeBucketOf('hour', time)
    expect([key, end > time]).toEqual(['2026-10-25 02:00', true])
  }
})
