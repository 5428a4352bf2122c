/*
 * Checks schedules from preset to rule and from rule to the instants at which they fall due. Rules
 * must survive a round trip unchanged, and the occurrence cases run through `parseScheduleRule`
 * first, so they rely on that parsing too.
 */
import { expect, test } from 'vitest'
import { nextScheduleOccurrences } from './occurrences.ts'
import { buildScheduleRule, parseScheduleRule } from './rule.ts'
import { schedulePreset } from './schedule.ts'
import { timeZoneOffsetMinutes } from './time-zones.ts'

const monday = '2026-01-05'

// The hourly preset discards the extra hour 3. For `biweekly`, `MO` comes from the weekday of the
// start date.
test.each([
  { preset: 'hourly', rule: 'FREQ=HOURLY;BYMINUTE=5' },
  { preset: 'daily', rule: 'FREQ=DAILY;BYHOUR=7,3;BYMINUTE=5' },
  { preset: 'weekdays', rule: 'FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=7,3;BYMINUTE=5' },
  { preset: 'biweekly', rule: 'FREQ=WEEKLY;INTERVAL=2;BYDAY=MO;BYHOUR=7,3;BYMINUTE=5' },
] as const)('the $preset preset is $rule, and reads back', ({ preset, rule }) => {
  const base = { time: '07:05', timezone: 'UTC', startDate: monday, extraHours: [3] }
  expect(buildScheduleRule(schedulePreset(preset, base))).toBe(rule)
  expect(buildScheduleRule(parseScheduleRule(rule, 'UTC', monday)!)).toBe(rule)
})

// Most of these rows parse to usable values and fail because the rule built from them is spelled
// differently. Hour 24 and interval 100 already fail the range check.
test.each([
  'FREQ=daily;BYHOUR=9;BYMINUTE=0',
  'FREQ=DAILY;BYHOUR=9;BYMINUTE=0;BYMINUTE=0',
  'FREQ=DAILY;INTERVAL=1;BYHOUR=9;BYMINUTE=0',
  'FREQ=DAILY;INTERVAL=100;BYHOUR=9;BYMINUTE=0',
  'FREQ=DAILY;BYHOUR=24;BYMINUTE=0',
  'FREQ=DAILY;WKST=MO;BYHOUR=9;BYMINUTE=0',
  'FREQ=DAILY;BYMINUTE=0',
  'FREQ=WEEKLY;BYDAY=FR,MO;BYHOUR=9;BYMINUTE=0',
  'FREQ=WEEKLY;BYDAY=;BYHOUR=9;BYMINUTE=0',
])('%s is refused', (rule) => expect(parseScheduleRule(rule, 'UTC', monday)).toBeUndefined())

test('zones east of UTC have positive offsets', () => {
  // The extra 999 ms show that a part of a minute doesn't disturb the offset.
  const offsets = ['Asia/Kolkata', 'America/New_York'].map((zone) =>
    timeZoneOffsetMinutes(zone, Date.parse(monday) + 999),
  )
  expect(offsets).toEqual([330, -300])
})

// In Berlin the clocks skip 02:30 on 29 March, so it moves to 03:30 and coincides with the other
// hour, both 01:30 UTC. On 25 October 02:30 occurs twice and the first counts, 00:30 UTC. With an
// interval of two weeks from 5 January, the week of 12 January is passed over, and Sunday the 25th
// closes the week that starts on the 19th.
test.each([
  { name: 'now itself is past', rule: 'DAILY;BYHOUR=14,9', now: '02-01T09:30', next: ['02-01T14:30', '02-02T09:30'] },
  { name: 'none before the start', rule: 'WEEKLY;BYDAY=SU;BYHOUR=9', now: '01-01T00:00', next: ['01-11T09:30'] },
  {
    name: 'hours count from the start',
    rule: 'HOURLY;INTERVAL=5',
    now: '01-06T00:00',
    next: ['01-06T01:30', '01-06T06:30'],
  },
  {
    name: 'weeks begin on Monday',
    rule: 'WEEKLY;INTERVAL=2;BYDAY=SU,MO;BYHOUR=9',
    now: '01-12T00:00',
    next: ['01-19T09:30', '01-25T09:30', '02-02T09:30'],
  },
  {
    name: 'a skipped time counts once with the next',
    zone: 'Europe/Berlin',
    rule: 'DAILY;BYHOUR=2,3',
    now: '03-28T12:00',
    next: ['03-29T01:30', '03-30T00:30'],
  },
  {
    name: 'a repeated time counts once',
    zone: 'Europe/Berlin',
    rule: 'DAILY;BYHOUR=2',
    now: '10-24T12:00',
    next: ['10-25T00:30', '10-26T01:30'],
  },
  {
    name: 'far from UTC',
    zone: 'Pacific/Kiritimati',
    rule: 'DAILY;BYHOUR=0',
    now: '06-01T10:00',
    next: ['06-01T10:30'],
  },
])('occurrences: $name', ({ rule, zone = 'UTC', now, next }) => {
  // `now` and `next` are UTC even when the row names another zone; the hours in the rule are
  // local.
  const instantOf = (text: string) => Date.parse(`2026-${text}Z`)
  const schedule = parseScheduleRule(`FREQ=${rule};BYMINUTE=30`, zone, monday)!
  expect(nextScheduleOccurrences(schedule, next.length, instantOf(now))).toEqual(next.map(instantOf))
})

test.each([{ interval: 0 }, { interval: Number.NaN }, { startDate: '2026-1' }, { time: '9' }, { timezone: 'Mars' }])(
  'a schedule that is half written never comes: %o',
  (part) => {
    // The whole schedule must give one occurrence, which proves that the changed part alone causes
    // the empty result. An interval of 0 would otherwise never advance the walk.
    const whole = schedulePreset('daily', { time: '09:00', timezone: 'UTC', startDate: '2026-01-01' })
    expect([whole, { ...whole, ...part }].map((each) => nextScheduleOccurrences(each, 1).length)).toEqual([1, 0])
  },
)
